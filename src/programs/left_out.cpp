/*
 * Tells people what a backup did not take: other disks behind links, network file systems and what
 * users have mounted, and also cluster disks that came along under the wrong name. A LeftOut is
 * made with the folders of the run, met() gathers links while they are walked, and tell() reports
 * at the end, so it must come after the last met(). met_ is shared under mutex_, and links are
 * kept in a file of the home between runs. warnOfOtherStore() stands apart: it warns when backups
 * go to the own disk although an options file nearby names another store.
 */
#include "programs/left_out.h"

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "base/files/config_lines.h"
#include "base/files/file_replacement.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/text/words.h"
#include "options/files/option_lines.h"
#include "options/policy/policy_binding.h"
#include "options/statements/patterns.h"
#include "options/table/option_names.h"
#include "platform/files/home.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/security/account_names.h"
#include "platform/security/accounts.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"
#include "platform/volumes/mounts.h"
#include "programs/backup_dates.h"
#include "programs/command_line.h"
#include "programs/commands/commands.h"
#include "programs/console.h"
#include "programs/shown_names.h"
#include "programs/stored_objects.h"
#include "session/conversation/stores_of_home.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

std::string fileOfLinks() {
    return homeDirectory() + "/machine/links-to-disks";
}

bool liesIn(std::string_view path, const std::string& folder) {
    return isBelow(path, folder == "/" ? "" : folder);
}

// Keeps messages short: five names a to e become "a, b, c and 2 more".
std::string listed(const std::vector<std::string>& names) {
    constexpr std::size_t enough = 3;
    std::string text;
    for (std::size_t i = 0; i < std::min(names.size(), enough); ++i) text += (i > 0 ? ", " : "") + names[i];
    return names.size() > enough ? text + " and " + std::to_string(names.size() - enough) + " more" : text;
}

// A line of zar.opt, as echo takes it. It means this path alone, whatever somebody has called it.
std::string statement(std::u16string_view what, const std::string& path) {
    // The layers are put on from the inside out, as they are taken off in the opposite order: the
    // shell strips its quotes first, then the options file is read with quotes around blanks, and
    // last the pattern is matched with its special letters masked.
    return forShell(toUtf8(std::u16string(what) + u" " + utQuoteIfBlank(mxQuotePath(toUtf16(path)))));
}

// Where the options in a file send backups. Somebody else's file is only read when it is one, and short.
std::string storeNamedIn(const std::string& path) {
    constexpr std::uint64_t longest = 1 << 20;
    std::error_code failed;
    ConfigFile file;
    // The kind of file is tested before it is opened, since opening a named pipe could wait for a
    // writer without end. A file that is too long or can't be opened counts as one that names no
    // store.
    if (!std::filesystem::is_regular_file(path, failed) ||
        file.open(windowsPathOf(path), ConfigFile::Ends::lines, longest).failed())
        return {};
    std::string store;
    while (const std::optional<std::u16string_view> text = file.nextLine()) {
        const auto [name, value] = optSplitLine(*text);
        const OptionRow* const option = optGetOptionName(name);
        // Later lines replace earlier ones, so of two stores the last is returned, with the
        // option's name as the table has it.
        if (option && (option->id == OptionId::storage || option->id == OptionId::tcpServerAddress))
            store = toUtf8(option->name) + " " + toUtf8(value);
    }
    return store;
}

}  // namespace

bool isExcluded(const std::string& path) {
    BindRules rules;
    rules.statements = statementsOf(*optGetCurrentOptions());
    return pbStatementExcluding(rules, windowsPathOf(path), OperationKind::backup).has_value();
}

static bool isExcludedAs(const std::u16string& name) {
    BindRules rules;
    rules.statements = statementsOf(*optGetCurrentOptions());
    return pbStatementExcludingDir(rules, name).has_value();
}

// The slash at the end is taken off as well, so that /data/ and /data are judged alike.
bool isExcludedFolder(const std::u16string& folder) {
    return isExcludedAs(windowsPathOf(withoutSlash(typedPathOf(folder))));  // statements know no shares
}

// folders_ is what this run was asked to back up. taken_ has those too, and what other runs have
// backed up lately, so that nobody is warned of a folder that another job takes care of.
LeftOut::LeftOut(const std::vector<std::u16string>& operands, const std::string& store)
    : mounts_(mountsOf("")) {
    constexpr std::int32_t someDays = 8;  // another line of cron may go once a week
    for (const std::u16string& operand : operands) folders_.push_back(withoutSlash(typedPathOf(operand)));
    taken_ = folders_;
    // A folder whose last backup was 8 days ago still counts as taken, one of 9 days ago does not.
    for (const auto& [folder, date] : backupDates(store))
        if (dateDiffDays(dateGetCurrent(), date) <= someDays) taken_.push_back(folder);
}

bool LeftOut::isTaken(const std::string& folder) const {
    const MountedFileSystem* const holder = holderOf(folder, mounts_);
    Machine* const machine = current<Machine>();
    // A file system that may not answer, and that the Machine does not know, is not taken even if
    // it lies below one of the folders. Without this, links to it would never be reported.
    const bool waits =
        holder && machine && mayNotAnswer(folder) && !machine->mounts().knows(holder->directory);
    return !waits && !isExcludedFolder(windowsPathOf(folder)) &&
           std::ranges::any_of(taken_, [&](const std::string& one) { return liesIn(folder, one); });
}

// A folder of the run itself gives false, only what lies deeper counts: what was named outright
// needs no message.
bool LeftOut::isInFolders(const std::string& path) const {
    return std::ranges::any_of(folders_,
                               [&](const std::string& one) { return path != one && liesIn(path, one); });
}

// Empty for links that lead to no folder on another disk, or to one of somebody else: programs have many to
// what the system has.
std::string LeftOut::folderBehind(const std::string& link) const {
    std::error_code failed;
    const std::filesystem::path to = std::filesystem::read_symlink(link, failed);
    // A relative target that does not start with ".." is passed over without a look at any disk.
    if (failed || (to.is_relative() && !to.native().starts_with(".."))) return {};
    // An absolute target replaces the parent path, a relative one is added to it. The link
    // /home/u/pics to ../../mnt/p becomes /home/u/../../mnt/p and then /mnt/p.
    std::string folder = withoutSlash((std::filesystem::path(link).parent_path() / to).lexically_normal());
    // It may lead through other links.
    if (!mayNotAnswer(folder))
        if (const std::filesystem::path real = std::filesystem::canonical(folder, failed); !failed)
            folder = real;
    const MountedFileSystem *const here = holderOf(link, mounts_), *const there = holderOf(folder, mounts_);
    if (!here || !there || here->device == there->device) return {};
    // On a local disk the target must be a folder with the same owner as the link. Any other file
    // system counts only if it may not answer, so those that the system keeps in memory drop out.
    if (there->source.starts_with("/dev/"))
        return std::filesystem::is_directory(folder, failed) && ownerOf(folder) == ownerOf(link) ? folder
                                                                                                 : "";
    return mayNotAnswer(folder) ? folder : "";  // nobody asks there
}

void LeftOut::met(const std::string& link) {
    // This is done before the lock is taken, because it asks the disk and would keep other threads
    // waiting.
    if (folderBehind(link).empty()) return;
    const std::lock_guard lock(mutex_);
    met_.insert(link);
}

// Those that were met now, and earlier ones that are still there.
std::vector<std::string> LeftOut::links() {
    constexpr std::size_t most = 1000;
    const std::string before = textOf(fileOfLinks());
    const std::lock_guard lock(mutex_);
    // Links of earlier runs join those of this one, and as met_ holds each name once, a link that
    // was met again is not told twice.
    for (std::string_view rest = before; !rest.empty();) met_.emplace(takePart(rest, '\n'));
    std::vector<std::string> found;
    std::string text;
    for (const std::string& link : met_) {
        const std::string folder = folderBehind(link);
        // What is skipped here also drops out of the file: links that are gone or lead elsewhere
        // now, names with a newline, which would break the list of one link per line, and all that
        // come after 1000 were found.
        if (folder.empty() || link.find('\n') != link.npos || found.size() == most) continue;
        text += link + '\n';
        // The file has got the link already, for a run over other folders may need it. Only what
        // lies in the folders of this run, and is neither taken nor excluded, is told.
        if (isInFolders(link) && !isTaken(folder) && !isExcluded(link)) found.push_back(link);
    }
    // Written only when something has changed. If that fails, the links of this run are still
    // told, and only later runs miss them.
    if (text != before) (void)replaceFile(windowsPathOf(fileOfLinks()), text);
    return found;
}

void LeftOut::tell(Console& console, const CommandLine& line) {
    // line.command must be set when there are links to tell, as its words become part of the
    // advice. The slash after the link makes the path lead through it to the folder.
    if (const std::vector<std::string> all = links(); !all.empty())
        console.warn("Not backed up is what lies on other disks, where these links lead: " + listed(all) +
                     ". With a / at its end each can be named, too: zarc " +
                     std::string(line.command->words) + " FOLDER " + forShell(all.front() + "/") +
                     "\nThis line in zar.opt ends the message: " + statement(u"EXCLUDE", all.front()));
    tellMounts(console);
    tellClusterDisks(console);
}

// They have come along under this computer's name, where the next node that has the disk does not look.
void LeftOut::tellClusterDisks(Console& console) const {
    // Stays null when this computer is no active cluster node, or already works under the
    // cluster's name. The loop then has nothing to do and no message comes.
    const ClusterDisks* const disks =
        psIsClusterNodeActive() && !psUseClusterNodeName() ? current<Cluster>()->disks() : nullptr;
    std::vector<std::string> taken;
    for (const std::u16string& volume : disks ? disks->volumes : std::vector<std::u16string>()) {
        const std::string folder = withoutSlash(typedPathOf(volume + u'\\'));
        std::error_code away;
        // A disk that another node holds leaves an empty folder here, or one that can't be read.
        // is_empty() says false on an error, so the code is tested after it.
        const bool isAway = std::filesystem::is_empty(folder, away) || away;
        std::u16string name = pathWithoutLetter(windowsPathOf(folder));  // as the folder around it has it
        if (name.ends_with(u'\\')) name.pop_back();
        if (!isAway && std::ranges::any_of(folders_, [&](const auto& one) { return liesIn(folder, one); }) &&
            !isExcludedAs(name))
            taken.push_back(folder);
    }
    if (taken.empty()) return;
    console.say("These disks belong to the cluster " + toUtf8(psGetClusterName()) + ": " + listed(taken) +
                ". Here they are backed up as this computer's own, and another node does not find that. "
                "CLUSTERNODE backs them up under the cluster's name.\n"
                "This line in zar.opt leaves one out here: " +
                statement(u"EXCLUDE.DIR", taken.front()));
}

void LeftOut::tellMounts(Console& console) const {
    Machine* const machine = current<Machine>();
    const bool isRoot = RunningAsAdministrator();
    const std::string storage = typedPathOf(optGetCurrentOptions()->storage);
    // Users' mounts are asked for only as root. For others the list stays empty, and such places
    // can only count as network file systems.
    const std::vector<MountOfUser> served = isRoot ? mountsLeftToUsers() : std::vector<MountOfUser>();
    std::vector<std::string> waiting, ofUsers;
    for (const MountedFileSystem& mount : mounts_) {
        const std::string& place = mount.directory;
        // Passed over are places outside the folders, those that surely answer, the one that holds
        // the backups themselves, those the Machine knows and those that are excluded. Without a
        // Machine nothing can be told apart, so nothing is said.
        if (!isInFolders(place) || !machine || !mayNotAnswer(place) || isBelow(storage, place) ||
            machine->mounts().knows(place) || isExcludedFolder(windowsPathOf(place)))
            continue;
        if (isRoot && whoseAloneIs(place)) continue;  // the walk has told
        // What users have mounted for themselves is left out on purpose and only mentioned, while
        // a network file system may be missed by somebody and gets a warning with the ways to take
        // or exclude it.
        if (isRoot && std::ranges::find(served, place, &MountOfUser::directory) != served.end())
            ofUsers.push_back(place);
        else if (isOnNetwork(windowsPathOf(place)))
            waiting.push_back(place);
    }
    if (!ofUsers.empty())
        console.say("Left out is what users have mounted for themselves: " + listed(ofUsers) + ".");
    if (waiting.empty()) return;
    console.warn(
        "Not backed up are these network file systems, or folders that a program shows: " + listed(waiting) +
        ". Each comes along from the day on which it is named once: zarc incremental " +
        forShell(waiting.front()) +
        "\nThis line in zar.opt leaves it out for good: " + statement(u"EXCLUDE.DIR", waiting.front()));
}

// Looks for a store that somebody has set in an options file which this run does not read. At most
// one warning is given, for the first file that names a store.
void warnOfOtherStore(Console& console, const std::vector<std::u16string>& operands) {
    const Options options = optGetCurrentOptions();
    if (options->commMethod != CommMethod::tsMem ||
        options->setBy[static_cast<std::size_t>(OptionId::storage)] != 0)
        return;
    const std::string own = typedPathOf(options->optionsFilePath);
    std::set<std::string> homes;
    for (const std::u16string& operand : operands) {
        std::filesystem::path folder = withoutSlash(typedPathOf(operand));
        homes.insert(homeOfUser(ownerOf(folder)));
        // Every folder above the operand is searched too, up to but without the root. /home/u/docs
        // adds itself, /home/u and /home, next to the home of its owner. The set keeps each once,
        // however many operands share it.
        for (; folder.has_relative_path(); folder = folder.parent_path()) homes.insert(folder.string());
    }
    for (const std::string& home : homes) {
        const std::string file = home + "/.zar/zar.opt", beside = home + "/zar.opt";
        // An empty home is skipped, since the name would become /zar.opt in the root, and so is
        // the options file that is in use, whose lines do count.
        if (const std::string store = home.empty() || beside == own ? "" : storeNamedIn(beside);
            !store.empty())
            return console.warn("These backups lie in " + typedPathOf(options->storage) +
                                ", on this computer's own disk, and are lost with it: nobody reads '" +
                                store + "' in " + beside + ". The options are in " + own + ".");
        // This is the options file of a user, which does count for that user's own runs. So the
        // advice differs from the one above: a line like it is needed in the file used here.
        const std::string store = home.empty() || file == own ? "" : storeNamedIn(file);
        if (store.empty()) continue;
        console.warn("These backups lie in " + typedPathOf(options->storage) +
                     ", on this computer's own disk, and are lost with it: the line '" + store + "' in " +
                     file + " counts for its owner alone. This user needs one like it in " + own +
                     ", with a folder of his own.");
        return;
    }
}

}  // namespace zar
