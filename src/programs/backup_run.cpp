#include "programs/backup_run.h"

#include <algorithm>
#include <filesystem>
#include <iterator>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <system_error>
#include <utility>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "backup/transactions/named_twice.h"
#include "backup/walk/awaited_objects.h"
#include "backup/walk/backup_walks.h"
#include "backup/walk/earlier_backups.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/messages/global_rc.h"
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "base/threads/shutdown.h"
#include "base/win32_rc.h"
#include "filedata/object_access.h"
#include "object/file_names.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/home.h"
#include "platform/files/links.h"
#include "platform/files/names_in.h"
#include "platform/machine.h"
#include "platform/names/meant_names.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/lent_snapshot.h"
#include "platform/text/text.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/mounts.h"
#include "programs/backup_operands.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/commands/half_restores.h"
#include "programs/costly_lines.h"
#include "programs/earlier_key.h"
#include "programs/file_lists.h"
#include "programs/folder_turn.h"
#include "programs/killed_commands.h"
#include "programs/left_out.h"
#include "programs/option_uses.h"
#include "programs/readable_backups.h"
#include "programs/remote_agent.h"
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
#include "snapshot/request_snapshot.h"
#include "sysstate/recovery_client.h"
#include "system/machine/cluster.h"
#include "system/paths/directory_listing.h"
#include "verbs/file_space_verbs.h"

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

Rc openGiven(Console& console, const CommandLine& line, const std::vector<std::u16string>& operands,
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

// One run, step by step: what is meant, what people hear before it, its requests, and what they hear in the
// end.
class BackupRun {
public:
    BackupRun(Client& client, Console& console, const CommandLine& line, const BackupCommand& command)
        : client_(client), console_(console), line_(line), command_(command), savedOperands_(command.saved) {}

    Rc run() {
        if (const Rc rc = open(); rc.failed()) return rc;
        if (const Rc rc = findOperands(); rc.failed()) return rc;
        FolderTurn turn;
        if (command_.kind == RunKind::incremental)
            if (const Rc rc = turn.take(console_, client_.store(), operands_); rc.failed()) return rc;
        if (!isOurs_)
            if (const Rc rc = meetReader(); rc.failed()) return rc;
        AwaitedObjects awaited(placesOfBegunRestores());
        if (wantedDetail() != Detail::quiet) {
            tellOfHalfRestores(console_);
            tellOfHalfImages(console_);
        }
        if (command_.prepare)
            if (const Rc rc = command_.prepare(session_, operands_); rc.failed()) return rc;
        if (const Rc rc = useEarlierKey(client_, session_, console_); rc.failed()) return rc;
        const std::string newLines = tellOfReadableBackups(console_, *session_);
        LeftOut leftOut(operands_, client_.store());
        findMovedFolders(leftOut);
        if (isOurs_) warnOfOtherStore(console_, operands_);
        const bool isSent = command_.statistics;  // else it stays on its disk as a version
        if (isSent && !line_.operands.empty() && wantedDetail() != Detail::quiet)
            tellOfPlace(console_, *session_, operands_);

        RunOutput output(console_, client_.store());
        for (const std::u16string& operand : operands_) output.expect(operand);
        if (list_) output.expectAll();
        if (command_.kind == RunKind::incremental && isOurs_) chooseFirstKey(*session_, console_, output);
        const StopAtInterrupt interrupt([&] { output.stop(); });
        GlobalRC* const told = command_.status ? globalRC() : nullptr;
        if (told) told->clearRC();
        QzcBackupController controller;
        if (const Rc rc = beginBackup(controller, session_, command_.kind, output); rc.failed()) return rc;
        if (line_.options.has(u"SNAPSHOTROOT"))
            if (const Rc rc = openGiven(console_, line_, operands_, given_); rc.failed()) return rc;
        FirstFailure failure;
        handAll(controller, failure);
        controller.bacSetAllRequestsIn();
        // Another machine that does the work tells how much it was.
        failure.note(controller.bacWaitTillComplete(command_.statistics && isOurs_));

        if (list_ && failure.result().failed())
            (void)list_->next();  // nobody may have read it, which is not empty
        failure.note(checkListed(console_, list_));
        tellOfAwaited(awaited.count());
        if (isOurs_ && failure.result() != rc::abortedByUser) leftOut.tell(console_, line_);
        if (told) *command_.status = told->get();
        if (isPlain() && isOneOf(command_.kind, RunKind::incremental, RunKind::selective))
            warnOfCostlyLines(console_, *session_, line_, operands_);
        if (isOurs_ && !line_.operands.empty()) tellOfSubfolders(console_, operands_);
        const bool isImage = command_.type == RequestType::image;  // enciphered whatever the lines have
        tellOfReadableFiles(console_, *session_, isImage ? std::vector<std::u16string>() : operands_,
                            newLines);
        if (command_.archived) *command_.archived = output.restored();
        if (failure.result() != rc::abortedByUser) addRecoveryClient(client_, console_);
        return failure.result();
    }

private:
    Rc open() {
        clearUpAfterKilled(console_);
        if (line_.operands.empty() && command_.requests.empty() && !line_.options.has(u"FILELIST"))
            if (const Rc rc = leaveOutOfDomain(); rc.failed()) return rc;
        const auto asksFirst = [](SessionObject& opened) { (void)cuFSQry(opened, {.fsName = u"*"}); };
        if (const Rc rc = client_.openSession(session_, asksFirst); rc.failed()) return rc;
        expectClusterDisks();
        takeStoredNames(*session_);
        if (const Rc rc =
                openFileList(console_, line_, list_, deletes_ ? ListedFor::changing : ListedFor::reading);
            rc.failed())
            return rc;
        subfolders_ = deletes_ ? subfoldersToDelete() : wantedSubfolders();
        // Another machine makes no archives and images of ours, whatever OFFLOADNODENAME in the options says.
        isOurs_ =
            optGetCurrentOptions()->offloadNodeName.empty() || list_ ||
            (command_.requests.empty() && isOneOf(command_.type, RequestType::archive, RequestType::image));
        return {};
    }

    Rc findOperands() {
        if (!command_.requests.empty() || (list_ && line_.operands.empty())) return {};
        // What takes files away takes no neighbours of a name that is gone.
        const IsThere isName = [&](const std::u16string& path) {
            return psFileExists(path) || wasMeantAsName(path) || (deletes_ && wasEverStored(*session_, path));
        };
        operands_ = meantBy(console_, operandsOf(line_), subfolders_, isName, without_);
        // Of a domain all is wanted, also behind a link that was never a folder in the backups.
        if (line_.operands.empty())
            for (std::u16string& operand : operands_)
                if (psFileIsLink(operand) && !wasFolder(*session_, operand))
                    operand = enginePath(typedPathOf(operand) + '/');
        if (deletes_)
            for (const std::u16string& operand : operands_)
                if (psFileExists(withoutEnd(operand))) noteMeantName(operand);
        if (operands_.empty())
            return console_.refuse("Which folder? For example: zarc " + std::string(line_.command->words) +
                                   " ~/documents");
        if (command_.type == RequestType::incremental && !line_.operands.empty() &&
            optGetCurrentOptions()->offloadNodeName.empty())
            gone_ = takeGoneNames(*session_, operandsOf(line_), subfolders_, operands_);
        warnOfGone(console_, gone_);
        return {};
    }

    // Another machine reads the files.
    Rc meetReader() {
        if (const std::string option = line_.options.refusedOn(optionBy::offload); !option.empty())
            return console_.refuse("-" + option +
                                   " can't be used with -offloadnodename: another machine reads the files.");
        if (const std::string idle = idleForReaderText(line_); !idle.empty()) console_.say(idle);
        AgentSession agent;
        return meetOffloadAgent(console_, line_, *session_, agent);
    }

    void findMovedFolders(const LeftOut& leftOut) {
        std::ranges::copy_if(operands_, std::back_inserter(followed_.paths),
                             [&](const std::u16string& operand) {
                                 return isFolderStill(console_, *session_, leftOut, operand, command_.kind);
                             });
    }

    // Its files go to the server from here, and nothing else becomes of them.
    bool isPlain() const { return command_.statistics && isOurs_ && !line_.options.has(u"SNAPDIFF"); }

    void handAll(QzcBackupController& controller, FirstFailure& failure) {
        const bool stays = line_.options.has(u"BACKUPDESTINATION");  // with the folders of what is named
        const bool isOne = operands_.size() + command_.requests.size() + (list_ != nullptr) == 1;
        const bool areApart = !list_ && command_.requests.empty() && !haveInCommon(operands_);
        twice_ = {isOne ? nullptr : std::make_shared<SentNames>(), areApart};
        const std::shared_ptr<FileList> single = isPlain() && !stays ? takeSingleFiles(operands_) : nullptr;
        for (const std::shared_ptr<FileList>& files : {list_, single}) {
            if (!files) continue;
            const std::u16string name = toUtf16(line_.options.value(u"FILELIST"));
            baSpec request = baInitSpec(fmNewFileSpec(u"", u"", name), command_.type);
            request.extras.get<FileListRequest>().list = files;
            failure.note(hand(controller, request));
        }
        for (baSpec request : command_.requests) failure.note(hand(controller, request));
        for (const std::u16string& path : gone_) {
            baSpec request;
            const Rc rc = requestForGone(path, request);
            failure.note(rc.ok() ? hand(controller, request) : rc);
        }
        for (const std::u16string& operand : operands_) failure.note(handOperand(controller, operand));
    }

    Rc handOperand(QzcBackupController& controller, const std::u16string& operand) {
        baSpec request;
        const bool isLink = std::ranges::find(followed_.paths, operand) != followed_.paths.end();
        // Of a domain everything is wanted.
        Rc rc = requestFor(isLink ? operand + u'\\' : operand,
                           line_.operands.empty() ? std::nullopt : subfolders_, command_.type, request);
        request.noBaseDir |= isLink;
        request.mayBeMissing = without_.contains(operand);
        request.extras.get<OfOperand>().path = operand;
        std::vector<baSpec> all = rc.ok() ? logsOf(request) : std::vector<baSpec>();
        all.insert(all.begin(), std::move(request));
        for (baSpec& one : all)
            if (rc.ok()) rc = hand(controller, one);
        if (rc.failed()) console_.fail(rc, operand);
        if (const std::string near = rc == rc::notFound ? nearNameHere(typedPathOf(operand)) : "";
            !near.empty())
            console_.complain("There is " + near + ".");
        return rc;
    }

    Rc hand(QzcBackupController& controller, baSpec& request) {
        if (twice_.sent) request.extras.get<NamedTwice>() = twice_;
        if (!given_.device().empty()) {
            request.extras.get<SnapshotRequest>().given = given_.device();
            (void)request.extras.get<EarlierState>();
        }
        request.noFiles = line_.options.kinds() == ObjType::directory;
        request.noDirs = line_.options.kinds() == ObjType::file;
        if (!followed_.paths.empty()) request.extras.get<FollowedLinks>() = followed_;
        if (command_.choose) command_.choose(request);
        if (const std::optional<Rc> rc = withoutVersion(request)) return *rc;
        if (request.noBaseDir) {  // behind a link: what changes there is told of another folder
            request.journaled = false;
            if (request.opType == RequestType::snapDiff) request.opType = RequestType::incremental;
        }
        return controller.bacRequestHandler(request);
    }

    void tellOfAwaited(std::uint32_t count) {
        if (count != 0)
            console_.warn(formatNarrow(
                "%s files and folders are missing that a restore has yet to bring. They don't count as "
                "deleted "
                "before its end: 'zarc restart restore' goes on with one that was interrupted, 'zarc cancel "
                "restore' gives up.",
                utFormatUInt32(count)));
    }

    Client& client_;
    Console& console_;
    const CommandLine& line_;
    const BackupCommand& command_;
    const SavedOperands savedOperands_;
    const bool deletes_ = line_.options.has(u"DELETEFILES");

    std::shared_ptr<SessionObject> session_;
    std::shared_ptr<FileList> list_;
    bool isOurs_ = true;              // this machine reads the files
    std::optional<bool> subfolders_;  // are meant
    std::vector<std::u16string> operands_, gone_;
    std::set<std::u16string> without_;  // see meantBy()
    FollowedLinks followed_;
    NamedTwice twice_;
    GivenSnapshot given_;
};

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

Rc runBackup(Client& client, Console& console, const CommandLine& line, const BackupCommand& command) {
    return BackupRun(client, console, line, command).run();
}

}  // namespace zar
