#include <algorithm>
#include <functional>
#include <initializer_list>
#include <optional>
#include <set>

#include "backup/backup_controller.h"
#include "backup/backup_spec.h"
#include "backup/request_preparation.h"
#include "backup/walk/changed_objects.h"
#include "base/codes.h"
#include "base/messages/global_rc.h"
#include "base/text/dates.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "options/statements/domain_names.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/security/accounts.h"
#include "platform/text/text.h"
#include "platform/volumes/mounts.h"
#include "programs/backup_dates.h"
#include "programs/backup_operands.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/left_out.h"
#include "programs/saved_databases.h"
#include "programs/shown_names.h"
#include "programs/state_run.h"
#include "programs/stored_run.h"
#include "programs/subfolders.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "snapshot/request_snapshot.h"
#include "system/paths/operands.h"
#include "vss/saved_components.h"

namespace zar {
namespace {

// Whether the operand means what lies in subfolders of its folder, and so this.
bool isReadWith(const std::u16string& operand, std::u16string_view path) {
    const std::size_t pattern = operand.find_first_of(u"*?");
    if (pattern == operand.npos)
        return path.starts_with(operand.ends_with(u'\\') ? operand : operand + u'\\');
    return (isAllOfFolder(operand) || wantedSubfolders().value_or(false)) &&
           path.starts_with(std::u16string_view(operand).substr(0, operand.rfind(u'\\', pattern) + 1));
}

// What was backed up as a whole need not go twice. Who names it gets it all the same.
Rc leaveOutSaved(const std::shared_ptr<SessionObject>& session, Console& console,
                 const std::vector<std::u16string>& operands, SavedComponents& saved) {
    if (operands.empty()) return {};  // a list names each
    const auto tell = [&](SessionObject&, RestartEvent event, std::u16string_view) {
        if (event == RestartEvent::begins) console.say("The connection to the server is lost; trying again.");
        return rc::success;
    };
    const Rc rc = SessionKeeper(session, tell).run([&] { return saved.find(*session); });
    if (isCommFailure(rc)) return rc;  // other failures only mean that all is backed up
    for (const std::u16string& operand : operands) saved.without(operand);
    for (const SavedComponents::Saved& one : saved.all())
        for (const std::u16string& operand : operands) {
            if (!isReadWith(operand, one.path)) continue;
            console.inform(typedPathOf(one.path) + " is left out: 'zarc backup writer' saved it at " +
                           dateToString(one.time) + ".");
            break;
        }
    return {};
}

// The walk by date sends all where it has no date to count from.
void tellOfMissingDates(Console& console, SessionObject& session,
                        const std::vector<std::u16string>& operands) {
    ServerCorrTable table;
    const SessionLock lock(session);
    if (table.ctGetTable(session).failed()) return;
    std::set<std::string> told;
    for (const std::u16string& operand : operands) {
        fileSpec_t spec;
        if (parseBackOperand(operand, spec).failed()) continue;
        const ServerCorrEntryPtr fileSpace = table.ctFindCorrItem(fmGetRealFsName(spec));
        if (!fileSpace || !beforeBackupOf(*fileSpace, session).isZero()) continue;
        const std::string name = shownFileSpace(*fileSpace);
        if (told.insert(name).second)
            console.inform("-incrbydate counts from the last backup of all of " + name +
                           ", and there is none: it sends all files each time. Without it only what has "
                           "changed is sent.");
    }
}

}  // namespace

// Which snapshots -snapdiff is to compare.
class WantedReader {
public:
    WantedReader(Console& console, const CommandOptions& options) : console_(console), options_(options) {}

    Rc read(WantedSnapshots& wanted) {
        const int newBase = number(u"CREATENEWBASE", {"no", "yes", "ignore", "migrate"});
        const int difference = number(u"DIFFSNAPSHOT", {"create", "latest"});
        const int https = number(u"SNAPDIFFHTTPS", {"no", "yes"});
        wanted.createNewBase = static_cast<WantedSnapshots::NewBase>(newBase);
        wanted.diffSnapshotName = text(u"DIFFSNAPSHOTNAME");
        wanted.useLatest = difference == 2 || !wanted.diffSnapshotName.empty();
        wanted.baseSnapshotName = text(u"BASESNAPSHOTNAME");
        wanted.useExistingBase = options_.has(u"USEEXISTINGBASE") || !wanted.baseSnapshotName.empty();
        wanted.enciphered = https == 2;
        return isGood_ ? rc::success : rc::invalidParameter;
    }

private:
    std::u16string text(std::u16string_view name) const { return toUtf16(options_.value(name)); }
    // The word's place, from 1 on; 0 when the option was not given.
    int number(std::u16string_view name, std::initializer_list<std::string_view> words) {
        if (!options_.has(name)) return 0;
        const std::string typed = options_.value(name);
        std::string all;
        int place = 0;
        for (const std::string_view word : words) {
            ++place;
            if (StriCmp(typed, word) == 0) return place;
            all.append(all.empty() ? "" : " or ").append(word);
        }
        std::string shown = toUtf8(name);
        StrLwrAscii(shown);
        console_.fail("-" + shown + " is " + all + ".");
        isGood_ = false;
        return 0;
    }

    Console& console_;
    const CommandOptions& options_;
    bool isGood_ = true;
};

// A domain may name the state of the machine beside folders: that is a backup of its own.
Rc withSystemState(Client& client, Console& console, const CommandLine& line,
                   const std::function<Rc()>& backUpFiles) {
    const NameList domain = optBackupDomain(*optGetCurrentOptions());
    const bool isNamed = !line.operands.empty() || line.options.has(u"FILELIST");
    if (isNamed || std::ranges::find(domain, stateInDomain) == domain.end()) return backUpFiles();
    FirstFailure failure;
    if (domain.size() > 1) failure.note(backUpFiles());
    if (RunningAsAdministrator() || domain.size() == 1) {
        failure.note(backUpSystemState(client, console, line));
    } else {
        console.warn("The state of the machine is left out: only root can back it up.");
    }
    return failure.result();
}

// Who has all files of a lost machine needs its disks for them, as they were that night.
static Rc withDisks(Client& client, Console& console, const CommandLine& line,
                    const std::function<Rc()>& backUpFiles) {
    FirstFailure failure;
    failure.note(withSystemState(client, console, line, backUpFiles));
    const bool hasRoot = std::ranges::any_of(
        operandsOf(line), [](const std::u16string& operand) { return typedPathOf(operand) == "/"; });
    // A disk without room has been told.
    const GlobalRC* const told = globalRC();
    const bool hasEnded = failure.result() != rc::abortedByUser && !isCommFailure(failure.result()) &&
                          (!told || told->getMax() < 12);
    if (hasRoot && hasEnded && RunningAsAdministrator() && !line.options.has(u"FILELIST"))
        failure.note(writeDownDisks(client, console, line));
    return failure.result();
}

// Nothing of it was stored, or not what lies on a disk that is away.
static bool isNotWhole(const std::u16string& folder) {
    const MountMemory& mounts = current<Machine>()->mounts();
    const std::vector<std::string> disks = mounts.allBelow(typedPathOf(withoutEnd(folder)));
    return isExcludedFolder(folder) ||
           std::ranges::any_of(disks, [&](const std::string& disk) { return mounts.isMissing(disk); });
}

static bool isOfWholeFolders(const CommandLine& line) {
    return wantedSubfolders().value_or(true) && line.options.kinds() == ObjType::filesAndDirs &&
           !line.options.has(u"FILELIST") && !line.options.has(u"INCRBYDATE");
}

// Two lines of cron may write what they have to say into one file, where the last one's silence hides a
// failure.
static void tellOfOtherFailures(Console& console, const std::string& store, const CommandLine& line) {
    const std::vector<std::u16string> operands = operandsOf(line);
    for (const FolderDate& one : failedBackups(store))
        if (std::ranges::none_of(operands, [&](const std::u16string& operand) {
                return withoutSlash(typedPathOf(operand)) == one.folder;
            }))
            console.warn("The last backup of " + one.folder + " has failed, at " + dateToString(one.date) +
                         ". This tells why: zarc incremental " + forShell(one.folder));
}

static void tellOfMoved(Console& console, const std::string& store,
                        const std::vector<std::u16string>& operands) {
    for (const std::u16string& operand : operands) {
        const std::string folder = withoutSlash(typedPathOf(operand)), moved = movedFolder(store, folder);
        if (!moved.empty())
            console.warn(folder + " is another folder than before. That one is " + moved +
                         " now, where nothing backs it up, and what it held counts as deleted. This backs it "
                         "up: zarc incremental " +
                         forShell(moved));
    }
}

static Rc backUpTwice(Client& client, Console& console, const CommandLine& line,
                      const BackupCommand& command) {
    if (line.options.has(u"FILELIST"))
        return console.refuse(
            "-backupdestination=both keeps whole folders here: name them, or the files, in place of "
            "-filelist.");
    if (StriCmp(line.options.value(u"BACKUPDESTINATION"), "both") == 0)
        return runBackupThatStays(client, console, line, command, BackupDest::both);
    return console.refuse(
        "-backupdestination=both keeps what is backed up on this machine, too. "
        "'zarc backup local' keeps it here alone.");
}

Rc backUp(Client& client, Console& console, const CommandLine& line) {
    const RequestType type =
        line.options.has(u"INCRBYDATE") ? RequestType::incrByDate : RequestType::incremental;
    WantedSnapshots wanted;
    if (const Rc rc = WantedReader(console, line.options).read(wanted); rc.failed()) return rc;
    const auto choose = [&](baSpec& request) {
        request.absolute = line.options.has(u"ABSOLUTE");
        request.journaled = !line.options.has(u"NOJOURNAL");
        if (line.options.has(u"REPORTUNCHANGED")) (void)request.extras.get<ReportUnchanged>();
        if (!line.options.has(u"SNAPDIFF")) return;
        request.opType = RequestType::snapDiff;
        request.extras.get<WantedSnapshots>() = wanted;
    };
    SavedComponents saved;
    std::optional<Present<ExcludeCache>> present;
    const auto prepare = [&](const std::shared_ptr<SessionObject>& session,
                             const std::vector<std::u16string>& operands) {
        if (type == RequestType::incrByDate) tellOfMissingDates(console, *session, operandsOf(line));
        const Rc rc = leaveOutSaved(session, console, operands, saved);
        if (!saved.isEmpty()) present.emplace(saved);
        return rc;
    };
    const BackupCommand command{type, RunKind::incremental, choose, prepare};
    if (!line.options.has(u"BACKUPDESTINATION"))
        return withDisks(client, console, line, [&] {
            const dsDate begun = dateGetCurrent();
            std::vector<std::u16string> saved;
            BackupCommand noting = command;
            noting.saved = &saved;
            const Rc rc = runBackup(client, console, line, noting);
            // Without room or a key nothing may have been stored, though the run came to its end.
            const GlobalRC* const told = globalRC();
            const bool isGood = rc.ok() && (!told || told->getMax() < 8);
            if (isGood) saved = operandsOf(line);
            std::erase_if(saved, isNotWhole);
            if (isOfWholeFolders(line)) {
                noteBackup(client.store(), saved, begun);
                tellOfMoved(console, client.store(), saved);
            }
            if (wantedDetail() != Detail::quiet) return rc;  // somebody reads it
            if (!isGood && rc != rc::abortedByUser) {
                std::vector<std::u16string> failed = operandsOf(line);
                std::erase_if(failed, [&](const std::u16string& operand) {
                    return std::ranges::find(saved, operand) != saved.end();
                });
                noteFailedBackup(client.store(), failed, begun);
            }
            tellOfOtherFailures(console, client.store(), line);
            return rc;
        });
    return backUpTwice(client, console, line, command);
}

Rc backUpSelected(Client& client, Console& console, const CommandLine& line) {
    const BackupCommand command{RequestType::selective, RunKind::selective};
    if (line.options.has(u"BACKUPDESTINATION")) return backUpTwice(client, console, line, command);
    return withSystemState(client, console, line, [&] { return runBackup(client, console, line, command); });
}

}  // namespace zar
