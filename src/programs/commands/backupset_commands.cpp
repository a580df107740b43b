// Backup sets: what a machine has backed up, in a file that is read without any server.
#include <algorithm>
#include <atomic>
#include <charconv>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <span>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/dates.h"
#include "base/text/display_names.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "options/statements/patterns.h"
#include "platform/files/files.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/left_out.h"
#include "programs/lost_machine.h"
#include "programs/saved_databases.h"
#include "programs/shown_names.h"
#include "programs/stored_days.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "programs/why_nothing.h"
#include "restore/codes.h"
#include "session/session.h"
#include "session/session_check.h"
#include "settings/client_options.h"
#include "system/paths/operands.h"
#include "system/paths/unc_names.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/tables_of_contents.h"
#include "vm/mover/server_groups.h"
#include "vserver/sets/set_file.h"
#include "vserver/sets/volume_devices.h"
#include "wire/names.h"

namespace zar {
namespace {

// What its first operand says: a file, or the name of a set that the server keeps.
Rc openFile(Console& console, const CommandLine& line, SetVolumes& set) {
    if (line.operands.empty())
        return console.refuse("Which file? 'zarc help " + std::string(line.command->words) + "' tells more.");
    set.name = enginePath(line.operands.front());
    (void)BackupSetFile::settle(set.name);  // where nothing can be written the older files are read
    if (isBackupSet(set.name)) return {};
    if (isLabelledTape(set.name)) {
        set.media = SetVolumes::Media::tape;
        return {};
    }
    const DWORD attributes = GetFileAttributesW(set.name.c_str());
    if (attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY))
        return console.refuseMissing(line.operands.front() + " is a folder, and a backup set is a file.");
    FileHandle file;
    if (psFileOpen(file, set.name, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING) == rc::accessDenied)
        return console.refuse(rc::accessDenied, unreadableText(line.operands.front()));
    const bool isThere = psFileExists(set.name);
    if (!isThere && line.operands.front().find('/') == std::string::npos) {
        set.name = toUtf16(line.operands.front());
        cuUpperNameW(set.name);
        return {};
    }
    return console.refuseMissing(line.operands.front() + (isThere ? " is no backup set." : " is not there."));
}

// A set may go on in files of the same name with a number behind it.
void goOnBeside(Client& client, Console& console, SetVolumes& set) {
    // Several sessions read the set, and one of them asks.
    struct Search {
        std::mutex asking;
        std::u16string found;                      // the folder where somebody said that another file is
        std::map<unsigned, std::u16string> named;  // what he typed for each
        std::set<std::u16string> doubtful;         // those that are read as they are
        bool isTold = false;
    };
    if (isKeptByServer(set)) return;
    set.next = [&client, &console, search = std::make_shared<Search>(), first = set.name](
                   VolumeOrder, SetVolumes& volume) -> Rc {
        const std::lock_guard lock(search->asking);
        std::u16string& found = search->found;
        const std::u16string before = volume.name;
        volume.name = volumeOfSet(first, volume.number);
        if (!found.empty() && !psFileExists(volume.name))
            volume.name = found + volume.name.substr(volume.name.rfind(u'\\') + 1);
        if (const auto known = search->named.find(volume.number); known != search->named.end())
            volume.name = known->second;
        // The same one is wanted again: what is in it does not go on with the one before.
        bool isWrong = volume.name == before && search->doubtful.insert(before).second;
        const std::string whose =
            " does not go on where the file before it ends: it is another set's, or damaged.";
        while ((isWrong || !psFileExists(volume.name)) && console.isAttended()) {
            const std::optional<std::string> typed = console.askName(
                isWrong
                    ? typedPathOf(volume.name) + whose + " Where is the right one? (a path; nothing takes it)"
                    : "The set goes on in " + typedPathOf(volume.name) +
                          ", which is not there. Where is that file? (a path; nothing ends)");
            if (!typed || typed->empty()) break;
            isWrong = false;
            volume.name = changedPath(*typed);
            found = volume.name.substr(0, volume.name.rfind(u'\\') + 1);
            search->named[volume.number] = volume.name;
        }
        if (isWrong && !console.isAttended()) console.fail(typedPathOf(volume.name) + whose);
        if (psFileExists(volume.name)) return {};
        if (!std::exchange(search->isTold, true))
            console.fail(typedPathOf(first) + " ends in the middle: it was not copied whole, or " +
                         typedPathOf(volume.name) + " is missing.");
        return rc::abortedByUser;
    };
}

// Somebody else may need the one that is there.
bool mayReplace(Console& console, const std::string& file) {
    if (!isBackupSet(changedPath(file)) || optGetCurrentOptions()->replace == Replace::all) return true;
    if (console.isAttended() && console.agrees("There is a backup set " + file + ". Replace it?"))
        return true;
    console.fail("There is a backup set " + file + " already, and it stays. -replace=all replaces it.");
    return false;
}

// "4G" leaves room for what file systems with a limit of 4 GB can't hold any more.
bool readSize(const std::string& typed, std::uint64_t& size) {
    const char* const end = typed.data() + typed.size();
    const auto [unit, error] = std::from_chars(typed.data(), end, size);
    if (error != std::errc() || size == 0 || size > 100'000 || unit + 1 != end) return false;
    if (*unit != 'M' && *unit != 'm' && *unit != 'G' && *unit != 'g') return false;
    size *= *unit == 'M' || *unit == 'm' ? 1'000'000 : 1'000'000'000;
    return true;
}

bool isImage(SessionObject& session, const fileSpec_t& spec) {
    const SessionLock lock(session);
    if (spec.fsID == 0 || cuBackQryEnh(session, {.spec = spec, .objType = ObjType::image}).failed())
        return false;
    BackupAnswers answers(session);
    BackupObject object;
    return cuGetBackQryResp(answers, object).ok();
}

// The objects below what was typed, and images of volumes; without anything the files of all file spaces.
Rc findWanted(SessionObject& session, Console& console, std::span<const std::string> typed,
              std::vector<fileSpec_t>& wanted, std::vector<fileSpec_t>& images) {
    ServerCorrTable table;
    ServerFileSpaces server(table, session);
    if (const Rc rc = server.load(); rc.failed()) return rc;
    const auto add = [&](fileSpec_t spec, bool isFolder) {
        spec.fs = table.ctFindCorrItem(spec.fsID)->fsName;
        if (isFolder) spec.hl = (spec.hl == u"\\" ? u"" : spec.hl.str()) + u"\\*";
        wanted.push_back(std::move(spec));
    };
    bool hasMachines = false;
    if (typed.empty())
        for (const ServerCorrEntryPtr& entry : table.ctGetSortedItems()) {
            hasMachines |= isVmFileSpace(entry->fsName);
            if (!splitUncName(entry->fsName)) continue;  // databases, the state of a machine
            fileSpec_t spec;
            if (const Rc rc = parseRestOperand(u"{" + entry->fsName + u"}\\", server, spec); rc.failed())
                return rc;
            add(spec, true);
        }
    for (const std::string& name : typed) {
        const std::u16string path = storedPath(session, console, server, table, pathOfGuest(table, name), {});
        fileSpec_t spec;
        if (const Rc rc = parseRestOperand(path, server, spec); rc.failed()) return rc;
        NamedObjects found;
        if (spec.fsID != 0 && path.ends_with(u'\\'))
            found.folders = {spec};
        else if (const Rc rc = findNamed(session, spec, {}, found); rc.failed())
            return rc;
        if (found.folders.empty() && found.files.empty() && isImage(session, spec)) {
            spec.fs = table.ctFindCorrItem(spec.fsID)->fsName;
            images.push_back(std::move(spec));
            continue;
        }
        if (found.folders.empty() && found.files.empty()) {
            const std::string why = whyNothingText(session, spec, {}, {.path = name, .isOfNow = true});
            console.failMissing("There is no such backup. (" + name + ")" + (why.empty() ? "" : '\n' + why));
            return Rc(abortReason::noMatch);
        }
        const auto isGone = [&](const fileSpec_t& one) { return hasOnlyDeleted(session, one); };
        if (std::ranges::all_of(found.folders, isGone) && std::ranges::all_of(found.files, isGone)) {
            console.failMissing(name +  // an older set may be all that has it
                                " was empty or gone when it was last backed up. No backup set was made. " +
                                "'zarc restore " + forShell(name) + " -latest' brings back what was there.");
            return Rc(abortReason::noMatch);
        }
        for (const fileSpec_t& folder : found.folders) add(folder, true);
        for (const fileSpec_t& files : found.files) add(files, false);
    }
    if (hasMachines) console.say("Virtual machines stay out: backup sets hold files.");
    if (!wanted.empty() || !images.empty()) return {};
    return console.refuse(
        rc::notFound, hasMachines ? "No files have been backed up yet." : "Nothing has been backed up yet.");
}

// The next backup takes such a set along, and the next set then has all of it twice.
void tellIfInItself(Console& console, const std::string& store, const std::u16string& set,
                    std::span<const fileSpec_t> madeOf, bool hasVolumes) {
    const std::string path = typedPathOf(set), folder = path.substr(0, path.rfind('/') + 1);
    const bool isInIt = std::ranges::any_of(madeOf, [&](const fileSpec_t& one) {
        const std::u16string hl = one.hl.str();
        if (!hl.ends_with(u"\\*")) return false;
        const std::string below = shownPath({one.fs.str(), hl.substr(0, hl.size() - 2), {}});
        return folder.starts_with(below.ends_with('/') ? below : below + '/');
    });
    if (!isInIt || isExcluded(path) || !LeftOut({}, store).isTaken(withoutSlash(folder))) return;
    const std::string ending = std::filesystem::path(path).extension();
    const std::u16string all = mxQuotePath(toUtf16(ending.empty() ? path : folder)) +
                               (ending.empty() ? u"" : u'*' + mxQuotePath(toUtf16(ending)));
    console.say(path +
                " lies in a folder that it is made of: the next backup takes it along, and each new set has "
                "all earlier ones in it. Keep sets elsewhere, or leave them out by this line in zar.opt: " +
                toUtf8(u"EXCLUDE " + utQuoteIfBlank(all + (hasVolumes ? u"*" : u""))));
}

}  // namespace

Rc makeBackupSet(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty())
        return console.refuse("Into which file? For example: zarc make backupset /mnt/disk/may.set");
    const std::u16string path = changedPath(line.operands.front());
    if (const std::string why = BackupSetFile::refusal(path); !why.empty())
        return console.refuse(rc::alreadyExists, why);
    if (!mayReplace(console, line.operands.front())) return rc::alreadyExists;
    std::uint64_t volumeSize = 0;
    if (line.options.has(u"SIZE") && !readSize(line.options.value(u"SIZE"), volumeSize))
        return console.refuse("-size is a size: 700M or 4G.");
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    std::vector<fileSpec_t> wanted, images;
    if (const Rc rc = findWanted(*session, console, std::span(line.operands).subspan(1), wanted, images);
        rc.failed())
        return rc;

    const SessionLock lock(*session);
    StoredDays days(*session, {}, {});
    for (const fileSpec_t& one : wanted) {
        const std::string part = days.of(one).isPart ? firstRunText(one) : days.imageText(one);
        if (!part.empty()) console.warn(part);
    }
    std::atomic<bool> stopped{false};
    const StopAtInterrupt interrupt([&] { stopped = true; });
    std::optional<BackupSetFile> made;
    // One moment, from begin to end: where the connection breaks the set begins anew.
    const auto take = [&] {
        BackupSetFile& set = made.emplace();
        set.images = images;
        set.withDisks = line.operands.size() == 1;
        set.written = [&] {
            console.progress(
                formatNarrow("%s files, %s", utFormatUInt64(set.files()), utFormatByteCount(set.bytes())));
            return stopped ? rc::abortedByUser : rc::success;
        };
        const Rc begun = set.begin(path, volumeSize);
        return begun.ok() ? set.takeAll(*session, wanted) : begun;
    };
    const auto tell = [&](SessionObject&, RestartEvent event, std::u16string_view) {
        if (event == RestartEvent::begins) console.say("The connection to the server is lost; trying again.");
        return stopped ? rc::abortedByUser : rc::success;
    };
    Rc rc = SessionKeeper(session, tell).run(take);
    BackupSetFile& set = *made;
    if (rc.ok()) rc = set.commit();
    if (rc == rc::limitReached)
        console.fail(
            formatNarrow("The set would need more than %zu files, and was not made. A larger -size helps.",
                         BackupSetFile::mostVolumes));
    else if (const std::u16string folder = path.substr(0, path.rfind(u'\\'));
             rc == rc::notFound && !psFileExists(folder))
        console.failMissing(typedPathOf(path) + " can't be made: there is no folder " + typedPathOf(folder) +
                            ".");
    else if (rc.failed() && rc != rc::abortedByUser)
        console.fail(rc, rc == rc::alreadyExists ? set.nextVolume() : path);
    if (rc == rc::fileTooLarge) console.say("-size=4G makes several files of it.");
    if (rc.failed()) return rc;
    for (const std::string& text : set.describe()) set.isWhole() ? console.inform(text) : console.say(text);
    if (!set.isWhole()) console.noteLeftOut();
    tellIfInItself(console, client.store(), path, wanted, volumeSize != 0);
    std::vector<std::u16string> folders;
    for (const std::string& typed : std::span(line.operands).subspan(1)) folders.push_back(enginePath(typed));
    const bool lacksDatabases =
        folders.empty() ? tellSavedDatabases(session, console,
                                             "Databases that 'zarc backup writer' has saved are not in it:")
                        : tellSavedDatabasesIn(folders, Came::nothing, session, console, line);
    if (lacksDatabases) console.noteLeftOut();
    return {};
}

Rc nameBackupSet(Client& client, Console& console, const CommandLine& line, SetVolumes& set) {
    CommandLine named = line;
    named.operands = {line.options.value(u"BACKUPSETNAME")};
    const Rc rc = openFile(console, named, set);
    if (rc.ok()) goOnBeside(client, console, set);
    return rc;
}

Rc restoreBackupSet(Client& client, Console& console, const CommandLine& line) {
    SetVolumes set;
    if (const Rc rc = openFile(console, line, set); rc.failed()) return rc;
    goOnBeside(client, console, set);
    CommandLine rest = line;
    rest.operands.erase(rest.operands.begin());
    return runStored(client, console, rest, {.set = set, .typedSet = line.operands.front()});
}

namespace {

Rc listSetsOfServer(Client& client, Console& console) {
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openSession(session); rc.failed()) return rc;
    const SessionLock lock(*session);
    std::vector<ObjectSet> sets;
    SetVolumes none;
    if (const Rc rc = hlQryBackupSet(*session, {.name = u"*"}, none, sets); rc.failed()) return rc;
    if (sets.empty()) {
        console.say("No backup set is kept " + client.store() +
                    ". What is in a file tells: zarc query backupset FILE");
        return {};
    }
    console.say(formatNarrow("%-19s  %-10s  %s", "Made", "Kept until", "Name"));
    for (const ObjectSet& set : sets) {
        constexpr std::int64_t day = 24 * 60 * 60;
        const dsDate end = dateFromTime(dateToTime(set.generationDate) + set.retention * day);
        const std::string until = set.retention == 0xFFFF'FFFF ? "always" : dateToString(end).substr(0, 10);
        console.say(formatNarrow("%-19s  %-10s  %s", dateToString(set.generationDate), until,
                                 withoutControls(toUtf8(set.name))));
    }
    return {};
}

// What a restore with the same words would bring: a file, or a folder with all that is in it.
class NamedInSet {
public:
    explicit NamedInSet(std::span<const std::string> typed) {
        for (const std::string& name : typed)
            names_.push_back({name, withoutSlash(typedPathOf(enginePath(name)))});
    }

    bool has(std::string_view path) {
        bool isNamed = names_.empty();
        for (Name& name : names_)
            if (isWithin(path, name.path)) isNamed = name.isFound = true;
        return isNamed;
    }
    Rc tellMissing(Console& console) const {
        Rc rc;
        for (const Name& name : names_)
            if (!name.isFound) rc = console.refuseMissing(name.typed + " is not in this backup set.");
        return rc;
    }

private:
    struct Name {
        std::string typed, path;
        bool isFound = false;
    };

    // Each part of the pattern stands for one name.
    static bool isWithin(std::string_view path, std::string_view pattern) {
        while (!pattern.empty() && pattern != "/") {
            if (path.empty() || path.front() != pattern.front()) return false;
            path.remove_prefix(1);
            pattern.remove_prefix(1);
            const std::string_view name = path.substr(0, path.find('/')),
                                   wanted = pattern.substr(0, pattern.find('/'));
            const bool isPattern = wanted.find_first_of("*?") != wanted.npos;
            if (name != wanted && !(isPattern && StrWildMatch(toUtf16(name), toUtf16(wanted)))) return false;
            path.remove_prefix(name.size());
            pattern.remove_prefix(wanted.size());
        }
        return true;
    }

    std::vector<Name> names_;
};

}  // namespace

Rc queryBackupSet(Client& client, Console& console, const CommandLine& line) {
    if (line.operands.empty()) return listSetsOfServer(client, console);
    SetVolumes set;
    if (const Rc rc = openFile(console, line, set); rc.failed()) return rc;
    goOnBeside(client, console, set);
    std::shared_ptr<SessionObject> session;
    if (const Rc rc = client.openBackupSet(set, session); rc.failed()) return rc;
    const SessionLock lock(*session);
    std::vector<ObjectSet> sets;
    SetVolumes volume = set;
    const SetQuery question{.name = isKeptByServer(set) ? set.name : std::u16string_view()};
    if (const Rc rc = hlQryBackupSet(*session, question, volume, sets); rc.failed()) return rc;
    for (const ObjectSet& found : sets)
        console.say(formatNarrow("What %s had in its backups on %s:", withoutControls(toUtf8(found.nodeName)),
                                 dateToString(found.generationDate)));
    fileSpec_t everything;
    volume = set;
    if (const Rc rc = cuObjectSetContentsQuery(*session, {.spec = everything}); rc.failed()) return rc;
    AnswerLoop answers(*session, answeringVolumes(*session, volume));
    console.say(formatNarrow("%14s  %-19s  %s", "Size", "Backup date", "Name"));
    TocEntry entry;
    NamedInSet named(std::span(line.operands).subspan(1));
    Rc rc;
    while ((rc = cuGetObjectSetTocResp(answers, *session, entry)).ok()) {
        const BackupObject& object = entry.object;
        const bool isFolder = objectType::isDirectory(object.attrib.type);
        const std::string path = shownPath({entry.fsName, object.hl, object.ll});
        if (!named.has(path)) continue;
        console.row(formatNarrow("%14s  %-19s  %s%s", utFormatByteCount(object.attrib.fileSize),
                                 dateToString(object.record.insDate), path,
                                 isFolder && !path.ends_with('/') ? "/" : ""));
    }
    const Rc missing = named.tellMissing(console);
    return rc == rc::finished ? missing : rc;
}

}  // namespace zar
