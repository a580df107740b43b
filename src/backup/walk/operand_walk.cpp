#include "backup/walk/operand_walk.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <utility>
#include <vector>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "backup/groups/group_request.h"
#include "backup/object_news.h"
#include "backup/request_preparation.h"
#include "backup/sending/sent_attributes.h"
#include "backup/walk/awaited_objects.h"
#include "backup/walk/backup_walks.h"
#include "backup/walk/listed_objects.h"
#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/codes.h"
#include "filedata/object_names.h"
#include "filedata/open_names.h"
#include "filespace/codes.h"
#include "filespace/server_corr_table.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/snapshots/snapshot_set.h"
#include "platform/snapshots/snapshot_view.h"
#include "platform/volumes/mounts.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/paths/operands.h"
#include "system/paths/path_parsing.h"
#include "verbs/backup_queries.h"
#include "verbs/network_attributes.h"
#include "wire/codes.h"

namespace zar {
namespace {

constexpr std::size_t longestPath = 6000;
constexpr std::size_t readers = 4, directoriesAhead = 16;

// What the scan of a directory has to say about single entries.
class ScanEvents : public EventReceiver {
public:
    ScanEvents(SessionObject& session, std::function<void(std::u16string_view name)> nameTooLong)
        : session_(session), nameTooLong_(std::move(nameTooLong)) {}

    void logEvent(std::uint8_t flag, MessageNumber message,
                  std::span<const std::u16string> inserts) override {
        constexpr std::uint32_t tooLong = 14018;
        if (message.number() == tooLong && !inserts.empty()) return nameTooLong_(inserts.back());
        const std::vector<FormatArg> arguments(inserts.begin(), inserts.end());
        const SessionLock lock(session_);
        (void)cuVLogEvent(flag, &session_, message, arguments);
    }

private:
    SessionObject& session_;
    const std::function<void(std::u16string_view name)> nameTooLong_;
};

std::u16string patternOf(const baSpec& spec) {
    if (spec.fullFs || spec.allNames) return {};
    const std::u16string_view name = spec.fileSpec.ll;
    return name.size() < 2 || name == u"\\*" ? std::u16string() : std::u16string(name);
}

fileSpec_t topOf(const baSpec& spec) {
    fileSpec_t top = spec.fileSpec;
    top.ll = SharedText();
    if (top.hl.size() < 2) top.hl = SharedText();
    return top;
}

ListedObjects* listedObjectsOf(const baSpec& spec) {
    const auto* const part = spec.extras.find<ListedPart>();
    return part ? part->objects : nullptr;
}

// Whether the walk goes on below an entry.
bool isEntered(const DirEntry& entry) {
    const attrib_t& attrib = entry.attrib;
    const bool isOrdinary = (attrib.type & objectType::linkKind) == (objectType::file & objectType::linkKind);
    return entry.state == DirEntry::State::good && entry.isDirectory() && isOrdinary &&
           !attrib.dep.bVolMountPoint && !attrib.dep.bMSDfsJunction;
}

// A file whose program has failed to copy it: that has been told, and the last backup stays.
bool isRestless(const fileSpec_t& object) {
    return SnapshotSet::whyRestless(typedPathOf(fmGetRealFullName(object))) != 0;
}

}  // namespace

fileSpec_t objectIn(const fileSpec_t& directory, const SharedText& name) {
    fileSpec_t object = directory;
    object.ll = name;
    return object;
}

fileSpec_t directoryIn(const fileSpec_t& directory, std::u16string_view name) {
    fileSpec_t below = directory;
    below.hl = directory.hl.str().append(name);
    below.ll = SharedText();
    return below;
}

OperandWalk::OperandWalk(baProducerCtx& ctx, baSpec& spec, OperationKind kind)
    : ctx_(ctx),
      spec_(spec),
      kind_(kind),
      options_(optGetCurrentOptions()),
      keeper_(ctx.session, ctx.list.restartNotify()),
      migrated_(*ctx.session, spec, *options_),
      top_(topOf(spec)),
      pattern_(patternOf(spec)),
      nameLimits_(nameLimitsOf(*ctx.session)),
      listed_(listedObjectsOf(spec)),
      crew_(u"directory reader", readers) {}

Rc OperandWalk::checkExcluded() {
    if (!spec_.subPath && !spec_.allNames) return {};
    const BindRulesPtr rules = ctx_.session->policy->rules();
    if (!isBelowExcluded(*rules, fmGetRealPathName(spec_.fileSpec))) return {};
    if (spec_.mayBeMissing) return ctx_.endTold(rc::excludedFromBackup, {});  // with what it belongs to
    fileSpec_t named = spec_.fileSpec;
    if (takesAllNames()) named.ll = SharedText();
    return ctx_.endTold(rc::excludedFromBackup,
                        reportFailed(*ctx_.tasklet, nullptr, named, rc::excludedFromBackup));
}

// By a statement for the directory, or for one above it.
bool OperandWalk::isBelowExcluded(const BindRules& rules, std::u16string path) const {
    if (kind_ == OperationKind::archive) return false;  // who archives means this one
    const char16_t delimiter = spec_.fileSpec.space->dirDelimiter;
    if (path.ends_with(delimiter)) path.pop_back();
    while (!path.empty()) {
        if (fioCheckDirEclude(rules, path, spec_.fileSpec.objType)) return true;
        const std::size_t last = path.rfind(delimiter);
        path.resize(last == path.npos ? 0 : last);
    }
    return false;
}

bool OperandWalk::baNameMatchesOperand(std::u16string_view name) const {
    return takesAllNames() || isAlone_ ||
           StrWildMatch(name, pattern_, u'*', u'?', !fioFsIsCaseSensitive(spec_.fileSpec));
}

// --- The request ---

Rc OperandWalk::run(ListKind kind) {
    txnList& list = ctx_.list;
    spec_.requestDone = true;
    if (!isListed())
        if (const Rc rc = checkExcluded(); rc.failed()) return rc;
    list.tlBegin(spec_, kind);
    traceMsg(TR_INCR, 21800);
    Rc rc = prepare();
    traceMsg(TR_INCR, 21801);
    if (rc.ok()) rc = walkObjects();
    if (rc.ok()) rc = finish();
    if (rc.ok()) rc = walkMigrated();
    traceMsg(TR_INCR, 21802);
    sendMissingParents(false);
    if (rc.ok()) return list.tlEnd();
    list.tlDiscardList(ctx_.controller.bacGetRunRc() == rc::noServerSpace ? rc::noServerSpace : Rc());
    return rc;
}

Rc OperandWalk::walkObjects() {
    return isListed() ? walkListed() : walkOperand();
}

Rc OperandWalk::walkOperand() {
    Rc rc = sendDirectoriesAbove();
    if (rc.ok() && spec_.procRoot && !spec_.noDirs) rc = ProcRoot();
    if (rc.ok()) rc = PrivIncrFileSpace(top_, true);
    if (rc.failed() || takesAllNames() || spec_.mayBeMissing) return rc;
    if (!foundMatch_) return fail(objectIn(top_, pattern_), rc::nothingMatches);
    // Whoever asks for "*.txt" takes them for safe.
    const bool leavesOutAll = leftOutMatch_ && !tookMatch_;
    return leavesOutAll ? fail(objectIn(top_, pattern_), rc::excludedFromBackup) : rc;
}

// --- Objects of a list ---

fileSpec_t OperandWalk::objectAt(const SharedText& path, const SharedText& name) const {
    fileSpec_t object = top_;
    object.hl = path;
    object.ll = name;
    return object;
}

Rc OperandWalk::walkListed() {
    isAlone_ = true;
    Rc rc;
    while (rc.ok() && listed_->object() && listed_->object()->fs == fmGetRealFsName(top_)) {
        rc = visitListed(objectAt(listed_->object()->hl, listed_->object()->ll));
        if (rc.ok()) rc = listed_->next();
    }
    return rc;
}

Rc OperandWalk::visitListed(fileSpec_t object) {
    DirEntry entry;
    if (const Rc rc = readAlone(object, entry); rc.failed()) {
        traceMsg(TR_INCR, 21813);
        if (!isRestless(object)) return listed_->fail(object, rc);
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), object, rc::accessDenied);
        return {};
    }
    if (entry.isDirectory() ? spec_.noDirs : spec_.noFiles) return {};
    return compareAlone(object, entry);
}

// By the way on which the objects of a folder are read: nobody exchanges it meanwhile.
Rc OperandWalk::readAlone(fileSpec_t& object, DirEntry& entry) {
    const BindRulesPtr rules = ctx_.session->policy->rules();
    if (pathOfLast_ != object.hl.view()) {
        pathOfLast_ = object.hl.str();
        lastIsExcluded_ = isBelowExcluded(*rules, fmGetRealPathName(object));
        folderOfLast_ = lastIsExcluded_ ? nullptr : openFolderOf(object);
    }
    if (lastIsExcluded_) return rc::excludedFromBackup;
    if (!object.folder) object.folder = folderOfLast_;

    entry.name = object.ll;
    Rc rc = fioGetAttrib(object, entry.attrib);
    if (rc.ok() && entry.isDirectory()) rc = readHeld(object, entry);
    if (rc.failed()) return rc;
    const std::u16string path = fmGetRealFullName(object);
    if (entry.isDirectory())
        pbDirEntryBind(*rules, path, entry.attrib, kind_, object.objType);
    else
        pbFileBind(*rules, path, entry.attrib, kind_, object.objType);
    if ((entry.attrib.type & objectType::kind) >= 3) return rc::notDiskFile;
    return !entry.isDirectory() && isExcluded(pbDecision(entry.attrib)) ? rc::excludedFromBackup
                                                                        : rc::success;
}

// Its record is of the one that is walked into, whatever has its name in between.
Rc OperandWalk::readHeld(fileSpec_t directory, DirEntry& entry) {
    DWORD error = 0;
    const FolderPtr itself = fioOpenFolder(directoryIn(directory, entry.name), {}, error);
    if (!itself) return {};  // reading it tells why
    directory.folder = itself;
    entry.seen = itself->identity();
    return fioGetAttrib(directory, entry.attrib);
}

Rc OperandWalk::walkInto(const fileSpec_t& object, const DirEntry& entry) {
    if (!isEntered(entry)) return {};
    fileSpec_t below = directoryIn(object, entry.name);
    if (FolderPtr open = entry.folder.lock()) below.folder = std::move(open);
    const bool wasAlone = std::exchange(isAlone_, false);
    const Rc rc = PrivIncrFileSpace(std::move(below), false, entry.seen);
    isAlone_ = wasAlone;
    return rc;
}

// Stubs whose turn is after the others, as the space manager has put them in order.
Rc OperandWalk::walkMigrated() {
    const BackupKind* const kind = kindOf(spec_.opType);
    if (!kind || !kind->fetchesFromTape()) return {};
    return migrated_.forEachAfterWalk([this](const std::u16string& name) {
        fileSpec_t named;
        if (const Rc rc = parseBackOperand(name, named); rc.failed()) return rc;
        if (named.fs != top_.fs) return Rc();
        fileSpec_t stub = objectAt(named.hl, named.ll);
        isAlone_ = true;
        DirEntry entry;
        if (const Rc rc = readAlone(stub, entry); rc.failed())
            return rc == rc::excludedFromBackup ? Rc() : fail(stub, rc, &entry.attrib);
        entry.attrib.dep.dwFileAttributes &= ~FILE_ATTRIBUTE_OFFLINE;
        return queueMigrated(stub, entry);
    });
}

// The server takes an object only below directories that it knows.
Rc OperandWalk::sendDirectoriesAbove() {
    if (spec_.fullFs || top_.hl.empty() || spec_.mayBeMissing) return {};
    const bool archives = kind_ == OperationKind::archive;  // with all directories above
    if (!archives && spec_.subPath && !spec_.noDirs && !spec_.noBaseDir) return ProcBase();
    // Behind a link the folder itself has this name, in the backups as for the walk.
    top_.folder = openFolderOf(top_, spec_.noBaseDir ? Folder::Links::trusted : Folder::Links::refuse);
    const bool before = ctx_.list.tlSetSolveSparseTree(true);
    const Rc rc = ctx_.list.SolveSparseTree(spec_, top_);
    ctx_.list.tlSetSolveSparseTree(before);
    return rc == rc::folderReplaced ? ctx_.endTold(rc, fail(top_, rc)) : rc;
}

// Its record and what lies in it are to be of one folder. Null for a link that isn't followed.
FolderPtr OperandWalk::openFolderOf(fileSpec_t object, Folder::Links links) const {
    const bool mayBeFrozen = object.volAliasInUse;
    fmResolveVolume(object);
    DWORD ignored = 0;
    FolderPtr folder = Folder::open(w32AddLongPathPrefix(fmGetPathName(object)), links, ignored);
    return !mayBeFrozen || isLivePart(folder) ? folder : nullptr;
}

// The directory that the operand lies in.
Rc OperandWalk::ProcBase() {
    fileSpec_t directory = top_;
    fmSplitLastComponent(directory);
    directory.folder = top_.folder = openFolderOf(top_);
    DirEntry base;
    base.name = directory.ll;
    Rc rc = fioGetAttrib(directory, base.attrib);
    if (rc.ok() && !base.isDirectory()) rc = rc::notDirectory;
    const auto end = [&] {
        const Rc answer = fail(directory, rc, &base.attrib);
        ctx_.list.tlSetFuncSpecRC(rc);
        return ctx_.endTold(rc, answer);
    };
    if (rc.failed()) return end();
    pbDirEntryBind(*ctx_.session->policy->rules(), fmGetRealFullName(directory), base.attrib, kind_,
                   directory.objType);
    const bool before = ctx_.list.tlSetSolveSparseTree(true);
    rc = ctx_.list.SolveSparseTree(spec_, directory);
    ctx_.list.tlSetSolveSparseTree(before);
    if (rc == rc::folderReplaced) return end();
    isAlone_ = true;
    if (rc.ok()) rc = compareAlone(directory, base);
    isAlone_ = false;
    return rc;
}

Rc OperandWalk::ProcRoot() {
    const fileSpec_t directory = objectAt({}, u"\\");
    DirEntry root;
    root.name = directory.ll;
    const Rc rc = fioGetAttrib(directory, root.attrib);
    if (rc == rc::notFound || rc == rc::accessDenied) return {};
    if (rc.failed()) return fail(directory, rc);  // and so will be its listing
    pbBindDefaultMC(*ctx_.session->policy->rules(), root.attrib, kind_);
    return compareAlone(directory, root);
}

// --- Directories ---

DirRequest OperandWalk::requestFor(const fileSpec_t& directory, bool isTop,
                                   const Folder::Identity& seen) const {
    return {.scan = {.directory = directory, .limits = nameLimits_, .followLink = isTop, .seen = seen},
            .rules = ctx_.session->policy->rules(),
            .kind = kind_};
}

// Lets the crew read a directory whose turn will come.
OperandWalk::ReadingPtr OperandWalk::beginReading(const fileSpec_t& directory, const Folder::Identity& seen) {
    auto reading = std::make_shared<DirectoryReading>(requestFor(directory, false, seen));
    crew_.run([this, begun = std::weak_ptr(reading)]() noexcept {
        if (const ReadingPtr wanted = begun.lock()) wanted->readAhead(entriesAhead_);
    });
    return reading;
}

Rc OperandWalk::readDirectory(DirRequest request, Listing& listing, ReadingPtr reading) {
    const fileSpec_t directory = request.scan.directory;
    constexpr std::uint8_t receivers = eventTo::machineLog | eventTo::serverLater;
    ScanEvents told(*ctx_.session, [&](std::u16string_view name) {
        // An end of the run is noticed at the next object.
        (void)fail(objectIn(directory, name), rc::nameTooLong);
    });
    if (takesAllNames()) {
        if (!reading) reading = std::make_shared<DirectoryReading>(std::move(request));
        const Rc rc = reading->finish(entriesAhead_);
        listing = {std::move(reading->directories), std::move(reading->files), std::move(reading->folder)};
        if (spec_.fsStats) spec_.fsStats->count(reading->figures);
        reading->events.replay(told, receivers);
        return rc;
    }
    DEventCollector events;
    DirectoryFigures figures;
    request.events = &events;
    request.figures = &figures;
    request.folder = &listing.folder;
    request.scan.directory.ll = spec_.fileSpec.ll;
    request.scan.names = ScanRequest::Names::matching;
    Rc rc = fioGetDirEntries(request, spec_.subdirs ? nullptr : &listing.directories, &listing.files);
    if (rc.ok() && spec_.subdirs) {  // which are entered whatever their names
        request.scan.names = ScanRequest::Names::all;
        rc = fioGetDirEntries(request, &listing.directories, nullptr);
    }
    tookMatch_ |= std::ranges::any_of(listing.directories, [this](const std::unique_ptr<DirEntry>& entry) {
        return baNameMatchesOperand(entry->name);
    });
    foundMatch_ |= rc.failed() || tookMatch_ || !listing.files.entries.empty();
    if (spec_.fsStats) spec_.fsStats->count(figures);
    events.replay(told, receivers);
    return rc;
}

Rc OperandWalk::unreadable(const fileSpec_t& directory, Rc why, bool isTop) {
    ZAR_TRACE(TR_DIROPS, "PrivIncrFileSpace(): '%s%s' was not read, rc = %d\n", directory.fs, directory.hl,
              why);
    notRead(directory);
    if (why == rc::noMemory) return why;
    // It went away while the walk was on its way to it. The next backup misses it in its place.
    if (why == rc::pathNotFound && !isTop) return {};
    const Rc rc = fail(directory, why);
    if (isTop) ctx_.list.tlSetFuncSpecRC(why);
    return rc;
}

Rc OperandWalk::PrivIncrFileSpace(fileSpec_t directory, bool isTop, const Folder::Identity& seen,
                                  ReadingPtr begun) {
    Listing listing;
    if (const Rc rc = readDirectory(requestFor(directory, isTop, seen), listing, std::move(begun));
        rc.failed())
        return unreadable(directory, rc, isTop);
    directory.folder = std::move(listing.folder);

    // Excluded files, and what is no object of a disk, are as if they were not there.
    FirstFailure stop;
    const auto tellNoDiskFile = [&](const fileSpec_t& object, const attrib_t& attrib) {
        (void)errorLogWrite(nlMsgTextW(1413, fmGetRealFsName(object), object.hl, object.ll));
        BackupEvent event;
        event.spec = &object;
        event.objectType = attrib.type;
        event.result = rc::notDiskFile;
        event.skipped = true;
        stop.note(ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::failed, event));
    };
    fileSpec_t object = directory;
    std::erase_if(listing.files.entries, [&](const FileEntry::Ptr& file) {
        if (stop.result().failed() || file->state != DirEntry::State::good) return false;
        const attrib_t attrib = file->attrib();
        const bool isOfDisk = (attrib.type & objectType::kind) < 3;
        if (isOfDisk && !isExcluded(pbDecision(attrib))) return false;
        object.ll = file->name();
        if (!isOfDisk) tellNoDiskFile(object, attrib);
        stop.note(inspect(object, attrib));
        if (isExcluded(pbDecision(attrib))) {
            // Somebody asked for this one.
            if (file->name() == pattern_) stop.note(fail(object, rc::excludedFromBackup, &attrib));
            leftOutMatch_ |= file->name() != pattern_;
        }
        return true;
    });
    if (stop.result().failed()) return stop.result();
    tookMatch_ |= !listing.files.entries.empty();

    if (const Rc rc = compare(directory, listing); rc.failed()) return rc;
    listing.files = {};
    if (!spec_.subdirs) return {};

    return walkBelow(std::move(directory), listing.directories);
}

Rc OperandWalk::walkBelow(fileSpec_t directory, const DirEntryList& directories) {
    const auto inside = [&](const DirEntry& entry) {
        fileSpec_t below = directoryIn(directory, entry.name);
        if (FolderPtr open = entry.folder.lock()) below.folder = std::move(open);
        return below;
    };
    // Those behind the one at hand are read meanwhile.
    std::deque<std::pair<const DirEntry*, ReadingPtr>> begun;
    auto next = directories.begin();
    for (auto entry = directories.begin(); entry != directories.end(); ++entry) {
        if (!isEntered(**entry)) continue;
        ReadingPtr reading;
        if (!begun.empty() && begun.front().first == entry->get()) {
            reading = std::move(begun.front().second);
            begun.pop_front();
        }
        // Several at once: each time the crew has to be woken.
        if (takesAllNames() && begun.size() <= directoriesAhead / 2)
            for (next = std::max(next, entry + 1);
                 next != directories.end() && begun.size() < directoriesAhead; ++next)
                if (isEntered(**next))
                    begun.emplace_back(next->get(), beginReading(inside(**next), (*next)->seen));

        fileSpec_t below = inside(**entry);
        if (directory.folder && Folder::areMore(12))
            directory.folder = directory.folder->closed();  // deep down
        Rc rc;
        if (below.hl.size() <= longestPath) {
            rc = PrivIncrFileSpace(std::move(below), false, (*entry)->seen, std::move(reading));
        } else {
            ZAR_TRACE(TR_DIROPS, "PrivIncrFileSpace(): '%s%s' exceeds the maximum path length %d.\n",
                      below.fs, below.hl, static_cast<int>(longestPath));
            rc = unreadable(below, rc::nameTooLong, false);
        }
        if (rc.failed()) return rc;
    }
    return {};
}

// --- Objects ---

// One by one.
Rc OperandWalk::compare(const fileSpec_t& directory, Listing& listing) {
    if (!spec_.noDirs)
        if (const Rc rc = compareEach(directory, listing.directories); rc.failed()) return rc;
    return spec_.noFiles ? Rc() : compareEach(directory, listing.files);
}

Rc OperandWalk::compareEach(const fileSpec_t& directory, const DirEntryList& directories) {
    fileSpec_t object = directory;
    for (const std::unique_ptr<DirEntry>& entry : directories) {
        object.ll = entry->name;
        if (const Rc rc = compareAlone(object, *entry); rc.failed()) return rc;
    }
    return {};
}

Rc OperandWalk::compareEach(const fileSpec_t& directory, const FileEntryList& files) {
    fileSpec_t object = directory;
    for (const FileEntry::Ptr& file : files.entries) {
        DirEntry entry = entryOf(*file);
        object.ll = entry.name;
        if (const Rc rc = compareAlone(object, entry); rc.failed()) return rc;
    }
    return {};
}

Rc OperandWalk::inspect(const fileSpec_t& object, const attrib_t& attrib) {
    BackupEvent event = eventOf(object, attrib);
    noteRequest(event, spec_.opType);
    const Rc answer = ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::inspected, event);
    return answer.ok() ? keeper_.keepAlive() : answer;
}

Rc OperandWalk::fail(const fileSpec_t& object, Rc why, const attrib_t* attrib) {
    return reportFailed(*ctx_.tasklet, ctx_.list.tlGetFuncSpecInfo().get(), object, why, attrib);
}

bool OperandWalk::isUnusable(const fileSpec_t& object, const DirEntry& entry, Rc& rc) {
    if (entry.state == DirEntry::State::good) return false;
    if (entry.state == DirEntry::State::notMounted)
        rc = passMissingDisk(object);
    else if (isRestless(object))
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), object, rc::accessDenied);
    else
        rc = fail(object,
                  entry.state == DirEntry::State::corrupted  ? rc::corruptedObject
                  : entry.state == DirEntry::State::notFound ? rc::nameNotFound
                                                             : rc::accessDenied,
                  &entry.attrib);
    return true;
}

Rc OperandWalk::passMissingDisk(const fileSpec_t& directory) {
    Machine* const machine = current<Machine>();
    if (!machine || kind_ != OperationKind::incremental) return fail(directory, rc::notMounted);
    const std::string disk = machine->mounts().missingOne(typedPathOf(fmGetRealFullName(directory)));
    if (machine->missedMounts().knows(disk)) {
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), directory, rc::notMounted);
        return {};
    }
    machine->missedMounts().remember(disk);
    return fail(directory, rc::notMounted);
}

bool OperandWalk::isWithoutDisk(const fileSpec_t& object, const DirEntry& entry) {
    if (!entry.isDirectory()) return false;
    if (!disksAway_) {
        disksAway_.emplace();
        if (Machine* const machine = current<Machine>())
            for (const std::string& disk : machine->mounts().allBelow({}))
                if (machine->mounts().isMissing(disk)) disksAway_->push_back(disk);
    }
    if (disksAway_->empty()) return false;
    const LinuxPath place(fmGetRealFullName(object));
    std::string_view path = place.view();
    if (path.ends_with('/')) path.remove_suffix(1);
    return std::ranges::find(*disksAway_, path) != disksAway_->end();
}

bool OperandWalk::holdOpen(fileSpec_t& object, DirEntry& entry, Rc& rc) {
    if (!object.folder || !isEntered(entry)) return true;
    const fileSpec_t below = directoryIn(object, entry.name);
    DWORD error = 0;
    if (FolderPtr folder = fioOpenFolder(below, entry.seen, error)) {
        entry.folder = folder;
        object.folder = std::move(folder);
    }
    if (!error) return true;
    entry.state = DirEntry::State::unreadable;
    ctx_.controller.unread.add(entry.attrib);
    rc = unreadable(below, fioWhyNotOpened(error), false);
    return false;
}

Rc OperandWalk::baQueueObject(fileSpec_t object, DirEntry& entry) {
    Rc rc;
    return holdOpen(object, entry, rc) ? queueHeld(object, entry.attrib) : rc;
}

Rc OperandWalk::queueHeld(const fileSpec_t& object, const attrib_t& attrib) {
    using enum AddCode;
    constexpr AddCode byLinkKind[] = {none,          backupFile, backupLink, backupDirectory, backupDirectory,
                                      backupSpecial, none,       none};
    AddCode code = byLinkKind[(attrib.type & objectType::linkKind) >> 3];
    if (code == backupFile && objectType::isDirectory(attrib.type)) code = backupDirectory;
    if (code == AddCode::none) {
        traceMsg(TR_INCR, 21809, object.fs, object.hl, object.ll);
        return {};
    }
    ++queued_;
    if (const Rc rc = ctx_.list.tlBackObj(code, spec_, attrib, object); rc.failed()) return rc;
    if (code == AddCode::backupDirectory) noteKnownDirectory(object);
    return code == AddCode::backupFile ? expireLostLogs(object, attrib) : Rc();
}

Rc OperandWalk::find(const fileSpec_t& object, ObjType type, FoundVersion& version) {
    const VersionQuery query{.spec = object, .objType = type};
    const Rc rc = keeper_.run([&] { return hlQryObjList(*ctx_.session, query, {}, version); });
    return rc == Rc(abortReason::noMatch) ? Rc() : rc;
}

bool OperandWalk::forEachAtServer(const fileSpec_t& directory, const TakeObject& take, ObjType type) {
    const fileSpec_t all = objectIn(directory, u"\\*");
    const Rc rc = keeper_.run([&] {
        if (const Rc asked = cuBackQryEnh(*ctx_.session, {.spec = all, .objType = type}); asked.failed())
            return asked;
        BackupAnswers answers(*ctx_.session);
        BackupObject file;
        Rc answered;
        while ((answered = cuGetBackQryResp(answers, file)).ok()) take(file);
        return answered == rc::finished ? rc::success : answered;
    });
    return rc.ok() || rc == Rc(abortReason::noMatch);
}

// Of a folder that has become a link the backups stay until what it leads to is backed up, as of a disk that
// is away. It is told in each run. Nor is the link stored: it could not come back beside them.
bool OperandWalk::keepsFolder(const fileSpec_t& object, Rc& rc) {
    DirectoryEntry entry;
    const std::u16string name = fmGetRealFullName(object);
    if (fioReadEntry(object, entry) != 0 || entry.reparseTag != IO_REPARSE_TAG_SYMLINK) return false;
    const auto* const followed = spec_.extras.find<FollowedLinks>();
    const bool isFollowed = followed && std::ranges::find(followed->paths, name) != followed->paths.end();
    if (!isFollowed) {
        const std::optional<std::u16string> target = realPathOf(name);
        const DWORD attributes = target ? GetFileAttributesW(target->c_str()) : INVALID_FILE_ATTRIBUTES;
        // A link that leads nowhere now stays itself.
        const bool isThere =
            attributes != INVALID_FILE_ATTRIBUTES && !(attributes & FILE_ATTRIBUTE_REPARSE_POINT);
        if (isThere && (!(attributes & FILE_ATTRIBUTE_DIRECTORY) || isStoredElsewhere(*target))) return false;
        // Of an empty one nothing can be missed.
        const fileSpec_t inside = directoryIn(object, object.ll);
        bool isEmpty = true;
        const auto take = [&](const BackupObject&) { isEmpty = false; };
        if (forEachAtServer(inside, take) && forEachAtServer(inside, take, ObjType::directory) && isEmpty)
            return false;
    }
    linked_.insert(object.hl.str().append(object.ll));
    rc = isFollowed ? Rc() : fail(object, rc::linkedAway);
    return true;
}

// By this request, or an earlier backup of its own.
bool OperandWalk::isStoredElsewhere(std::u16string_view folder) {
    fileSpec_t there;
    if (parseBackOperand(folder, there).failed()) return false;
    const std::u16string path = there.hl.str().append(there.ll);
    const std::u16string_view top = spec_.fileSpec.hl;
    const bool isHere = there.fs == spec_.fileSpec.fs && spec_.subdirs && takesAllNames() && !isListed();
    if (isHere && (top.size() < 2 || path.starts_with(std::u16string(top) + u'\\')))
        return !isBelowExcluded(*ctx_.session->policy->rules(), std::u16string(folder));
    const ServerCorrEntryPtr fileSpace =
        spec_.srvCorrTable ? spec_.srvCorrTable->ctFindCorrItem(there.fs) : nullptr;
    if (!fileSpace) return false;
    fileSpec_t stored = objectAt(there.hl, there.ll);
    stored.fs = there.fs;
    stored.fsID = fileSpace->fsID;
    FoundVersion version;
    return find(stored, ObjType::directory, version).ok() && version.found();
}

// What had its name before, as a file or as a folder, could not come back beside it.
Rc OperandWalk::giveUpOther(const fileSpec_t& object, const DirEntry& entry) {
    if (groupToJoin(spec_) || kind_ == OperationKind::archive) return {};
    if (entry.isDirectory()) return expireFile(object);
    FoundVersion folder;
    Rc rc = find(object, ObjType::directory, folder);
    if (rc.failed() || !folder.found() || keepsFolder(object, rc)) return rc;
    if (rc = expireIn(directoryIn(object, object.ll)); rc.failed()) return rc;
    return expire(object, folder.attrib);
}

Rc OperandWalk::expireIn(const fileSpec_t& directory) {
    std::vector<std::pair<std::u16string, attrib_t>> found;
    const auto take = [&](const BackupObject& object) { found.emplace_back(object.ll, object.attrib); };
    Rc rc;
    if (forEachAtServer(directory, take))
        for (const auto& [name, attrib] : found)
            if (rc = expire(objectIn(directory, name), attrib); rc.failed()) return rc;
    found.clear();
    if (!forEachAtServer(directory, take, ObjType::directory)) return {};
    for (const auto& [name, attrib] : found) {
        if (rc = expireIn(directoryIn(directory, name)); rc.failed()) return rc;
        if (rc = expire(objectIn(directory, name), attrib); rc.failed()) return rc;
    }
    return {};
}

Rc OperandWalk::expireFile(const fileSpec_t& file) {
    FoundVersion version;
    const Rc rc = find(file, ObjType::file, version);
    return rc.ok() && version.found() ? expire(file, version.attrib) : rc;
}

Rc OperandWalk::expire(const fileSpec_t& object, const attrib_t& attrib, bool isElsewhere) {
    if (ctx_.controller.bacIsAborted()) return rc::abortedByUser;
    if (groupToJoin(spec_)) return {};  // what does not join the new group is not in it
    const PlaceNow place = places_.look(object, attrib);
    AwaitedObjects* const awaited = current<AwaitedObjects>();
    if (place == PlaceNow::nothing && (current<NewcomersBackup>() || (awaited && awaited->include(object)))) {
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), object);  // the next backup asks again
        return {};
    }
    const attrib_t last =
        asGone(attrib, place == PlaceNow::itself ? attribFlag2::wasLeftOut : attribFlag2::wasMissing);
    // What can't stand beside its successor goes with it.
    if (place == PlaceNow::another) return ctx_.list.tlBackObj(AddCode::expire, spec_, last, object);
    ctx_.list.tlGiveUp(last, object, isElsewhere ? PlaceNow::itself : place);
    return {};
}

// Of a database that is sent, when the walk does not look for what has gone.
Rc OperandWalk::expireLostLogs(const fileSpec_t& database, const attrib_t& attrib) {
    constexpr std::uint64_t smallestPage = 512;
    const bool isBackup = kind_ == OperationKind::incremental || kind_ == OperationKind::selective;
    const bool comparesAll = takesAllNames() && !isListed() && spec_.opType == RequestType::incremental;
    if (!isBackup || comparesAll || attrib.fileSize == 0 || attrib.fileSize % smallestPage != 0) return {};
    if (!isSqliteDatabase(fmGetFullName(database))) return {};
    for (const std::u16string_view end : endsOfLogs) {
        const fileSpec_t log = objectIn(database, database.ll.str().append(end));
        if (places_.look(log, attrib) == PlaceNow::itself) continue;
        if (const Rc rc = expireFile(log); rc.failed()) return rc;
    }
    return {};
}

void OperandWalk::sendMissingParents(bool on) {
    sendsMissingParents_ = on;
    ctx_.list.tlSetSolveSparseTree(on);
}

void OperandWalk::noteKnownDirectory(const fileSpec_t& directory) {
    if (sendsMissingParents_) ctx_.list.tlAddKnownDir(directory);
}

}  // namespace zar
