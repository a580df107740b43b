#include "backup/walk/operand_walk.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <utility>
#include <vector>

#include "backup/backup_controller.h"
#include "backup/backup_kind.h"
#include "backup/codes.h"
#include "backup/request_preparation.h"
#include "backup/walk/listed_objects.h"
#include "backup/walk/object_news.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/codes.h"
#include "filedata/object_names.h"
#include "filespace/codes.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mounts.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "system/paths/operands.h"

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

}  // namespace

OperandWalk::OperandWalk(baProducerCtx& ctx, baSpec& spec, OperationKind kind)
    : ctx_(ctx),
      spec_(spec),
      kind_(kind),
      options_(optGetCurrentOptions()),
      keeper_(ctx.session, ctx.list.restartNotify()),
      directory_(spec.fileSpec),
      migrated_(*ctx.session, spec, *options_),
      pattern_(patternOf(spec)),
      nameLimits_(nameLimitsOf(*ctx.session)),
      listed_(listedObjectsOf(spec)),
      scanEvents_(std::make_unique<ScanEvents>(*ctx.session,
                                               [this](std::u16string_view name) {
                                                   directory_.ll = name;
                                                   // An end of the run is noticed at the next object.
                                                   (void)fail(rc::nameTooLong);
                                               })),
      crew_(u"directory reader", readers) {
    directory_.ll = SharedText();
    if (directory_.hl.size() < 2) directory_.hl = SharedText();
    inspected_.spec = &directory_;
    inspected_.requestType = static_cast<std::uint32_t>(spec.opType);
}

Rc OperandWalk::checkExcluded() {
    if (!spec_.subPath && !spec_.allNames) return {};
    const BindRulesPtr rules = ctx_.session->policy->rules();
    if (!isBelowExcluded(*rules, fmGetRealPathName(spec_.fileSpec))) return {};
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
    Rc rc = prepare();
    if (rc.ok()) rc = walkObjects();
    if (rc.ok()) rc = finish();
    if (rc.ok()) rc = walkMigrated();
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
    if (rc.ok()) rc = PrivIncrFileSpace(true);
    if (rc.failed() || takesAllNames() || foundMatch_) return rc;
    directory_.ll = pattern_;
    return fail(rc::nothingMatches);
}

// --- Objects of a list ---

Rc OperandWalk::walkListed() {
    isAlone_ = true;
    Rc rc;
    while (rc.ok() && listed_->object() && listed_->object()->fs == directory_.fs) {
        directory_.hl = listed_->object()->hl;
        directory_.ll = listed_->object()->ll;
        rc = visitListed();
        if (rc.ok()) rc = listed_->next();
    }
    return rc;
}

Rc OperandWalk::visitListed() {
    DirEntry entry;
    if (const Rc rc = readAlone(entry); rc.failed()) return listed_->fail(directory_, rc);
    return compareAlone(entry);
}

Rc OperandWalk::readAlone(DirEntry& entry) {
    const BindRulesPtr rules = ctx_.session->policy->rules();
    if (pathOfLast_ != directory_.hl.view()) {
        pathOfLast_ = directory_.hl.str();
        lastIsExcluded_ = isBelowExcluded(*rules, fmGetRealPathName(directory_));
    }
    if (lastIsExcluded_) return rc::excludedFromBackup;

    entry.name = directory_.ll;
    if (const Rc rc = fioGetAttrib(directory_, entry.attrib); rc.failed()) return rc;
    const std::u16string path = fmGetRealFullName(directory_);
    if (entry.isDirectory())
        pbDirEntryBind(*rules, path, entry.attrib, kind_, directory_.objType);
    else
        pbFileBind(*rules, path, entry.attrib, kind_, directory_.objType);
    if ((entry.attrib.type & objectType::kind) >= 3) return rc::notDiskFile;
    return !entry.isDirectory() && isExcluded(pbDecision(entry.attrib)) ? rc::excludedFromBackup
                                                                        : rc::success;
}

Rc OperandWalk::walkInto(const DirEntry& directory) {
    if (!isEntered(directory)) return {};
    const SharedText path = directory_.hl;
    const bool wasAlone = std::exchange(isAlone_, false);
    directory_.hl = path.str().append(directory.name);
    const Rc rc = PrivIncrFileSpace(false);
    directory_.hl = path;
    isAlone_ = wasAlone;
    return rc;
}

// Stubs whose turn is after the others, as the space manager has put them in order.
Rc OperandWalk::walkMigrated() {
    const BackupKind* const kind = kindOf(spec_.opType);
    if (isListed() || !kind || !kind->fetchesFromTape()) return {};
    return migrated_.forEachAfterWalk([this](const std::u16string& name) {
        fileSpec_t named;
        if (const Rc rc = parseBackOperand(name, named); rc.failed()) return rc;
        if (named.fs != directory_.fs) return Rc();
        directory_.hl = named.hl;
        directory_.ll = named.ll;
        isAlone_ = true;
        DirEntry entry;
        if (const Rc rc = readAlone(entry); rc.failed())
            return rc == rc::excludedFromBackup ? Rc() : fail(rc, &entry.attrib);
        entry.attrib.dep.dwFileAttributes &= ~FILE_ATTRIBUTE_OFFLINE;
        return queueMigrated(entry);
    });
}

// The server takes an object only below directories that it knows.
Rc OperandWalk::sendDirectoriesAbove() {
    if (spec_.fullFs || directory_.hl.empty()) return {};
    const bool archives = kind_ == OperationKind::archive;  // with all directories above
    if (!archives && spec_.subPath && !spec_.noDirs && !spec_.noBaseDir) return ProcBase();
    const bool before = ctx_.list.tlSetSolveSparseTree(true);
    const Rc rc = ctx_.list.SolveSparseTree(spec_, directory_);
    ctx_.list.tlSetSolveSparseTree(before);
    return rc;
}

// The directory that the operand lies in.
Rc OperandWalk::ProcBase() {
    const fileSpec_t place = directory_;
    fmSplitLastComponent(directory_);
    DirEntry base;
    base.name = directory_.ll;
    Rc rc = fioGetAttrib(directory_, base.attrib);
    if (rc.ok() && !base.isDirectory()) rc = rc::notDirectory;
    if (rc.failed()) {
        const Rc answer = fail(rc, &base.attrib);
        ctx_.list.tlSetFuncSpecRC(rc);
        return ctx_.endTold(rc, answer);
    }
    pbDirEntryBind(*ctx_.session->policy->rules(), fmGetRealFullName(directory_), base.attrib, kind_,
                   directory_.objType);
    const bool before = ctx_.list.tlSetSolveSparseTree(true);
    rc = ctx_.list.SolveSparseTree(spec_, directory_);
    ctx_.list.tlSetSolveSparseTree(before);
    isAlone_ = true;
    if (rc.ok()) rc = compareAlone(base);
    isAlone_ = false;
    directory_ = place;
    return rc;
}

Rc OperandWalk::ProcRoot() {
    const fileSpec_t place = directory_;
    directory_.hl = SharedText();
    directory_.ll = u"\\";
    DirEntry root;
    root.name = directory_.ll;
    Rc rc = fioGetAttrib(directory_, root.attrib);
    if (rc.ok()) {
        pbBindDefaultMC(*ctx_.session->policy->rules(), root.attrib, kind_);
        rc = compareAlone(root);
    } else if (rc == rc::notFound || rc == rc::accessDenied) {
        rc = {};
    } else {
        rc = fail(rc);  // and so will be its listing
    }
    directory_ = place;
    return rc;
}

// --- Directories ---

DirRequest OperandWalk::requestFor(const fileSpec_t& directory, bool isTop) const {
    return {.scan = {.directory = directory, .limits = nameLimits_, .followLink = isTop},
            .rules = ctx_.session->policy->rules(),
            .kind = kind_};
}

// Lets the crew read a directory whose turn will come.
OperandWalk::ReadingPtr OperandWalk::beginReading(std::u16string_view path) {
    fileSpec_t directory = directory_;
    directory.hl = path;
    auto reading = std::make_shared<DirectoryReading>(requestFor(directory, false), scanEvents_.get());
    crew_.run([this, begun = std::weak_ptr(reading)] {
        if (const ReadingPtr wanted = begun.lock()) wanted->readAhead(entriesAhead_);
    });
    return reading;
}

Rc OperandWalk::readDirectory(Listing& listing, bool isTop, ReadingPtr reading) {
    constexpr std::uint8_t receivers = eventTo::machineLog | eventTo::serverLater;
    DirRequest request = requestFor(directory_, isTop);
    if (takesAllNames()) {
        if (!reading) reading = std::make_shared<DirectoryReading>(std::move(request), scanEvents_.get());
        const Rc rc = reading->finish(entriesAhead_);
        listing = {std::move(reading->directories), std::move(reading->files)};
        if (spec_.fsStats) spec_.fsStats->count(reading->figures);
        reading->events.replay(receivers);
        return rc;
    }
    DEventCollector events(scanEvents_.get());
    DirectoryFigures figures;
    request.events = &events;
    request.figures = &figures;
    request.scan.directory.ll = spec_.fileSpec.ll;
    request.scan.names = ScanRequest::Names::matching;
    Rc rc = fioGetDirEntries(request, spec_.subdirs ? nullptr : &listing.directories, &listing.files);
    if (rc.ok() && spec_.subdirs) {  // which are entered whatever their names
        request.scan.names = ScanRequest::Names::all;
        rc = fioGetDirEntries(request, &listing.directories, nullptr);
    }
    foundMatch_ |= rc.failed() || !listing.files.empty() ||
                   std::ranges::any_of(listing.directories, [this](const std::unique_ptr<DirEntry>& entry) {
                       return baNameMatchesOperand(entry->name);
                   });
    if (spec_.fsStats) spec_.fsStats->count(figures);
    events.replay(receivers);
    return rc;
}

Rc OperandWalk::unreadable(Rc why, bool isTop) {
    ZAR_TRACE(TR_DIROPS, "PrivIncrFileSpace(): '%s%s' was not read, rc = %d\n", directory_.fs, directory_.hl,
              why);
    notRead(directory_);
    if (why == rc::noMemory) return why;
    // It went away while the walk was on its way to it. The next backup misses it in its place.
    if (why == rc::pathNotFound && !isTop) return {};
    directory_.ll = SharedText();
    const Rc rc = fail(why);
    if (isTop) ctx_.list.tlSetFuncSpecRC(why);
    return rc;
}

Rc OperandWalk::PrivIncrFileSpace(bool isTop, const ReadingPtr& begun) {
    Listing listing;
    if (const Rc rc = readDirectory(listing, isTop, begun); rc.failed()) return unreadable(rc, isTop);

    // Excluded files, and what is no object of a disk, are as if they were not there.
    FirstFailure stop;
    const auto isLeftOut = [&](const DirEntry& entry) {
        if (entry.state != DirEntry::State::good) return false;
        if ((entry.attrib.type & objectType::kind) < 3) return isExcluded(pbDecision(entry.attrib));
        (void)errorLogWrite(nlMsgTextW(1413, fmGetRealFsName(directory_), directory_.hl, entry.name));
        directory_.ll = entry.name;
        BackupEvent event;
        event.spec = &directory_;
        event.objectType = entry.attrib.type;
        event.result = rc::notDiskFile;
        event.skipped = true;
        stop.note(ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::failed, event));
        return true;
    };
    std::erase_if(listing.files, [&](const std::unique_ptr<DirEntry>& entry) {
        if (stop.result().failed() || !isLeftOut(*entry)) return false;
        stop.note(inspect(entry->name, entry->attrib));
        if (options_->auditLogging != AuditLogging::off)
            auditLogWrite(nlMsgTextW(1659, fmGetRealFsName(directory_), directory_.hl, entry->name));
        // Somebody asked for this one.
        if (entry->name == std::u16string_view(pattern_) && isExcluded(pbDecision(entry->attrib)))
            stop.note(fail(rc::excludedFromBackup, &entry->attrib));
        return true;
    });
    if (stop.result().failed()) return stop.result();

    if (const Rc rc = compare(listing); rc.failed()) return rc;
    DirEntryList().swap(listing.files);
    if (!spec_.subdirs) return {};

    return walkBelow(listing.directories);
}

Rc OperandWalk::walkBelow(const DirEntryList& directories) {
    const SharedText path = directory_.hl;
    const auto pathOf = [&](const DirEntry& entry) { return path.str().append(entry.name); };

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
                if (isEntered(**next)) begun.emplace_back(next->get(), beginReading(pathOf(**next)));

        const std::u16string below = pathOf(**entry);
        directory_.hl = below;
        Rc rc;
        if (below.size() <= longestPath) {
            rc = PrivIncrFileSpace(false, reading);
        } else {
            ZAR_TRACE(TR_DIROPS, "PrivIncrFileSpace(): '%s%s' exceeds the maximum path length %d.\n",
                      directory_.fs, below, static_cast<int>(longestPath));
            rc = unreadable(rc::nameTooLong, false);
        }
        directory_.hl = path;
        if (rc.failed()) return rc;
    }
    return {};
}

// --- Objects ---

Rc OperandWalk::inspect(const SharedText& name, const attrib_t& attrib) {
    directory_.ll = name;
    inspected_.objectType = attrib.type;
    inspected_.size = attrib.fileSize;
    const Rc answer = ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::inspected, inspected_);
    return answer.ok() ? keeper_.keepAlive() : answer;
}

Rc OperandWalk::fail(Rc why, const attrib_t* attrib) {
    return reportFailed(*ctx_.tasklet, ctx_.list.tlGetFuncSpecInfo().get(), directory_, why, attrib);
}

bool OperandWalk::isUnusable(const DirEntry& entry, Rc& rc) {
    if (entry.state == DirEntry::State::good) return false;
    directory_.ll = entry.name;
    if (entry.state == DirEntry::State::notMounted)
        rc = passMissingDisk();
    else
        rc = fail(entry.state == DirEntry::State::corrupted ? rc::corruptedObject : rc::accessDenied,
                  &entry.attrib);
    return true;
}

Rc OperandWalk::passMissingDisk() {
    Machine* const machine = current<Machine>();
    if (!machine || kind_ != OperationKind::incremental) return fail(rc::notMounted);
    const std::string disk = machine->mounts().missingOne(typedPathOf(fmGetRealFullName(directory_)));
    if (machine->missedMounts().knows(disk)) {
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), directory_, rc::notMounted);
        return {};
    }
    machine->missedMounts().remember(disk);
    return fail(rc::notMounted);
}

Rc OperandWalk::baQueueObject(const attrib_t& attrib) {
    const auto codeOf = [&] {
        switch ((attrib.type & objectType::linkKind) >> 3) {
            case 1:
                return objectType::isDirectory(attrib.type) ? AddCode::backupDirectory : AddCode::backupFile;
            case 2:
                return AddCode::backupLink;
            case 3:
            case 4:
                return AddCode::backupDirectory;
            case 5:
                return AddCode::backupSpecial;
            default:
                return AddCode::none;
        }
    };
    const AddCode code = codeOf();
    if (code == AddCode::none) {
        ZAR_TRACE(TR_INCR, "baQueueObject(): '%s%s%s' of type %d is not sent\n", directory_.fs, directory_.hl,
                  directory_.ll, static_cast<int>(attrib.type));
        return {};
    }
    (void)folders_.cameAt(directory_);  // later backups must know which folder this version is from
    if (const Rc rc = ctx_.list.tlBackObj(code, spec_, attrib, directory_); rc.failed()) return rc;
    if (code == AddCode::backupDirectory) noteKnownDirectory();
    return {};
}

void OperandWalk::sendMissingParents(bool on) {
    sendsMissingParents_ = on;
    ctx_.list.tlSetSolveSparseTree(on);
}

void OperandWalk::noteKnownDirectory() {
    if (sendsMissingParents_) ctx_.list.tlAddKnownDir(directory_);
}

}  // namespace zar
