#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <iterator>
#include <mutex>
#include <optional>
#include <set>
#include <system_error>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "backup/request_preparation.h"
#include "backup/transactions/named_twice.h"
#include "backup/walk/awaited_objects.h"
#include "backup/walk/backup_walks.h"
#include "backup/walk/changed_objects.h"
#include "backup/walk/earlier_backups.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/messages/global_rc.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "base/win32_rc.h"
#include "filedata/codes.h"
#include "filedata/object_access.h"
#include "filespace/known_names.h"
#include "filespace/server_corr_table.h"
#include "object/file_names.h"
#include "options/files/option_lines.h"
#include "options/statements/domain_names.h"
#include "options/statements/patterns.h"
#include "options/statements/statement_matching.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/meant_names.h"
#include "platform/names/path_map.h"
#include "platform/network/pipes.h"
#include "platform/processes/sync.h"
#include "platform/security/accounts.h"
#include "platform/snapshots/component_restore.h"
#include "platform/snapshots/lent_snapshot.h"
#include "platform/snapshots/sqlite_writer.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "programs/backup_dates.h"
#include "programs/backup_operands.h"
#include "programs/backup_run.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/half_restores.h"
#include "programs/costly_lines.h"
#include "programs/earlier_key.h"
#include "programs/file_lists.h"
#include "programs/folder_turn.h"
#include "programs/known_stores.h"
#include "programs/left_out.h"
#include "programs/option_uses.h"
#include "programs/readable_backups.h"
#include "programs/remote_agent.h"
#include "programs/saved_databases.h"
#include "programs/shown_names.h"
#include "programs/state_run.h"
#include "programs/stored_objects.h"
#include "programs/stored_run.h"
#include "programs/subfolders.h"
#include "programs/typed_name.h"
#include "session/session.h"
#include "session/session_check.h"
#include "session/transport/comm_object.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "settings/option_ids.h"
#include "snapshot/quiet_time.h"
#include "snapshot/request_snapshot.h"
#include "sysstate/recovery_client.h"
#include "sysstate/system_objects.h"
#include "system/machine/cluster.h"
#include "system/paths/directory_listing.h"
#include "system/paths/operands.h"
#include "verbs/file_space_verbs.h"
#include "verbs/restore_queries.h"
#include "vss/saved_components.h"

namespace zar {
namespace {

// Who names a link to a folder may take the folder for safe. One that was a folder in the backups still is,
// for whoever has moved it to another disk. True: the link is followed.
bool isFolderStill(Console& console, SessionObject& session, const LeftOut& leftOut,
                   const std::u16string& operand, RunKind kind) {
    const DWORD attributes = GetFileAttributesW(operand.c_str());
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_REPARSE_POINT)) return false;
    if (!leadsToDirectory(operand, attributes)) {
        const std::u16string file = followLinks(operand);
        if (kind == RunKind::archive && !optGetCurrentOptions()->archSymlinkAsFile && file != operand &&
            psFileExists(file))
            console.inform(typedPathOf(operand) + " is a link, and archived as such. The file is " +
                           typedPathOf(file) + '.');
        return false;
    }
    const std::string path = typedPathOf(operand);
    if (kind != RunKind::archive && wasFolder(session, operand) &&
        !LinuxPath(path, Folder::Links::trusted).error())
        return true;
    if (!leftOut.isTaken(typedPathOf(followLinks(operand))))
        console.warn(path + " is a link, and backed up as such. With a / at its end its folder is: " + path +
                     "/");
    return false;
}

// Whoever has written SUBDIR NO years ago takes a folder for safe.
void tellOfSubfolders(Console& console, const std::vector<std::u16string>& operands) {
    constexpr std::size_t most = 3;
    if (wantedSubfolders().value_or(true) || typedSubfolders()) return;
    std::vector<std::string> names;
    for (const std::u16string& operand : operands) {
        std::vector<FoundEntry> found;
        (void)psFileEnumEntries(found, withoutEnd(operand), u"*", Subdirectories::no,
                                EntryKinds::directories);
        for (const FoundEntry& entry : found)
            if (!isExcludedFolder(entry.path)) names.push_back(typedPathOf(entry.path));
    }
    if (names.empty()) return;
    std::ranges::sort(names);
    std::string text;
    for (const std::string& name : std::span(names).first(std::min(most, names.size())))
        text += (text.empty() ? "" : ", ") + name;
    if (names.size() > most) text += formatNarrow(" and %s more", utFormatUInt64(names.size() - most));
    console.warn("SUBDIR NO in the options leaves out what is in folders of a folder: " + text +
                 ". -subdir=yes takes it.");
}

// "backup ~ /media/stick", as cp and rsync have it, would fill the home with what is on the stick.
void tellOfPlace(Console& console, SessionObject& session, const std::vector<std::u16string>& operands) {
    if (operands.size() < 2 || session.connection().method() != CommMethod::tsMem) return;
    std::string first = typedPathOf(operands.front());
    while (diskOf(first) == 0 && first.rfind('/') + 1 > 1) first.resize(first.rfind('/'));  // a pattern, say
    const std::string last = typedPathOf(operands.back());
    const std::string store = typedPathOf(optGetCurrentOptions()->storage);
    const std::string place = last.substr(0, last.find_last_not_of('/') + 1);
    if (diskOf(last) == diskOf(first) || diskOf(last) == diskOf(store) || !isFolderHere(last) ||
        wasFolder(session, windowsPathOf(place)))
        return;
    console.say(place + " is backed up like the others, and its backups lie in " + store +
                ". With a line 'STORAGE " + place + "/backups' in zar.opt all backups go to that disk.");
}

// A node that never had a disk of its cluster sees an empty folder there. The cluster's files are not gone.
void expectClusterDisks() {
    const ClusterDisks* const disks = psUseClusterNodeName() ? current<Cluster>()->disks() : nullptr;
    if (!disks) return;
    std::vector<std::u16string> volumes = disks->volumes;
    for (char16_t letter = u'A'; letter <= u'Z'; ++letter)
        if (psIsClusterDisk(letter)) volumes.push_back({letter, u':'});
    for (const std::u16string& volume : volumes) {
        std::string folder = typedPathOf(volume + u'\\');
        while (folder.ends_with('/')) folder.pop_back();
        std::error_code unreadable;
        if (!folder.empty() && std::filesystem::is_empty(folder, unreadable))
            current<Machine>()->mounts().remember(folder);
    }
}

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

// "/home/anna/Documents", for who has typed "documents"; empty where nothing is called nearly so.
std::string nearNameHere(const std::string& path) {
    std::filesystem::path near = "/";
    std::error_code unseen;
    for (const std::filesystem::path& part : std::filesystem::path(path).relative_path()) {
        if (part.empty() || std::filesystem::exists(near / part, unseen)) {
            near /= part;
            continue;
        }
        const std::vector<std::string> names = namesIn(near, unseen);
        const auto same = std::ranges::find_if(
            names, [&](const std::string& name) { return StriCmp(name, part.native()) == 0; });
        const std::vector<std::string_view> known(names.begin(), names.end());
        const std::string_view found = same != names.end() ? *same : nearestWord(part.native(), known);
        if (found.empty()) return {};
        near /= found;
    }
    return near;
}

// Whoever has only the disk with the backups has the program, too. They count without it.
void addRecoveryClient(const Client& client, Console& console) {
    const Options options = optGetCurrentOptions();
    const StoreFolder* const opened = client.openedStore();
    if (!opened || diskOf(opened->linuxName()) == diskOf(homeDirectory())) return;
    const std::u16string store = opened->nameOf({});
    const RecoveryClient state = stateOfRecoveryClient(store, options->nodeName);
    if (state == RecoveryClient::isCurrent || console.isStoreLost(rc::ioFailure)) return;
    if (state == RecoveryClient::hasNoRoom) {
        if (wantedDetail() != Detail::quiet)
            console.say(
                "The disk has too little room for the program beside these backups: to bring them back, "
                "another computer needs zarc installed.");
        return;
    }
    std::u16string folder;
    const Rc rc = writeRecoveryClient(store, options->nodeName, folder);
    if (rc == rc::accessDenied) return;  // it is root's
    console.inform(rc.ok() ? "The disk also has the program now, for computers without it: sh " +
                                 forShell(typedPathOf(folder) + "/rebuild") + " restore FOLDER ~/rescued/"
                           : "The program for computers without it could not be put beside the backups: " +
                                 failureText(rc, typedPathOf(folder), Issue::shown));
}

}  // namespace

Rc beginBackup(QzcBackupController& controller, const std::shared_ptr<SessionObject>& session, RunKind kind,
               RunOutput& output) {
    controller.bacSetStatusOutput(&output, {.console = wantedDetail() == Detail::verbose});
    QzcBackupController::Run run;
    run.session = session;
    // The walk asks the server over this session, while objects are sent over another one.
    run.sharedSess = session;
    run.consumersOwnSession = true;
    run.kind = kind;
    run.oneProducer = isImage(kind);
    return controller.bacInit(run);
}

// What killed processes have left in this home.
static void clearHome() {
    removeLeftNames();
    removeLeftPipes();
    constexpr std::chrono::days longest(1);  // that somebody takes to write a file beside another one
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator file(homeDirectory(), error), end;
         !error && file != end; file.increment(error)) {
        const std::string name = file->path().filename();
        // Backups, streams and the like are many, and others clear them up.
        if ((file.depth() == 0 && name != "machine") || (file.depth() == 1 && name != "velk.sys"))
            file.disable_recursion_pending();
        std::error_code gone;
        if (name.starts_with("$KRV.") &&
            file->last_write_time(gone) + longest < std::filesystem::file_time_type::clock::now() && !gone)
            std::filesystem::remove(file->path(), gone);
    }
}

bool endKilledRestores(Console& console) {
    const std::vector<std::string> places = endKilledRestores();
    for (const std::string& place : places)
        console.say("A restore to " + place + " was killed. It has left nothing half done there now.");
    endQuietTimes([&](const std::string& command, int status) {
        const std::string what = "A backup was killed before its POSTSNAPSHOTCMD. That has run now";
        if (status == 0)
            console.say(what + ": " + command);
        else
            console.fail(what + ", and failed: " + command);
    });
    clearSystemStateStaging();
    clearHome();
    return tellOfHalfStates(console) || !places.empty();
}

static Rc openGiven(Console& console, const CommandLine& line, const std::vector<std::u16string>& operands,
                    GivenSnapshot& given) {
    const std::string typed = line.options.value(u"SNAPSHOTROOT");
    if (operands.size() != 1 || line.options.has(u"FILELIST") || !isFolderHere(typedPathOf(operands[0])))
        return console.refuse("-snapshotroot=FOLDER holds one folder as it was; that one is named alone.");
    const DWORD error =
        isFolderHere(typed) ? given.open(operands[0], enginePath(typed)) : ERROR_PATH_NOT_FOUND;
    if (!error) return {};
    console.fail(TransWin32Err(error), enginePath(typed));
    return TransWin32Err(error);
}

namespace {

struct OfOperand {
    std::u16string path;
};

// A version is of a whole folder. A pattern wants that only for files in it: folders that fit are named as
// well.
std::optional<Rc> withoutVersion(const baSpec& request) {
    const auto* const own = request.extras.find<SnapshotRequest>();
    const auto* const named = request.extras.find<OfOperand>();
    if (!own || own->destination != BackupDest::local || !named) return std::nullopt;
    if (fitsAnything(named->path, Subdirectories::no, EntryKinds::files)) return std::nullopt;
    return fitsAnything(named->path, Subdirectories::no) ? Rc() : rc::nothingMatches;
}

// Hears which operands are stored whole, whatever becomes of the others.
class SavedOperands final : public RequestStep {
public:
    explicit SavedOperands(std::vector<std::u16string>* saved) : saved_(saved) {
        if (saved_) current<BackupKinds>()->steps.push_back(this);
    }
    ~SavedOperands() override {
        if (saved_) std::erase(current<BackupKinds>()->steps, this);
    }
    SavedOperands(const SavedOperands&) = delete;
    SavedOperands& operator=(const SavedOperands&) = delete;

    void noted(txnConCtx&, const funcSpecInfo& funcSpec) override {
        const OfOperand* const operand = funcSpec.request.extras.find<OfOperand>();
        if (!operand || funcSpec.failCount != 0) return;
        const std::lock_guard lock(mutex_);
        saved_->push_back(operand->path);
    }

private:
    std::mutex mutex_;
    std::vector<std::u16string>* const saved_;
};

}  // namespace

Rc runBackup(Client& client, Console& console, const CommandLine& line, const BackupCommand& command) {
    const SavedOperands savedOperands(command.saved);
    endKilledRestores(console);
    if (line.operands.empty() && command.requests.empty() && !line.options.has(u"FILELIST"))
        if (const Rc rc = leaveOutOfDomain(); rc.failed()) return rc;
    std::shared_ptr<SessionObject> session;
    const auto asksFirst = [](SessionObject& opened) { (void)cuFSQry(opened, {.fsName = u"*"}); };
    if (Rc rc = client.openSession(session, asksFirst); rc.failed()) return rc;
    expectClusterDisks();
    takeStoredNames(*session);

    std::shared_ptr<FileList> list;
    const bool deletes = line.options.has(u"DELETEFILES");
    if (Rc rc = openFileList(console, line, list, deletes ? ListedFor::changing : ListedFor::reading);
        rc.failed())
        return rc;
    const bool isNamed = !command.requests.empty() || (list && line.operands.empty());
    // What takes files away takes no neighbours of a name that is gone.
    const IsThere isName = [&](const std::u16string& path) {
        return psFileExists(path) || wasMeantAsName(path) || (deletes && wasEverStored(*session, path));
    };
    const std::optional<bool> subfolders = deletes ? subfoldersToDelete() : wantedSubfolders();
    std::set<std::u16string> without;
    std::vector<std::u16string> operands =
        isNamed ? std::vector<std::u16string>()
                : meantBy(console, operandsOf(line), subfolders, isName, without);
    // Of a domain all is wanted, also behind a link that was never a folder in the backups.
    if (line.operands.empty())
        for (std::u16string& operand : operands)
            if (psFileIsLink(operand) && !wasFolder(*session, operand))
                operand = enginePath(typedPathOf(operand) + '/');
    if (deletes)
        for (const std::u16string& operand : operands)
            if (psFileExists(withoutEnd(operand))) noteMeantName(operand);
    if (operands.empty() && !isNamed)
        return console.refuse("Which folder? For example: zarc " + std::string(line.command->words) +
                              " ~/documents");

    const bool seesWhatIsGone = command.type == RequestType::incremental && !isNamed &&
                                !line.operands.empty() && optGetCurrentOptions()->offloadNodeName.empty();
    const std::vector<std::u16string> gone =
        seesWhatIsGone ? takeGoneNames(*session, operandsOf(line), subfolders, operands)
                       : std::vector<std::u16string>();
    warnOfGone(console, gone);
    FolderTurn turn;
    if (command.kind == RunKind::incremental)
        if (const Rc rc = turn.take(console, client.store(), operands); rc.failed()) return rc;
    // Another machine makes no archives and images of ours, whatever OFFLOADNODENAME in the options says.
    const bool isOurs =
        optGetCurrentOptions()->offloadNodeName.empty() || list ||
        (command.requests.empty() && isOneOf(command.type, RequestType::archive, RequestType::image));
    if (!isOurs) {
        if (const std::string option = line.options.refusedOn(optionBy::offload); !option.empty())
            return console.refuse("-" + option +
                                  " can't be used with -offloadnodename: another machine reads the files.");
        if (const std::string idle = idleForReaderText(line); !idle.empty()) console.say(idle);
        AgentSession agent;
        if (const Rc rc = meetOffloadAgent(console, line, *session, agent); rc.failed()) return rc;
    }
    AwaitedObjects awaited(placesOfBegunRestores());
    if (wantedDetail() != Detail::quiet) {
        tellOfHalfRestores(console);
        tellOfHalfImages(console);
    }
    if (command.prepare)
        if (const Rc rc = command.prepare(session, operands); rc.failed()) return rc;
    if (const Rc rc = useEarlierKey(client, session, console); rc.failed()) return rc;
    const bool isImage = command.type == RequestType::image;  // enciphered whatever the lines have
    const std::string newLines = tellOfReadableBackups(console, *session);
    LeftOut leftOut(operands, client.store());
    FollowedLinks followed;
    std::ranges::copy_if(operands, std::back_inserter(followed.paths), [&](const std::u16string& operand) {
        return isFolderStill(console, *session, leftOut, operand, command.kind);
    });
    if (isOurs) warnOfOtherStore(console, operands);
    const bool isSent = command.statistics;  // else it stays on its disk as a version
    if (isSent && !line.operands.empty() && wantedDetail() != Detail::quiet)
        tellOfPlace(console, *session, operands);
    RunOutput output(console, client.store());
    for (const std::u16string& operand : operands) output.expect(operand);
    if (list) output.expectAll();
    if (command.kind == RunKind::incremental && isOurs) chooseFirstKey(*session, console, output);
    const StopAtInterrupt interrupt([&] { output.stop(); });
    GlobalRC* const told = command.status ? globalRC() : nullptr;
    if (told) told->clearRC();
    QzcBackupController controller;
    if (const Rc rc = beginBackup(controller, session, command.kind, output); rc.failed()) return rc;

    GivenSnapshot given;
    if (line.options.has(u"SNAPSHOTROOT"))
        if (const Rc rc = openGiven(console, line, operands, given); rc.failed()) return rc;

    const bool isOne = operands.size() + command.requests.size() + (list != nullptr) == 1;
    const bool areApart = !list && command.requests.empty() && !haveInCommon(operands);
    const NamedTwice twice{isOne ? nullptr : std::make_shared<SentNames>(), areApart};
    FirstFailure failure;
    const auto hand = [&](baSpec& request) {
        if (twice.sent) request.extras.get<NamedTwice>() = twice;
        if (!given.device().empty()) {
            request.extras.get<SnapshotRequest>().given = given.device();
            (void)request.extras.get<EarlierState>();
        }
        request.noFiles = line.options.kinds() == ObjType::directory;
        request.noDirs = line.options.kinds() == ObjType::file;
        if (!followed.paths.empty()) request.extras.get<FollowedLinks>() = followed;
        if (command.choose) command.choose(request);
        if (const std::optional<Rc> rc = withoutVersion(request)) return *rc;
        if (request.noBaseDir) {  // behind a link: what changes there is told of another folder
            request.journaled = false;
            if (request.opType == RequestType::snapDiff) request.opType = RequestType::incremental;
        }
        return controller.bacRequestHandler(request);
    };
    const bool isPlain = command.statistics && isOurs && !line.options.has(u"SNAPDIFF");
    const bool stays = line.options.has(u"BACKUPDESTINATION");  // with the folders of what is named
    const std::shared_ptr<FileList> single = isPlain && !stays ? takeSingleFiles(operands) : nullptr;
    for (const std::shared_ptr<FileList>& files : {list, single}) {
        if (!files) continue;
        const std::u16string name = toUtf16(line.options.value(u"FILELIST"));
        baSpec request = baInitSpec(fmNewFileSpec(u"", u"", name), command.type);
        request.extras.get<FileListRequest>().list = files;
        failure.note(hand(request));
    }
    for (baSpec request : command.requests) failure.note(hand(request));
    for (const std::u16string& path : gone) {
        baSpec request;
        const Rc rc = requestForGone(path, request);
        failure.note(rc.ok() ? hand(request) : rc);
    }
    for (const std::u16string& operand : operands) {
        baSpec request;
        const bool isLink = std::ranges::find(followed.paths, operand) != followed.paths.end();
        // Of a domain everything is wanted.
        Rc rc = requestFor(isLink ? operand + u'\\' : operand,
                           line.operands.empty() ? std::nullopt : subfolders, command.type, request);
        request.noBaseDir |= isLink;
        request.mayBeMissing = without.contains(operand);
        request.extras.get<OfOperand>().path = operand;
        std::vector<baSpec> all = rc.ok() ? logsOf(request) : std::vector<baSpec>();
        all.insert(all.begin(), std::move(request));
        for (baSpec& one : all)
            if (rc.ok()) rc = hand(one);
        if (rc.failed()) console.fail(rc, operand);
        if (const std::string near = rc == rc::notFound ? nearNameHere(typedPathOf(operand)) : "";
            !near.empty())
            console.complain("There is " + near + ".");
        failure.note(rc);
    }
    controller.bacSetAllRequestsIn();
    // Another machine that does the work tells how much it was.
    failure.note(controller.bacWaitTillComplete(command.statistics && isOurs));
    if (list && failure.result().failed()) (void)list->next();  // nobody may have read it, which is not empty
    failure.note(checkListed(console, list));
    if (awaited.count() != 0)
        console.warn(formatNarrow(
            "%s files and folders are missing that a restore has yet to bring. They don't count as deleted "
            "before its end: 'zarc restart restore' goes on with one that was interrupted, 'zarc cancel "
            "restore' gives up.",
            utFormatUInt32(awaited.count())));
    if (isOurs && failure.result() != rc::abortedByUser) leftOut.tell(console, line);
    if (told) *command.status = told->get();
    if (isPlain && isOneOf(command.kind, RunKind::incremental, RunKind::selective))
        warnOfCostlyLines(console, *session, line, operands);
    if (isOurs && !line.operands.empty()) tellOfSubfolders(console, operands);
    tellOfReadableFiles(console, *session, isImage ? std::vector<std::u16string>() : operands, newLines);
    if (command.archived) *command.archived = output.restored();
    if (failure.result() != rc::abortedByUser) addRecoveryClient(client, console);
    return failure.result();
}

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
