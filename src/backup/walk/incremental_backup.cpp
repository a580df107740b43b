#include <algorithm>
#include <functional>
#include <iterator>
#include <map>
#include <memory>
#include <optional>
#include <ranges>
#include <set>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "backup/backup_controller.h"
#include "backup/codes.h"
#include "backup/groups/group_request.h"
#include "backup/object_news.h"
#include "backup/sending/send_decisions.h"
#include "backup/sending/sent_attributes.h"
#include "backup/transactions/moved_files.h"
#include "backup/transactions/named_twice.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/backup_walks.h"
#include "backup/walk/changed_objects.h"
#include "backup/walk/compared_files.h"
#include "backup/walk/folders_read.h"
#include "backup/walk/known_objects.h"
#include "backup/walk/names_of_files.h"
#include "backup/walk/operand_walk.h"
#include "backup/walk/server_inventory.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/display_numbers.h"
#include "base/text/name_tests.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/attributes/attribute_setting.h"
#include "filedata/codes.h"
#include "filedata/directory_scan.h"
#include "filedata/open_names.h"
#include "filespace/server_corr_table.h"
#include "filespace/stored_contents.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "options/files/option_lines.h"
#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/names/path_map.h"
#include "platform/names/volume_names.h"
#include "platform/time.h"
#include "session/conversation/server_clock.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/paths/operands.h"
#include "system/paths/path_parsing.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/codes.h"
#include "verbs/high_level_queries.h"
#include "wire/codes.h"

namespace zar {
namespace {

std::pair<std::uint64_t, std::uint64_t> lookOf(const attrib_t& attrib) {
    return {attrib.fileSize, attrib.dep.ftLastWriteTime};
}

// Of a directory that is only known from the paths of others the server has nothing itself.
ServerObject objectOf(const DirNode& directory) {
    return {directory.name(), directory.attrib(), directory.record() ? directory.record()->insDate : dsDate(),
            directory.value()};
}

// Both lists of a directory, an object at a time: that of a file is unpacked for it.
struct AtHand {
    DirEntry entry;
    attrib_t stored;

    DirEntry& take(const std::unique_ptr<DirEntry>& directory) { return *directory; }
    DirEntry& take(const FileEntry::Ptr& file) { return entry = entryOf(*file); }

    ServerObject known(const DirNode& directory) { return objectOf(directory); }
    ServerObject known(const DirFile& file) {
        stored = file.attrib();
        return {file.name(), &stored, file.insDate, file.value};
    }
};

constexpr std::uint32_t mostLooks = 8;  // a busy mailbox never rests

// Names came or went in it just before.
bool isBusy(const Folder& folder) {
    constexpr std::int64_t recently = 600;  // seconds
    return folder.facts().stx_ctime.tv_sec + recently > unixSeconds(theClock().wall());
}

// As a scan that meets it, or a folder above, leaves it out.
bool isSavedAsWhole(const fileSpec_t& object) {
    ExcludeCache* const saved = current<ExcludeCache>();
    if (!saved) return false;
    const std::u16string path = fmGetRealFullName(object);
    for (std::size_t end = path.size(); end != 0 && end != path.npos; end = path.rfind(u'\\', end - 1))
        if (saved->contains(std::u16string_view(path).substr(0, end))) return true;
    return false;
}

class IncrementalWalk final : public OperandWalk {
public:
    // With `changes` only over these.
    IncrementalWalk(baProducerCtx& ctx, baSpec& spec, std::span<const ChangedObject> changes = {},
                    LaterChanges later = {})
        : OperandWalk(ctx, spec, groupToJoin(spec) ? OperationKind::groupOther : OperationKind::incremental),
          group_(groupToJoin(spec)),
          image_(spec.extras.find<KnownObjects>()),
          changes_(changes),
          later_(std::move(later)),
          inventory_(ctx, spec),
          order_(spec.fileSpec) {
        if (later_.ask) read_.beginAt(later_.asked);
        if (const auto* const twice = spec.extras.find<NamedTwice>()) {
            together_ = twice->read;
            isApart_ = twice->onlyFolders;
        }
    }
    Rc baIncremental() { return run(ListKind::backup); }

private:
    Rc prepare() override;
    void askFirst();
    Rc walkObjects() override;
    Rc finish() override;
    Rc compare(const fileSpec_t& directory, Listing& listing) override;
    Rc compareWithServer(const fileSpec_t& directory, Listing& listing);
    Rc compareAlone(const fileSpec_t& object, DirEntry& entry) override;
    Rc queueMigrated(const fileSpec_t& stub, DirEntry& entry) override { return baQueueObject(stub, entry); }
    void notRead(const fileSpec_t& directory) override;

    template <class Server>
    Rc ProcList(const fileSpec_t& directory, const auto& local, std::span<const Server> server);
    Rc lookUp(const fileSpec_t& object, DirEntry& entry);

    // --- One object ---
    Rc CompareIncr(const fileSpec_t& object, DirEntry& entry, const ServerObject& server);
    bool isInImage(const fileSpec_t& object, DirEntry& entry) const;
    Rc queueNew(const fileSpec_t& object, DirEntry& entry);
    Rc compareBoth(const fileSpec_t& object, DirEntry& entry, const CopyGroup& group,
                   const ServerObject& server);
    void keepMarkOfNames(const fileSpec_t& object, DirEntry& entry, const attrib_t& stored) const;
    enum class Updates : bool { no, yes };  // of its attributes
    Rc keepVersion(const fileSpec_t& object, attrib_t& attrib, const ServerObject& server, Updates updates);
    void noteOtherClass(const attrib_t& stored, const attrib_t& now);
    void noteSentWhole(const fileSpec_t& object, const attrib_t& attrib);
    Rc rebindFromLostGroup(const fileSpec_t& object, const attrib_t& attrib, const ServerObject& server);
    Rc unchanged(const fileSpec_t& object, const attrib_t& attrib, const ServerObject& server);
    Rc ReportUnchangedIncrFile(const fileSpec_t& object, const attrib_t& attrib);
    static void tellDamaged(const fileSpec_t& object, const attrib_t& stored);

    // --- Files that may hold something else than their equal dates tell ---
    struct Doubt {
        fileSpec_t spec;
        attrib_t attrib, stored;
        dsDate insDate;
        std::uint64_t objId = 0, state = 0;
        Updates updates = Updates::no;
    };
    static void readWhenAlone(const fileSpec_t& object, DirEntry& entry);
    std::optional<std::uint64_t> stateInDoubt(const fileSpec_t& object, DirEntry& entry,
                                              const ServerObject& server);
    bool changedBefore(const fileSpec_t& object, DirEntry& entry, const dsDate& backedUp);
    using Look = std::pair<std::uint64_t, std::uint64_t>;  // size and date
    using Looks = std::map<std::u16string, Look>;          // by names
    bool forgetsChanges(const fileSpec_t& directory) const;
    void noteLooks(const FileEntryList& local, Looks known);
    void lookAround(const fileSpec_t& directory);
    bool mayBeAnother(const fileSpec_t& object, DirEntry& entry);
    Rc settleDoubts();
    bool wasApart(const Doubt& doubt);

    // --- What is known to have changed ---
    Rc visitChanged(fileSpec_t object, bool withAllBelow, std::uint64_t number = 0);
    Rc expireDirectory(const fileSpec_t& directory);

    // --- What moves while the backup runs ---
    bool mayLookAgain() const;
    void noteFolder(std::u16string_view path, const FolderPtr& folder);
    Rc lookAgain();
    Rc lookAtChanged(FoldersRead::Which least);
    FolderPtr openAgain(const std::u16string& path);
    FolderPtr openFolder(const std::u16string& path) const;
    Rc readAgain(const std::u16string& path);
    void takeMissed();
    bool wasSeenBefore(const fileSpec_t& file, std::uint64_t number) const;
    Rc giveUpOldNames();
    Rc giveUpMovedFolders();
    Rc tellExchanged();

    // --- What is gone from the client ---
    Rc gone(const fileSpec_t& object, const DirFile& file);
    Rc gone(const fileSpec_t& object, const DirNode& directory);
    Rc baExpireServerDir(const fileSpec_t& directory);

    const GroupRequest* const group_;
    const KnownObjects* const image_;
    const std::span<const ChangedObject> changes_;
    const LaterChanges later_;
    ServerInventory inventory_;
    const NameOrder order_;
    std::optional<ComparedFiles> compared_;
    std::optional<ServerClock> clock_;
    std::vector<Doubt> doubts_;
    std::set<Look> looksOfOthers_;        // in the folder that is compared
    std::u16string lookedAround_;         // that folder, when single files are
    std::set<std::uint64_t> namesKnown_;  // by their mark: files that an earlier day has under one of them
    std::uint32_t keptShorter_ = 0;       // objects with another class, which keeps less
    std::uint32_t waiting_ = 0;           // changed ones, until their class lets them go
    std::uint64_t sentWhole_ = 0;         // bytes of files that have changed, perhaps hardly
    FoldersRead read_;
    std::uint32_t looks_ = 0;     // so many times they were read again
    std::uint64_t lastLook_ = 0;  // what has changed before, it has seen
    std::set<std::u16string> exchanged_, readAgain_;
    NamesOfFiles names_;                         // in folders whose names were changing
    std::unordered_set<std::uint64_t> arrived_;  // numbers of files that a later look has found by a new name
    std::vector<MissedFiles::File> missed_;      // since the last look, and stored by no other name
    std::shared_ptr<ReadTogether> together_;     // with the other requests of the run
    bool isApart_ = true;                        // no other request sends the same
    const std::uint64_t lastImage_ = image_ ? image_->firstLater : numberOfLastImage();
};

// All that is asked before the first folder is read.
void IncrementalWalk::askFirst() {
    if (spec_.fullFs) return;
    const auto lock = ctx_.list.tlLockSessionTimed();
    ctx_.session->askAhead([this] {
        inventory_.askDirectories(spec_.fileSpec);
        ctx_.list.askAbove(spec_, spec_.fileSpec);
    });
}

Rc IncrementalWalk::prepare() {
    const bool asksForEach = isListed() || !changes_.empty();
    if (!asksForEach) askFirst();
    // The repository inside the process keeps no data to compare with.
    if (current<StoredContents>() && !optIsMirrixCopyManagerMode(*ctx_.session->options()))
        compared_.emplace(*ctx_.session);
    if (asksForEach) {
        sendMissingParents(true);
        return {};
    }
    if (const Rc rc = inventory_.load(); rc.failed()) return rc;
    // Else every directory on the way is compared by itself.
    sendMissingParents(spec_.solveSparse && (!takesAllNames() || spec_.noDirs || image_));
    return {};
}

Rc IncrementalWalk::finish() {
    if (const Rc rc = mayLookAgain() ? lookAgain() : settleDoubts(); rc.failed()) return rc;
    if (keptShorter_ != 0) nlPrintf(24501, keptShorter_);
    if (waiting_ != 0) nlPrintf(27920, waiting_);
    constexpr std::uint64_t much = 100 << 20;
    if (sentWhole_ >= much) nlPrintf(24642, sentWhole_ >> 20);
    if (!inventory_.isOnDisk()) return {};
    return inventory_.forEachGone(
        [this](std::u16string_view hl, std::u16string_view ll, const attrib_t& attrib) {
            const bool isDirectory = objectType::isDirectory(attrib.type);
            if (isDirectory ? spec_.noDirs : spec_.noFiles) return Rc();
            return expire(objectAt(hl, ll), attrib);
        });
}

void IncrementalWalk::notRead(const fileSpec_t& directory) {
    read_.addUnread(directory.hl);
    if (inventory_.isOnDisk()) inventory_.keep(directory.hl);
}

Rc IncrementalWalk::walkObjects() {
    const InstrInterval timed(InstrCategory::processDirs);
    ctx_.list.tlGetFuncSpecInfo()->looksAgain = mayLookAgain();
    // Nothing moves in a snapshot, and none of its folders is the one that lies there by now.
    if (together_ && (!mayLookAgain() || spec_.fileSpec.volAliasInUse))
        std::exchange(together_, nullptr)->leave(spec_.specId);
    if (changes_.empty()) return OperandWalk::walkObjects();
    isAlone_ = true;
    if (mayLookAgain())
        for (const ChangedObject& change : changes_)
            if (!read_.has(change.hl)) noteFolder(change.hl, openFolder(change.hl));
    std::u16string walked;  // all below it was compared
    for (const ChangedObject& change : changes_) {
        const std::u16string path = change.hl + change.ll;
        if (!walked.empty() && path.starts_with(walked) && path[walked.size()] == u'\\') continue;
        const Rc rc = visitChanged(objectAt(change.hl, change.ll), change.withAllBelow);
        if (rc.failed()) return rc;
        if (change.withAllBelow) walked = path;
    }
    return {};
}

// --- What is known to have changed ---

Rc IncrementalWalk::visitChanged(fileSpec_t object, bool withAllBelow, std::uint64_t number) {
    DirEntry entry;
    Rc rc = readAlone(object, entry);
    if (mayLookAgain() && !read_.has(object.hl)) noteFolder(object.hl, object.folder);
    traceMsg(TR_INCR, 21808, rc, object.hl, object.ll);
    if (liesInExcluded() || isSavedAsWhole(object)) return {};  // the server never had it
    if (rc.ok() && isExcluded(pbDecision(entry.attrib))) {
        rc = rc::excludedFromBackup;
        if (testFlag(TEST_JNLREPORTEXCLUDEDOBJS)) (void)fail(object, rc, &entry.attrib);
    }
    const bool isAbsent =
        rc == rc::notFound || rc == rc::pathNotFound || rc == rc::excludedFromBackup || rc == rc::notDiskFile;
    if (rc == rc::accessDenied && testFlag(TEST_SNAPDIFFDONTFAILNFADRCS)) {  // for the next backup
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), object);
        return {};
    }
    if (rc == rc::notMounted) return passMissingDisk(object);
    if (rc.failed() && !isAbsent) return fail(object, rc);
    // It is held till all in it is compared: else its record could go alone, above what another has left.
    FolderPtr held;
    if (rc.ok() && withAllBelow && entry.isDirectory() && object.folder && !entry.attrib.isLink()) {
        DWORD error = 0;
        held = fioOpenFolder(directoryIn(object, entry.name), entry.seen, error);
        if (error == ERROR_FILE_INVALID) {  // another one lies there by now
            noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), object);
            return {};
        }
        entry.folder = held;
    }
    if (looks_ > 0 && (rc == rc::notFound || rc == rc::pathNotFound)) {  // it has moved on just now
        ctx_.list.tlGetFuncSpecInfo()->missed.add(object, entry.attrib, number);
        return {};
    }
    // Objects of the other sort are for the next backup.
    if (spec_.noFiles || spec_.noDirs) noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), object);
    // The server may know something else by this name.
    if (!spec_.noFiles && (isAbsent || (withAllBelow && entry.isDirectory())))
        if (rc = expireFile(object); rc.failed()) return rc;
    if (!spec_.noDirs && withAllBelow && (isAbsent || !entry.isDirectory()))
        if (rc = expireDirectory(object); rc.failed()) return rc;
    if (isAbsent) return {};
    if (entry.isDirectory() ? !spec_.noDirs : !spec_.noFiles)
        if (rc = compareAlone(object, entry); rc.failed()) return rc;
    if (!withAllBelow || !entry.isDirectory()) return {};
    DirNode* known = nullptr;
    if (rc = inventory_.loadTree(object, known); rc.failed()) return rc;
    return walkInto(object, entry);
}

Rc IncrementalWalk::expireDirectory(const fileSpec_t& directory) {
    FoundVersion version;
    if (const Rc rc = find(directory, ObjType::directory, version); rc.failed() || !version.found())
        return rc;
    DirNode* known = nullptr;
    if (const Rc rc = inventory_.loadTree(directory, known); rc.failed() || !known) return rc;
    return gone(objectIn(directory, known->name()), *known);
}

// --- What moves while the backup runs ---

// Groups are as they were found, and the inventory on disk has an order.
bool IncrementalWalk::mayLookAgain() const {
    return spec_.subdirs && takesAllNames() && !isListed() &&
           (changes_.empty() || spec_.opType == RequestType::incremental) && !group_ &&
           !inventory_.isOnDisk();
}

// Where the journal has named single objects. Others in there may move from now on, and are known again by
// their numbers. What lies beside the folder that people have named is nobody's business.
void IncrementalWalk::noteFolder(std::u16string_view path, const FolderPtr& folder) {
    const std::u16string_view top = spec_.fileSpec.hl;
    if (!folder || (top.size() > 1 && !isWithin(path, top))) return;
    read_.add(path, *folder, true);
    if (!isBusy(*folder)) return;
    const std::uint64_t volume = folder->identity().volume;
    forEachNumber(*folder, [&](std::u16string_view name, std::uint64_t fileIndex) {
        names_.noteOther(path, std::u16string(1, u'\\').append(name),
                         MovedFiles::numberOf(volume, fileIndex));
    });
}

// Mail goes from "new" to "cur", a folder into one that was read already, and what a database has written
// anew refers to files that came since. So when all that was found is stored, and before anything counts as
// gone, folders whose names have changed are read again.
Rc IncrementalWalk::lookAgain() {
    funcSpecInfo& request = *ctx_.list.tlGetFuncSpecInfo();
    isAlone_ = true;
    Rc rc = lookAtChanged(FoldersRead::Which::withNews);
    if (rc.failed()) return rc;
    const auto areAllTaken = [this] { return ctx_.controller.allRequestsTaken(); };
    if (together_ && together_->end(spec_.specId, spec_.fileSpec.fsID, read_, areAllTaken))
        if (rc = lookAtChanged(FoldersRead::Which::all); rc.failed()) return rc;
    request.looksAgain = false;
    isAlone_ = false;
    if (rc = tellExchanged(); rc.failed()) return rc;
    for (const MissedFiles::File& file : missed_) {
        ctx_.controller.unread.add(file.attrib);
        const Rc why = looks_ >= mostLooks ? rc::movesOn : rc::notFound;
        if (rc = fail(file.spec, why, &file.attrib); rc.failed()) return rc;
    }
    return {};
}

Rc IncrementalWalk::lookAtChanged(FoldersRead::Which least) {
    funcSpecInfo& request = *ctx_.list.tlGetFuncSpecInfo();
    for (std::uint32_t looks = 0;; ++looks) {
        if (const Rc rc = settleDoubts(); rc.failed()) return rc;
        if (const Rc rc = ctx_.list.tlStoreAll(ctx_.controller); rc.failed()) return rc;
        if (ctx_.controller.bacIsAborted()) return rc::abortedByUser;
        takeMissed();
        const bool misses = !missed_.empty() || names_.missesSome();
        // While names go on changing, what has lost its own may be in no list yet.
        const bool rests = !misses && request.gone.empty();
        if (looks == mostLooks || (looks > 1 && rests)) break;
        lastLook_ = read_.beginLook();
        const bool hasMoved = !rests || names_.haveMoved() || read_.haveMoved();
        const auto which = hasMoved ? FoldersRead::Which::all : least;
        const std::vector<std::u16string> changed =
            read_.takeChanged(which, [this](const std::u16string& path) { return openAgain(path); });
        const std::vector<ChangedObject> later =
            later_.ask && hasMoved ? later_.ask() : std::vector<ChangedObject>();
        if (changed.empty() && later.empty()) break;
        ++looks_;
        missed_.clear();  // they are found now, or were deleted
        for (const std::u16string& path : changed)
            if (const Rc rc = readAgain(path); rc.failed()) return rc;
        for (const ChangedObject& change : later) {
            const fileSpec_t object = objectAt(change.hl, change.ll);
            DirectoryEntry now;
            if (fioReadEntry(object, now) != 0) continue;  // the next backup hears of it, too
            if (const Rc rc = visitChanged(object, change.withAllBelow); rc.failed()) return rc;
        }
    }
    const Rc rc = giveUpOldNames();
    return rc.ok() ? giveUpMovedFolders() : rc;
}

void IncrementalWalk::takeMissed() {
    funcSpecInfo& request = *ctx_.list.tlGetFuncSpecInfo();
    std::vector<MissedFiles::File> missed = request.missed.take();
    if (missed.empty() && looks_ == 0 && request.gone.empty()) return;  // nobody will ask
    names_.settle(missed);
    std::ranges::move(missed, std::back_inserter(missed_));
    std::erase_if(missed_, [this](const auto& file) { return names_.isStored(names_.numberOf(file)); });
}

// Who exchanges folders meanwhile gets nothing of one below the record of the other: by each path this run
// knows one folder, and what has its name by now is for the next backup.
FolderPtr IncrementalWalk::openAgain(const std::u16string& path) {
    FolderPtr folder = openFolder(path);
    if (!folder || read_.isStill(path, *folder)) return folder;
    if (read_.hasTaken(path, *folder)) exchanged_.insert(path);
    return nullptr;
}

// What lies there by now may be in none. Nor does the server keep it where it was: that folder's record may
// be of one that is more open.
Rc IncrementalWalk::tellExchanged() {
    for (const std::u16string& path : exchanged_) {
        ctx_.list.tlGetFuncSpecInfo()->gone.keepAllIn(objectAt(path, {}));
        bool isTold = false;  // with one above it
        for (std::size_t end = path.size();
             !isTold && (end = path.rfind(u'\\', end - 1)) != path.npos && end > 0;)
            isTold = exchanged_.contains(path.substr(0, end));
        if (isTold) continue;
        if (const Rc rc = fail(objectAt(path, {}), rc::movesOn); rc.failed()) return rc;
    }
    return {};
}

FolderPtr IncrementalWalk::openFolder(const std::u16string& path) const {
    DWORD error = 0;
    fileSpec_t directory = objectAt(path, {});
    fmResolveVolume(directory);
    return Folder::open(w32AddLongPathPrefix(fmGetPathName(directory)), Folder::Links::trusted, error);
}

Rc IncrementalWalk::readAgain(const std::u16string& path) {
    DirEntryList directories;
    FileEntryList files;
    fileSpec_t directory = objectAt(path, {});
    directory.folder = openAgain(path);
    if (!directory.folder) return {};
    if (fioGetDirEntries(requestFor(directory, false, {}), &directories, &files).failed()) return {};
    readAgain_.insert(path);
    read_.add(path, *directory.folder, true);
    for (const std::unique_ptr<DirEntry>& entry : directories) {
        const bool isDirectory = entry->isDirectory();
        if (entry->changeTime < lastLook_ || (isDirectory && read_.has(path + entry->name.str()))) continue;
        const fileSpec_t object = objectIn(directory, entry->name);
        if (isDirectory && !changes_.empty()) {  // the journal knows what has changed in those that stay
            FoundVersion version;
            if (const Rc rc = find(object, ObjType::directory, version); rc.failed()) return rc;
            if (version.found()) continue;
        }
        if (const Rc rc = visitChanged(object, isDirectory); rc.failed()) return rc;
    }
    for (const FileEntry::Ptr& file : files.entries) {
        const std::uint64_t number =
            MovedFiles::numberOf(directory.folder->identity().volume, file->fileIndex);
        const bool neverRests = looks_ > 1 && names_.hasMoved(number) && names_.isStored(number);
        if (file->changeTime < lastLook_ || neverRests) continue;
        const Rc rc = visitChanged(objectIn(directory, file->name()), false, number);
        if (rc.failed()) return rc;
    }
    return {};
}

// Later looks are for new names alone, and for folders that none has seen: else a file that always changes
// would get a version by each.
bool IncrementalWalk::wasSeenBefore(const fileSpec_t& file, std::uint64_t number) const {
    return looks_ > 1 && read_.has(file.hl) && names_.hasSeen(file.hl, file.ll) && !names_.isMissing(number);
}

// A letter that was read at its old place and then at its new one is one file, and would come back under both
// names. It keeps the one that it has now; if it moves on just now, any.
Rc IncrementalWalk::giveUpOldNames() {
    std::unordered_set<std::uint64_t>& stored = spec_.extras.get<MovedFiles>().numbers;
    stored = names_.stored();
    if (readAgain_.empty()) return {};
    GoneObjects& gone = ctx_.list.tlGetFuncSpecInfo()->gone;
    struct Name {
        fileSpec_t object;
        attrib_t attrib;
        bool isHere = false, hasOthers = false;
    };
    std::map<std::uint64_t, std::vector<Name>> files;
    // Some moved before anybody has seen their numbers. Where as many have come with their size and date, it
    // is them.
    std::map<Look, std::vector<Name>> lost;
    std::map<Look, std::size_t> others;
    for (const std::u16string& path : readAgain_) {
        const fileSpec_t directory = objectAt(path, {});
        const bool areAll = forEachAtServer(directory, [&](const BackupObject& file) {
            const std::uint64_t known = names_.numberOf(path, file.ll);
            if (known != 0 && !names_.hasMoved(known)) {
                if (arrived_.contains(known)) ++others[lookOf(file.attrib)];
                return;
            }
            Name name{objectIn(directory, file.ll), file.attrib};
            DirectoryEntry now;
            const DWORD error = fioReadEntry(name.object, now);
            name.isHere = !error && now.size == file.attrib.fileSize &&
                          steps(now.lastWriteTime) == file.attrib.dep.ftLastWriteTime;
            name.hasOthers = name.isHere && now.links > 1;
            if (!name.isHere && error != ERROR_FILE_NOT_FOUND) return;
            if (!name.isHere && known == 0) {
                if (!gone.mayHave(name.object)) lost[lookOf(file.attrib)].push_back(std::move(name));
                return;
            }
            const std::uint64_t number =
                name.isHere ? MovedFiles::numberOf(now.volume, now.fileIndex) : known;
            if (names_.hasMoved(number)) files[number].push_back(std::move(name));
        });
        if (!areAll) return {};
    }
    for (const auto& [look, names] : lost)
        if (names.size() <= others[look])
            for (const Name& name : names)
                if (const Rc rc = expire(name.object, name.attrib); rc.failed()) return rc;
    for (const auto& [number, names] : files) {
        const auto here = std::ranges::find(names | std::views::reverse, true, &Name::isHere);
        const Name& kept = here == names.rend() ? names.back() : *here;
        for (const Name& name : names) {
            if (&name == &kept || name.hasOthers || lookOf(name.attrib) != lookOf(kept.attrib)) continue;
            gone.goesOnce(name.object, false);
            if (const Rc rc = expire(name.object, name.attrib, isApart_); rc.failed()) return rc;
        }
        gone.comesBack(kept.object, false);
        stored.insert(number);
    }
    return {};
}

// The same of whole folders. What is not in the new place stays, with the folder.
Rc IncrementalWalk::giveUpMovedFolders() {
    const std::map<std::u16string, std::u16string> moved = read_.takeMoved();
    std::set<std::u16string> given;
    for (const auto& [from, to] : std::views::reverse(moved)) {
        const fileSpec_t before = objectAt(from, {});
        std::map<std::u16string, Look> there;
        std::vector<std::pair<fileSpec_t, attrib_t>> gone;
        bool isWhole = true;
        const bool areAll =
            forEachAtServer(objectAt(to, {}),
                            [&](const BackupObject& file) { there.emplace(file.ll, lookOf(file.attrib)); }) &&
            forEachAtServer(before,
                            [&](const BackupObject& file) {
                                const auto its = there.find(file.ll);
                                const bool isThere = its != there.end() && its->second == lookOf(file.attrib);
                                if (isThere) gone.emplace_back(objectIn(before, file.ll), file.attrib);
                                isWhole = isWhole && isThere;
                            }) &&
            forEachAtServer(
                before,
                [&](const BackupObject& folder) {
                    isWhole = isWhole && given.contains(from + std::u16string(folder.ll));
                },
                ObjType::directory);
        if (!areAll) return {};
        const std::size_t end = from.rfind(u'\\');
        const fileSpec_t folder = objectAt(from.substr(0, end), from.substr(end)),
                         itsNew = objectAt(to.substr(0, to.rfind(u'\\')), to.substr(to.rfind(u'\\')));
        FoundVersion version, newVersion;
        Rc rc = find(folder, ObjType::directory, version);
        if (rc.ok()) rc = find(itsNew, ObjType::directory, newVersion);
        if (rc.failed()) return rc;
        if (!newVersion.found() || places_.look(folder, version.attrib) != PlaceNow::nothing) continue;
        for (const auto& [file, attrib] : gone)
            if (rc = expire(file, attrib); rc.failed()) return rc;
        if (!isWhole || !version.found()) continue;
        if (rc = expire(folder, version.attrib); rc.failed()) return rc;
        given.insert(from);
    }
    return {};
}

// --- The objects of one directory ---

Rc IncrementalWalk::compare(const fileSpec_t& directory, Listing& listing) {
    const std::uint64_t before = queued();
    const Rc rc = compareWithServer(directory, listing);
    if (rc.failed() || !mayLookAgain()) return rc;
    // Of what a snapshot shows none is held open, though much of it may be live.
    const FolderPtr folder = directory.folder ? directory.folder : openFolder(directory.hl.str());
    if (!folder) return rc;
    read_.add(directory.hl, *folder, queued() != before);
    if (isBusy(*folder))
        for (const FileEntry::Ptr& file : listing.files.entries)
            names_.note(directory.hl, file->name(),
                        MovedFiles::numberOf(folder->identity().volume, file->fileIndex));
    return rc;
}

Rc IncrementalWalk::compareWithServer(const fileSpec_t& directory, Listing& listing) {
    if (inventory_.isOnDisk() || !takesAllNames()) lookAround(directory);
    if (inventory_.isOnDisk()) return OperandWalk::compare(directory, listing);
    const std::u16string_view pattern = takesAllNames() ? std::u16string_view() : spec_.fileSpec.ll.view();
    DirNode* node = nullptr;
    const Rc asked = inventory_.findDirectory(
        directory, pattern, node, spec_.noFiles ? ServerInventory::Files::no : ServerInventory::Files::yes);
    if (asked == rc::nameTooLong || asked == rc::invalidParameter)  // its name can't travel
        return fail(directory, asked);
    if (asked.failed()) return asked;
    if (node && node->attrib()) noteKnownDirectory(directory);

    Rc rc;
    if (!spec_.noDirs)
        rc = ProcList(directory, listing.directories,
                      node ? node->directories() : std::span<const DirNodePtr>());
    if (rc.ok() && !spec_.noFiles) {
        const std::span<const DirFilePtr> known = node ? node->files() : std::span<const DirFilePtr>();
        if (takesAllNames()) {
            Looks looks;
            if (forgetsChanges(directory))
                for (const DirFilePtr& file : known) looks.emplace(file->name(), lookOf(file->attrib()));
            noteLooks(listing.files, std::move(looks));
        }
        rc = ProcList(directory, listing.files.entries, known);
    }
    if (node) inventory_.leaveDirectory(*node);
    return rc;
}

// Both lists are in the same order.
template <class Server>
Rc IncrementalWalk::ProcList(const fileSpec_t& directory, const auto& local, std::span<const Server> server) {
    fileSpec_t object = directory;
    AtHand atHand;
    auto entry = local.begin();
    auto known = server.begin();
    while (entry != local.end() || known != server.end()) {
        const int next = entry == local.end()    ? 1
                         : known == server.end() ? -1
                                                 : order_.compare(nameOf(**entry), (*known)->name());
        Rc rc;
        if (next > 0) {
            object.ll = (*known)->name();
            rc = gone(object, **known++);
        } else {
            DirEntry& here = atHand.take(*entry++);
            object.ll = here.name;
            rc = CompareIncr(object, here, next == 0 ? atHand.known(**known++) : ServerObject());
        }
        if (rc.failed()) return rc;
    }
    return {};
}

Rc IncrementalWalk::lookUp(const fileSpec_t& object, DirEntry& entry) {
    if (entry.state != DirEntry::State::good) {
        inventory_.keep(object.hl.str().append(object.ll));
        return CompareIncr(object, entry, {});
    }
    InventoryEntry found;
    bool isThere = false;
    if (const Rc rc = inventory_.lookUp(object, entry.attrib, found, isThere); rc.failed()) return rc;
    Rc told;
    if (isThere && objectType::isDirectory(found.attributes.attrib.type) && keepsFolder(object, told)) {
        inventory_.keep(object.hl.str().append(object.ll));
        return told;
    }
    if (!isThere) return CompareIncr(object, entry, {});
    return CompareIncr(object, entry, {entry.name, &found.attributes.attrib, insDateOf(found), 0});
}

Rc IncrementalWalk::compareAlone(const fileSpec_t& object, DirEntry& entry) {
    if (inventory_.isOnDisk()) return lookUp(object, entry);
    if (!isListed() && changes_.empty() && fmIsRootName(object)) {
        ServerObject root = objectOf(inventory_.root());
        root.name = entry.name;
        return CompareIncr(object, entry, root);
    }
    FoundVersion version;
    const VersionQuery query{.spec = object,
                             .objType = entry.isDirectory() ? ObjType::directory : ObjType::file};
    const Rc rc =
        keeper_.run([&] { return hlQryObjList(*ctx_.session, query, memberCheck(group_), version); });
    if (rc == rc::groupMember)
        return unchanged(object, entry.attrib, {{}, nullptr, {}, version.record.objId});
    if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
    ServerObject known;
    if (rc.ok() && version.found())
        known = {entry.name, &version.attrib, version.record.insDate, version.record.objId};
    if (mayLookAgain() && !entry.isDirectory()) {
        DirectoryEntry now;
        const bool isThere = fioReadEntry(object, now) == 0;
        const std::uint64_t number = isThere ? MovedFiles::numberOf(now.volume, now.fileIndex) : 0;
        if (looks_ > 0 && !isThere) {
            ctx_.list.tlGetFuncSpecInfo()->missed.add(object, entry.attrib);
            return {};
        }
        if (known.attrib && wasSeenBefore(object, number)) {
            if (!names_.isStored(number)) ctx_.list.tlGetFuncSpecInfo()->gone.comesBack(object, false);
            return {};
        }
        names_.note(object.hl, object.ll, number);
        if (looks_ > 0 && !known.attrib) arrived_.insert(number);
    }
    return CompareIncr(object, entry, known);
}

// --- One object ---

Rc IncrementalWalk::CompareIncr(const fileSpec_t& object, DirEntry& entry, const ServerObject& server) {
    Rc rc;
    if (isUnusable(object, entry, rc)) return rc;
    if (staysFolder(object)) return {};
    if (server.attrib) tellDamaged(object, *server.attrib);
    if (rc = inspect(object, entry.attrib); rc.failed()) return rc;
    if (server.attrib && entry.isDirectory()) noteKnownDirectory(object);
    if (!baNameMatchesOperand(entry.name)) {
        traceMsg(TR_INCR, 21812);
        return {};
    }
    if (migrated_.leavesOut(object, entry.attrib)) return {};
    if (looks_ > 0 && server.attrib)
        ctx_.list.tlGetFuncSpecInfo()->gone.comesBack(object, entry.isDirectory());
    if (!server.attrib) {
        const bool comparesOthers = !isAlone_ && !spec_.noDirs && !spec_.noFiles;
        if (!comparesOthers && changes_.empty() && looks_ == 0)
            if (rc = giveUpOther(object, entry); rc.failed() || staysFolder(object)) return rc;
        return isInImage(object, entry) ? Rc() : queueNew(object, entry);
    }
    if (isWithoutDisk(object, entry)) return {};
    const CopyGroup* const group = copyGroupOf(entry.attrib, AddCodeRow::Group::backup);
    if (!group) return rebindFromLostGroup(object, entry.attrib, server);
    return compareBoth(object, entry, *group, server);
}

bool IncrementalWalk::isInImage(const fileSpec_t& object, DirEntry& entry) const {
    if (!image_) return false;
    readWhenAlone(object, entry);
    return entry.changeTime != 0 &&
           image_->holds(object.hl.str().append(object.ll), entry.fileIndex, entry.changeTime);
}

Rc IncrementalWalk::queueNew(const fileSpec_t& object, DirEntry& entry) {
    if (psIsParvexStubFile(entry.attrib))
        if (const Rc rc = migrated_.psParvexCmpIncTriggerRecall(object, entry.attrib); rc.failed())
            return putOff(object, rc);
    return baQueueObject(object, entry);
}

Rc IncrementalWalk::compareBoth(const fileSpec_t& object, DirEntry& entry, const CopyGroup& group,
                                const ServerObject& server) {
    const InstrInterval timed(InstrCategory::compute);
    attrib_t& attrib = entry.attrib;
    keepMarkOfNames(object, entry, *server.attrib);
    const bool isStub = psIsParvexStubFile(attrib);
    bool contentChanged = false;
    const bool mayBeRecalled = isStub || psIsParvexStubFile(*server.attrib);
    AttribChange change = fioCmpAttribs(*server.attrib, attrib, mayBeRecalled ? &contentChanged : nullptr);
    if (change == AttribChange::aclIncompat && fioGetLegacyAcl(object, attrib).ok())
        change = fioCmpAttribs(*server.attrib, attrib);

    if (entry.isDirectory() && fioHasOtherRights(*server.attrib, attrib))
        ctx_.list.tlGetFuncSpecInfo()->gone.hasOtherRights(object);

    // One of several names that has become a file of its own: earlier days join it with the others.
    const bool hasLeft = (server.attrib->dep.hardLinksHash & markOfNames) && attrib.dep.hardLinksHash == 0;
    const bool changed = change == AttribChange::backup || change == AttribChange::aclIncompat || hasLeft ||
                         (change == AttribChange::update && (group_ || testFlag(TEST_DISABLEATTRIBUPDATE))) ||
                         object.ll != server.name;                                 // in another spelling
    const bool absolute = looks_ == 0 && (spec_.absolute || copiesAlways(group));  // once in a run
    const dsDate& today = ctx_.session->attr.serverDate;
    const bool isFromAhead = dateDiffDays(server.insDate, today) > 0;  // a clock was wrong
    const bool isDue =
        group.frequency == 0 || isFromAhead || dateDiffDays(today, server.insDate) >= group.frequency;
    bool isWanted = changed || absolute || testFlag(TEST_FULLINCR);
    if (isStub && isDue &&
        (isWanted || (psIsParvexStubFile(*server.attrib) && options_->checkReparseContent))) {
        const Rc rc =
            migrated_.psParvexCmpIncRecallCheck(object, *server.attrib, contentChanged, attrib, change);
        if (rc.failed()) return putOff(object, rc);
        isWanted |= change == AttribChange::backup;
    }
    if (isDue && isWanted) {
        attrib.attrOnly = false;
        noteOtherClass(*server.attrib, attrib);
        if (changed) noteSentWhole(object, attrib);
        return baQueueObject(object, entry);
    }
    if (!isDue && changed && looks_ == 0) ++waiting_;
    if (!isDue && (change != AttribChange::equal || absolute)) {
        ZAR_TRACE(TR_INCR, "CompareIncr(): skip %s due to frequency %d > days since last incremental\n",
                  object.ll, static_cast<int>(group.frequency));
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), object);
    }
    // The server is told of what has become again what it was before the image.
    const bool isBack = image_ && server.objId < lastImage_ && !isInImage(object, entry);
    const Updates updates{isDue && (change == AttribChange::update || isBack)};
    std::optional<std::uint64_t> state;
    if (isDue && !isStub) state = stateInDoubt(object, entry, server);
    if (!state) return keepVersion(object, attrib, server, updates);
    doubts_.push_back({object, attrib, *server.attrib, server.insDate, server.objId, *state, updates});
    constexpr std::size_t together = 500;
    return doubts_.size() < together && !Folder::areMore(12) ? Rc() : settleDoubts();
}

// The last of a file's names still has the mark by which older days join them.
void IncrementalWalk::keepMarkOfNames(const fileSpec_t& object, DirEntry& entry,
                                      const attrib_t& stored) const {
    const std::uint64_t mark = stored.dep.hardLinksHash;
    if (entry.attrib.dep.hardLinksHash != 0 || !(mark & markOfNames)) return;
    readWhenAlone(object, entry);
    const std::uint64_t fileSystem = fileSystemNumberOf(w32AddLongPathPrefix(fmGetRealPathName(object)));
    if (fioMarkOfNames(fileSystem, entry.fileIndex) == mark) entry.attrib.dep.hardLinksHash = mark;
}

Rc IncrementalWalk::keepVersion(const fileSpec_t& object, attrib_t& attrib, const ServerObject& server,
                                Updates updates) {
    const bool rebinds = !group_ && attrib.mcNum != server.attrib->mcNum;
    noteOtherClass(*server.attrib, attrib);
    if (updates == Updates::yes) {
        keepMarks(*server.attrib, attrib);
        if (const Rc rc = ctx_.list.tlBackObj(AddCode::updateAttributes, spec_, attrib, object); rc.failed())
            return rc;
    }
    if (rebinds)
        if (const Rc rc = ctx_.list.tlRebindObj(object, attrib, attrib.mcNum); rc.failed()) return rc;
    if (spec_.resetArchAttr) fioResetArchiveAttribute(object, attrib);
    return updates == Updates::yes || rebinds ? rc::success : unchanged(object, attrib, server);
}

// It may have been a slip in the options: what the old class has kept stays for a while. Folders go by
// themselves to a new class that keeps longer.
void IncrementalWalk::noteOtherClass(const attrib_t& stored, const attrib_t& now) {
    if (group_ || stored.mcNum == now.mcNum || objectType::isDirectory(stored.type)) return;
    const PolicySetPtr policy = ctx_.session->policy->psqGetPolicySet();
    const MgmtClass* const before = psqGetMCByNumber(policy.get(), stored.mcNum);
    const MgmtClass* const after = psqGetMCByNumber(policy.get(), now.mcNum);
    if (!before || !before->backup || !after || !after->backup) return;
    constexpr std::uint16_t CopyGroup::*limits[] = {&CopyGroup::versionsExists, &CopyGroup::versionsDeleted,
                                                    &CopyGroup::retainExtra, &CopyGroup::retainOnly};
    keptShorter_ += std::ranges::any_of(
        limits, [&](auto limit) { return (*after->backup).*limit < (*before->backup).*limit; });
}

// What is enciphered has no parts that the server would know again.
void IncrementalWalk::noteSentWhole(const fileSpec_t& object, const attrib_t& attrib) {
    constexpr std::uint64_t large = 10 << 20;
    if (attrib.fileSize >= large && !options_->subfileBackup && isToBeEnciphered(*options_, object, attrib))
        sentWhole_ += attrib.fileSize;
}

void IncrementalWalk::readWhenAlone(const fileSpec_t& object, DirEntry& entry) {
    DirectoryEntry now;
    if (entry.changeTime != 0 || fioReadEntry(object, now) != 0) return;
    entry.changeTime = steps(now.changeTime);
    entry.fileIndex = now.fileIndex;
}

// Of one that was changed after the server got it, while neither its size nor its date says how. As
// ComparedFiles notes it.
std::optional<std::uint64_t> IncrementalWalk::stateInDoubt(const fileSpec_t& object, DirEntry& entry,
                                                           const ServerObject& server) {
    if (!compared_ || entry.isDirectory()) return {};
    const std::uint64_t stored = server.attrib->dep.changeMark;
    if (mayBeAnother(object, entry)) return entry.attrib.dep.changeMark;
    if (fioIsStill(*server.attrib, entry.attrib) && !(stored & justChanged)) return {};
    // Two versions may have one date: noted is which of them was compared with what.
    const std::uint64_t state = entry.attrib.dep.changeMark + 3 * stored;
    const std::u16string name = fmGetRealFullName(object);
    if (compared_->isSettled(name, state, server.insDate)) return {};
    // Versions of earlier programs have no mark, and nobody reads them all again: what was not changed since
    // is taken for the same the first time, and known by its own mark from then on.
    if (stored != 0 || !compared_->isNew(name, server.insDate) ||
        !changedBefore(object, entry, server.insDate))
        return state;
    compared_->note(name, state, server.insDate);
    return {};
}

// Some disks keep neither numbers of files nor when they were changed. When names came there or went, a file
// may have got that of another one: pictures of one size and date, which somebody has numbered anew.
bool IncrementalWalk::forgetsChanges(const fileSpec_t& directory) const {
    if (!compared_) return false;
    const std::u16string path = w32AddLongPathPrefix(fmGetRealPathName(directory));
    const std::uint64_t volume =
        directory.folder ? directory.folder->identity().volume : fileSystemNumberOf(path);
    return volume != 0 && !keepsFileNumbers(path, volume);
}

// Of files that are only here, or only at the server.
void IncrementalWalk::noteLooks(const FileEntryList& local, Looks known) {
    looksOfOthers_.clear();
    if (known.empty()) return;
    for (const FileEntry::Ptr& file : local.entries)
        if (known.erase(std::u16string(file->name())) == 0) looksOfOthers_.insert(lookOf(file->attrib()));
    for (const auto& [name, look] : known) looksOfOthers_.insert(look);
}

// For who has not got both lists of the whole folder.
void IncrementalWalk::lookAround(const fileSpec_t& directory) {
    Looks known;
    DirEntryList directories;
    FileEntryList files;
    if (forgetsChanges(directory) &&
        fioGetDirEntries(requestFor(directory, false, {}), &directories, &files).ok()) {
        const auto take = [&](const BackupObject& file) { known.emplace(file.ll, lookOf(file.attrib)); };
        if (!forEachAtServer(directory, take)) known.clear();
    }
    noteLooks(files, std::move(known));
}

bool IncrementalWalk::mayBeAnother(const fileSpec_t& object, DirEntry& entry) {
    const bool isKnownToChange = !changes_.empty() && forgetsChanges(object);
    if (changes_.empty() && isAlone_ && lookedAround_ != object.hl.view()) {
        lookedAround_ = object.hl.str();
        fileSpec_t directory = object;
        directory.ll = {};
        lookAround(directory);
    }
    if (!isKnownToChange && !looksOfOthers_.contains(lookOf(entry.attrib))) return false;
    readWhenAlone(object, entry);
    return entry.changeTime == entry.attrib.dep.ftLastWriteTime;
}

bool IncrementalWalk::changedBefore(const fileSpec_t& object, DirEntry& entry, const dsDate& backedUp) {
    if (backedUp.isZero()) return true;
    readWhenAlone(object, entry);
    if (!clock_) (void)keeper_.run([this] { return clock_.emplace(*ctx_.session), Rc(); });
    if (!clock_) return false;
    const std::uint64_t moment = fromUnixSeconds(dateToTime(clock_->toOurClock(backedUp)));
    // Of a version from the future nobody can tell: a clock was ahead when it was made.
    return entry.changeTime < moment && moment <= theClock().wall() + 60 * stepsPerSecond;
}

// Several names of a file that were a file each: one of them may get the mark in its earlier version, or that
// day would join them, too.
bool IncrementalWalk::wasApart(const Doubt& doubt) {
    const std::uint64_t mark = doubt.attrib.dep.hardLinksHash;
    return (mark & markOfNames) && doubt.stored.dep.hardLinksHash == 0 && !namesKnown_.insert(mark).second;
}

// What holds the same makes no new version: others would be thrown out by a change of rights.
Rc IncrementalWalk::settleDoubts() {
    if (doubts_.empty()) return {};
    std::vector<Doubt> doubts = std::exchange(doubts_, {});
    std::vector<StoredContents::File> files;
    for (const Doubt& doubt : doubts) files.push_back({&doubt.spec, doubt.attrib.dep.changeMark});
    const Rc compared = keeper_.run([&] { return current<StoredContents>()->compare(ctx_.session, files); });
    if (compared.failed()) return compared;
    for (const Doubt& doubt : doubts)
        if (const std::uint64_t mark = doubt.stored.dep.hardLinksHash;
            (mark & markOfNames) && mark == doubt.attrib.dep.hardLinksHash)
            namesKnown_.insert(mark);
    Rc rc;
    for (std::size_t i = 0; rc.ok() && i < doubts.size(); ++i) {
        Doubt& doubt = doubts[i];
        if (files[i].isSame && !wasApart(doubt)) {
            compared_->note(fmGetRealFullName(doubt.spec), doubt.state, doubt.insDate);
            if (!group_ && doubt.objId < lastImage_)
                doubt.updates = Updates::yes;  // the image may hold another content
            rc = keepVersion(doubt.spec, doubt.attrib, {{}, &doubt.stored, doubt.insDate, doubt.objId},
                             doubt.updates);
        } else {
            doubt.attrib.attrOnly = false;
            rc = queueHeld(doubt.spec, doubt.attrib);
        }
    }
    return rc;
}

// Members of a group that need not be sent join it by their numbers.
Rc IncrementalWalk::unchanged(const fileSpec_t& object, const attrib_t& attrib, const ServerObject& server) {
    if (group_) {
        ctx_.list.tlAddQueuedId(server.objId, group_->handle);
        return ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::assigned, eventOf(object, attrib));
    }
    if (options_->auditLogging >= AuditLogging::full)
        auditLogWrite(nlMsgTextW(1661, fmGetRealFsName(object), object.hl, object.ll));
    return spec_.extras.find<ReportUnchanged>() ? ReportUnchangedIncrFile(object, attrib) : Rc();
}

Rc IncrementalWalk::ReportUnchangedIncrFile(const fileSpec_t& object, const attrib_t& attrib) {
    constexpr std::uint32_t ordinary = 0x08;  // values of linkKind; from 0x18 on it is something special
    const std::uint32_t of = attrib.type & objectType::linkKind, kind = attrib.type & objectType::kind;
    const std::uint32_t message = attrib.isLink()  ? 11126
                                  : of != ordinary ? 11132
                                  : kind == 2      ? 11127
                                  : kind == 1      ? 11124
                                                   : 11138;
    return tellText(*ctx_.tasklet,
                    nlMsgTextW(MessageNumber::computed(message)) +
                        nlMsgTextW(11167, utFormatUInt64(attrib.fileSize),
                                   typedPathOf(fmGetRealFullName(object)), "", ""),
                    &object);
}

// A version from another system whose record does not tell of which file system it was.
void IncrementalWalk::tellDamaged(const fileSpec_t& object, const attrib_t& stored) {
    constexpr std::uint8_t unixSystem = 18, apiClient = 2;
    constexpr FsCode none{255};
    if (stored.os != unixSystem || stored.client == apiClient || stored.fs != none) return;
    ZAR_TRACE(TR_INCR, "CompareIncr(): invalid fsType in serverAttrP for %s%s%s\n", object.fs, object.hl,
              object.ll);
    constexpr std::uint32_t told[] = {2, 31, 53, 55};
    if (std::ranges::find(told, object.space->fsBasicType) != std::end(told))
        nlPrintf(1749, object.fs, object.hl, object.ll);
}

// Its class has no copy group for backups any more. What the server has is kept under the
// default class, or for the grace period.
Rc IncrementalWalk::rebindFromLostGroup(const fileSpec_t& object, const attrib_t& attrib,
                                        const ServerObject& server) {
    const PolicySetPtr policy = ctx_.session->policy->psqGetPolicySet();
    if (!policy || server.attrib->mcNum == 0) return {};
    const bool hasDefault = policy->defaultClass && policy->defaultClass->backup;
    const std::uint32_t target = hasDefault ? policy->defaultClassNumber : policy->graceClassNumber;
    if (server.attrib->mcNum == target) return {};
    return ctx_.list.tlRebindObj(object, attrib, target);
}

// --- What is gone from the client ---

Rc IncrementalWalk::gone(const fileSpec_t& object, const DirFile& file) {
    traceMsg(TR_INCR, 21811, "FILE", object.fs, object.hl, object.ll);
    return baNameMatchesOperand(object.ll) ? expire(object, file.attrib()) : Rc();
}

Rc IncrementalWalk::gone(const fileSpec_t& object, const DirNode& directory) {
    traceMsg(TR_INCR, 21811, "DIR", object.fs, object.hl, object.ll);
    if (Rc rc; directory.attrib() && keepsFolder(object, rc)) return rc;
    if (directory.attrib()) ctx_.controller.unread.goes(object, *directory.attrib());
    const fileSpec_t inside = directoryIn(object, object.ll);
    if (!spec_.subdirs) {
        if (!baNameMatchesOperand(object.ll)) return {};  // it was not looked for
        const auto lock = ctx_.list.tlLockSessionTimed();
        if (const Rc rc = keeper_.run([&] { return inventory_.loadBelow(inside); }); rc.failed()) return rc;
    }
    if (const Rc rc = baExpireServerDir(inside); rc.failed()) return rc;
    if (!directory.attrib() || !baNameMatchesOperand(object.ll)) return {};
    // Behind a link that has its place now what was in it goes at the end of the run. Until then the server
    // brings the folder back whenever another request ends.
    DirectoryEntry now;
    if (fioReadEntry(object, now) == 0 && now.reparseTag == IO_REPARSE_TAG_SYMLINK)
        ctx_.list.tlGiveUp(*directory.attrib(), object, PlaceNow::another);
    return expire(object, *directory.attrib());
}

// All that is below it, also when only directories are compared: later backups don't look for
// files in a directory that is gone.
Rc IncrementalWalk::baExpireServerDir(const fileSpec_t& directory) {
    DirNode* node = nullptr;
    Rc rc = inventory_.findDirectory(directory, {}, node);
    if (rc.ok() && node) {
        for (const DirFilePtr& file : node->files())
            if (rc.ok()) rc = expire(objectIn(directory, file->name()), file->attrib());
        inventory_.leaveDirectory(*node);
        for (const DirNodePtr& below : node->directories()) {
            if (rc.ok()) rc = baExpireServerDir(directoryIn(directory, below->name()));
            if (rc.ok() && below->attrib()) rc = expire(objectIn(directory, below->name()), *below->attrib());
        }
    }
    return rc;
}

}  // namespace

Rc baIncremental(baProducerCtx& ctx, baSpec& spec) {
    if (const auto* const alone = spec.extras.find<ChangesAlone>())
        return baIncrementalOf(ctx, spec, alone->objects);
    return IncrementalWalk(ctx, spec).baIncremental();
}

Rc baIncrementalOf(baProducerCtx& ctx, baSpec& spec, std::span<const ChangedObject> changes,
                   const LaterChanges& later) {
    return IncrementalWalk(ctx, spec, changes, later).baIncremental();
}

}  // namespace zar
