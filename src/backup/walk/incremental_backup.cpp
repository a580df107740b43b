#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "backup/backup_controller.h"
#include "backup/codes.h"
#include "backup/groups/group_request.h"
#include "backup/sending/send_decisions.h"
#include "backup/sending/sent_attributes.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/backup_walks.h"
#include "backup/walk/changed_objects.h"
#include "backup/walk/compared_files.h"
#include "backup/walk/known_objects.h"
#include "backup/walk/object_news.h"
#include "backup/walk/operand_walk.h"
#include "backup/walk/server_inventory.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/files/log_file.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/attributes/attribute_record.h"
#include "filedata/attributes/attribute_setting.h"
#include "filedata/codes.h"
#include "filespace/stored_contents.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "options/files/option_lines.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/names/volume_names.h"
#include "platform/time.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "verbs/codes.h"
#include "verbs/high_level_queries.h"
#include "verbs/network_attributes.h"
#include "wire/codes.h"

namespace zar {
namespace {

ServerObject objectOf(const DirFile& file) {
    return {file.name(), &file.attrib, file.insDate, file.value};
}
// Of a directory that is only known from the paths of others the server has nothing itself.
ServerObject objectOf(const DirNode& directory) {
    return {directory.name(), directory.attrib(), directory.record() ? directory.record()->insDate : dsDate(),
            directory.value()};
}

class IncrementalWalk final : public OperandWalk {
public:
    // With `changes` only over these.
    IncrementalWalk(baProducerCtx& ctx, baSpec& spec, std::span<const ChangedObject> changes = {})
        : OperandWalk(ctx, spec, groupToJoin(spec) ? OperationKind::groupOther : OperationKind::incremental),
          group_(groupToJoin(spec)),
          image_(spec.extras.find<KnownObjects>()),
          changes_(changes),
          inventory_(ctx, spec),
          order_(spec.fileSpec) {}

    Rc baIncremental() { return run(ListKind::backup); }

private:
    Rc prepare() override;
    Rc walkObjects() override;
    Rc finish() override;
    Rc compare(Listing& listing) override;
    Rc compareAlone(DirEntry& directory) override;
    Rc queueMigrated(DirEntry& stub) override { return baQueueObject(stub.attrib); }
    void notRead(const fileSpec_t& directory) override;

    template <class Server>
    Rc ProcList(DirEntryList& local, std::span<const Server> server);
    Rc lookUpList(DirEntryList& local);
    Rc lookUp(DirEntry& entry);

    // --- One object ---
    Rc CompareIncr(DirEntry& entry, const ServerObject& server);
    bool isInImage(const DirEntry& entry) const;
    Rc queueNew(attrib_t& attrib);
    Rc compareBoth(DirEntry& entry, const CopyGroup& group, const ServerObject& server);
    void keepMarkOfNames(DirEntry& entry, const attrib_t& stored) const;
    enum class Updates : bool { no, yes };  // of its attributes
    Rc keepVersion(attrib_t& attrib, const ServerObject& server, Updates updates);
    Rc rebindFromLostGroup(const attrib_t& attrib, const ServerObject& server);
    Rc unchanged(const attrib_t& attrib, const ServerObject& server);

    // --- Files that may hold something else than their equal dates tell ---
    struct Doubt {
        fileSpec_t spec;
        attrib_t attrib, stored;
        dsDate insDate;
        std::uint64_t objId = 0, changeTime = 0;
        Updates updates = Updates::no;
    };
    void readWhenAlone(DirEntry& entry) const;
    bool isInDoubt(DirEntry& entry, const ServerObject& server);
    Rc settleDoubts();

    // --- What is known to have changed ---
    Rc visitChanged(const ChangedObject& change);
    Rc findHere(ObjType type, FoundVersion& version);
    Rc expireFileHere();
    Rc expireDirectoryHere();

    // --- What is gone from the client ---
    Rc gone(const DirFile& file);
    Rc gone(const DirNode& directory);
    Rc baExpireServerDir(const DirNode& directory);
    Rc expire(std::u16string_view name, const attrib_t& attrib);
    bool isHere(const attrib_t& attrib) const;

    const GroupRequest* const group_;
    const KnownObjects* const image_;
    const std::span<const ChangedObject> changes_;
    ServerInventory inventory_;
    const NameOrder order_;
    std::optional<ComparedFiles> compared_;
    std::vector<Doubt> doubts_;
};

Rc IncrementalWalk::prepare() {
    // The repository inside the process keeps no data to compare with.
    if (current<StoredContents>() && !optIsMirrixCopyManagerMode(*ctx_.session->options()))
        if (const Rc rc = keeper_.run([this] { return compared_.emplace(*ctx_.session), Rc(); }); rc.failed())
            return rc;
    if (isListed() || !changes_.empty()) {  // the server is asked for each object
        sendMissingParents(true);
        return {};
    }
    if (const Rc rc = inventory_.load(); rc.failed()) return rc;
    // Else every directory on the way is compared by itself.
    sendMissingParents(spec_.solveSparse && (!takesAllNames() || spec_.noDirs || image_));
    return {};
}

Rc IncrementalWalk::finish() {
    if (const Rc rc = settleDoubts(); rc.failed()) return rc;
    if (!inventory_.isOnDisk()) return {};
    return inventory_.forEachGone(
        [this](std::u16string_view hl, std::u16string_view ll, const attrib_t& attrib) {
            const bool isDirectory = objectType::isDirectory(attrib.type);
            if (isDirectory ? spec_.noDirs : spec_.noFiles) return Rc();
            directory_.hl = hl;
            return expire(ll, attrib);
        });
}

void IncrementalWalk::notRead(const fileSpec_t& directory) {
    if (inventory_.isOnDisk()) inventory_.keep(directory.hl);
}

Rc IncrementalWalk::walkObjects() {
    const InstrInterval timed(InstrCategory::processDirs);
    if (changes_.empty()) return OperandWalk::walkObjects();
    isAlone_ = true;
    std::u16string walked;  // all below it was compared
    for (const ChangedObject& change : changes_) {
        const std::u16string path = change.hl + change.ll;
        if (!walked.empty() && path.starts_with(walked) && path[walked.size()] == u'\\') continue;
        directory_.hl = change.hl;
        directory_.ll = change.ll;
        if (const Rc rc = visitChanged(change); rc.failed()) return rc;
        if (change.withAllBelow) walked = path;
    }
    return {};
}

// --- What is known to have changed ---

Rc IncrementalWalk::visitChanged(const ChangedObject& change) {
    DirEntry entry;
    Rc rc = readAlone(entry);
    if (liesInExcluded()) return {};  // the server never had it
    if (rc.ok() && isExcluded(pbDecision(entry.attrib))) rc = rc::excludedFromBackup;
    const bool isAbsent =
        rc == rc::notFound || rc == rc::pathNotFound || rc == rc::excludedFromBackup || rc == rc::notDiskFile;
    if (rc == rc::accessDenied && testFlag(TEST_SNAPDIFFDONTFAILNFADRCS)) {  // for the next backup
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), directory_);
        return {};
    }
    if (rc == rc::notMounted) return passMissingDisk();
    if (rc.failed() && !isAbsent) return fail(rc);
    // The server may know something else by this name.
    const SharedText hl = directory_.hl, ll = directory_.ll;
    const auto backHere = [&] { directory_.hl = hl, directory_.ll = ll; };
    if (isAbsent || (change.withAllBelow && entry.isDirectory()))
        if (rc = expireFileHere(); rc.failed()) return rc;
    backHere();
    if (change.withAllBelow && (isAbsent || !entry.isDirectory()))
        if (rc = expireDirectoryHere(); rc.failed()) return rc;
    backHere();
    if (isAbsent) return {};
    if (rc = compareAlone(entry); rc.failed() || !change.withAllBelow || !entry.isDirectory()) return rc;
    backHere();
    DirNode* known = nullptr;
    if (rc = inventory_.loadTree(directory_, known); rc.failed()) return rc;
    return walkInto(entry);
}

Rc IncrementalWalk::findHere(ObjType type, FoundVersion& version) {
    const VersionQuery query{.spec = directory_, .objType = type};
    const Rc rc = keeper_.run([&] { return hlQryObjList(*ctx_.session, query, {}, version); });
    return rc == Rc(abortReason::noMatch) ? Rc() : rc;
}

Rc IncrementalWalk::expireFileHere() {
    FoundVersion version;
    const Rc rc = findHere(ObjType::file, version);
    return rc.ok() && version.found() ? expire(directory_.ll.str(), version.attrib) : rc;
}

Rc IncrementalWalk::expireDirectoryHere() {
    FoundVersion version;
    if (const Rc rc = findHere(ObjType::directory, version); rc.failed() || !version.found()) return rc;
    DirNode* known = nullptr;
    if (const Rc rc = inventory_.loadTree(directory_, known); rc.failed() || !known) return rc;
    return gone(*known);
}

// --- The objects of one directory ---

Rc IncrementalWalk::compare(Listing& listing) {
    if (inventory_.isOnDisk()) {
        if (!spec_.noDirs)
            if (const Rc rc = lookUpList(listing.directories); rc.failed()) return rc;
        return spec_.noFiles ? Rc() : lookUpList(listing.files);
    }
    const std::u16string_view pattern = takesAllNames() ? std::u16string_view() : spec_.fileSpec.ll.view();
    DirNode* node = nullptr;
    const Rc asked = inventory_.findDirectory(
        directory_, pattern, node, spec_.noFiles ? ServerInventory::Files::no : ServerInventory::Files::yes);
    if (asked == rc::nameTooLong || asked == rc::invalidParameter) {  // its name can't travel
        directory_.ll = SharedText();
        return fail(asked);
    }
    if (asked.failed()) return asked;
    if (node && node->attrib()) {
        directory_.ll = SharedText();
        noteKnownDirectory();
    }

    Rc rc;
    if (!spec_.noDirs)
        rc = ProcList(listing.directories, node ? node->directories() : std::span<const DirNodePtr>());
    if (rc.ok() && !spec_.noFiles)
        rc = ProcList(listing.files, node ? node->files() : std::span<const DirFilePtr>());
    if (node) inventory_.leaveDirectory(*node);
    return rc;
}

// Both lists are in the same order.
template <class Server>
Rc IncrementalWalk::ProcList(DirEntryList& local, std::span<const Server> server) {
    auto entry = local.begin();
    auto object = server.begin();
    while (entry != local.end() || object != server.end()) {
        const int next = entry == local.end()     ? 1
                         : object == server.end() ? -1
                                                  : order_.compare((*entry)->name, (*object)->name());
        Rc rc;
        if (next > 0)
            rc = gone(**object++);
        else if (next < 0)
            rc = CompareIncr(**entry++, {});
        else
            rc = CompareIncr(**entry++, objectOf(**object++));
        if (rc.failed()) return rc;
    }
    return {};
}

Rc IncrementalWalk::lookUpList(DirEntryList& local) {
    for (const std::unique_ptr<DirEntry>& entry : local)
        if (const Rc rc = lookUp(*entry); rc.failed()) return rc;
    return {};
}

Rc IncrementalWalk::lookUp(DirEntry& entry) {
    directory_.ll = entry.name;
    if (entry.state != DirEntry::State::good) {
        inventory_.keep(directory_.hl.str().append(entry.name));
        return CompareIncr(entry, {});
    }
    InventoryEntry found;
    bool isThere = false;
    if (const Rc rc = inventory_.lookUp(directory_, entry.attrib, found, isThere); rc.failed()) return rc;
    if (!isThere) return CompareIncr(entry, {});
    return CompareIncr(entry, {entry.name, &found.attributes.attrib, insDateOf(found), 0});
}

Rc IncrementalWalk::compareAlone(DirEntry& directory) {
    if (inventory_.isOnDisk()) return lookUp(directory);
    if (!isListed() && changes_.empty() && fmIsRootName(directory_)) {
        ServerObject root = objectOf(inventory_.root());
        root.name = directory.name;
        return CompareIncr(directory, root);
    }
    FoundVersion version;
    const VersionQuery query{.spec = directory_,
                             .objType = directory.isDirectory() ? ObjType::directory : ObjType::file};
    const Rc rc =
        keeper_.run([&] { return hlQryObjList(*ctx_.session, query, memberCheck(group_), version); });
    if (rc == rc::groupMember) return unchanged(directory.attrib, {{}, nullptr, {}, version.record.objId});
    if (rc.failed() && rc != Rc(abortReason::noMatch)) return rc;
    ServerObject object;
    if (rc.ok() && version.found())
        object = {directory.name, &version.attrib, version.record.insDate, version.record.objId};
    return CompareIncr(directory, object);
}

// --- One object ---

Rc IncrementalWalk::CompareIncr(DirEntry& entry, const ServerObject& server) {
    Rc rc;
    if (isUnusable(entry, rc)) return rc;
    if (rc = inspect(entry.name, entry.attrib); rc.failed()) return rc;
    if (server.attrib && entry.isDirectory()) noteKnownDirectory();
    if (server.attrib && !changes_.empty()) {  // then it has the directory above, too
        fileSpec_t above = directory_;
        above.ll = SharedText();
        ctx_.list.tlAddKnownDir(above);
    }
    if (!baNameMatchesOperand(entry.name) || migrated_.leavesOut(entry.attrib)) return {};
    if (!server.attrib) return isInImage(entry) ? Rc() : queueNew(entry.attrib);
    const CopyGroup* const group = copyGroupOf(entry.attrib, AddCodeRow::Group::backup);
    if (!group) return rebindFromLostGroup(entry.attrib, server);
    return compareBoth(entry, *group, server);
}

bool IncrementalWalk::isInImage(const DirEntry& entry) const {
    return image_ && entry.changeTime != 0 && entry.changeTime < image_->taken &&
           image_->holds(directory_.hl.str().append(entry.name), entry.fileIndex);
}

Rc IncrementalWalk::queueNew(attrib_t& attrib) {
    if (psIsParvexStubFile(attrib))
        if (const Rc rc = migrated_.psParvexCmpIncTriggerRecall(directory_, attrib); rc.failed())
            return putOff(rc);
    return baQueueObject(attrib);
}

Rc IncrementalWalk::compareBoth(DirEntry& entry, const CopyGroup& group, const ServerObject& server) {
    attrib_t& attrib = entry.attrib;
    keepMarkOfNames(entry, *server.attrib);
    const bool isStub = psIsParvexStubFile(attrib);
    bool contentChanged = false;
    const bool mayBeRecalled = isStub || psIsParvexStubFile(*server.attrib);
    AttribChange change = fioCmpAttribs(*server.attrib, attrib, mayBeRecalled ? &contentChanged : nullptr);
    if (change == AttribChange::aclIncompat && fioGetLegacyAcl(directory_, attrib).ok())
        change = fioCmpAttribs(*server.attrib, attrib);

    const bool changed = change == AttribChange::backup || change == AttribChange::aclIncompat ||
                         (change == AttribChange::update && (group_ || testFlag(TEST_DISABLEATTRIBUPDATE))) ||
                         directory_.ll != server.name;  // in another spelling
    const bool absolute = spec_.absolute || copiesAlways(group);
    const bool isDue = group.frequency == 0 ||
                       dateDiffDays(ctx_.session->attr.serverDate, server.insDate) >= group.frequency;
    bool isWanted = changed || absolute || testFlag(TEST_FULLINCR);
    if (isStub && isDue &&
        (isWanted || (psIsParvexStubFile(*server.attrib) && options_->checkReparseContent))) {
        const Rc rc =
            migrated_.psParvexCmpIncRecallCheck(directory_, *server.attrib, contentChanged, attrib, change);
        if (rc.failed()) return putOff(rc);
        isWanted |= change == AttribChange::backup;
    }
    if (isDue && isWanted) {
        attrib.attrOnly = false;
        return baQueueObject(attrib);
    }
    if (!isDue && (change != AttribChange::equal || absolute)) {
        ZAR_TRACE(TR_INCR, "CompareIncr(): skip %s due to frequency %d > days since last incremental\n",
                  directory_.ll, static_cast<int>(group.frequency));
        noteLeftOut(ctx_.list.tlGetFuncSpecInfo().get(), directory_);
    }
    const Updates updates{isDue && change == AttribChange::update};
    if (!isDue || isStub || !isInDoubt(entry, server)) return keepVersion(attrib, server, updates);
    doubts_.push_back(
        {directory_, attrib, *server.attrib, server.insDate, server.objId, entry.changeTime, updates});
    constexpr std::size_t together = 500;
    return doubts_.size() < together ? Rc() : settleDoubts();
}

// The last of a file's names still has the mark by which older days join them.
void IncrementalWalk::keepMarkOfNames(DirEntry& entry, const attrib_t& stored) const {
    const std::uint64_t mark = stored.dep.hardLinksHash;
    if (entry.attrib.dep.hardLinksHash != 0 || !(mark & markOfNames)) return;
    readWhenAlone(entry);
    const std::uint64_t fileSystem = fileSystemNumberOf(w32AddLongPathPrefix(fmGetRealPathName(directory_)));
    if (fioMarkOfNames(fileSystem, entry.fileIndex) == mark) entry.attrib.dep.hardLinksHash = mark;
}

Rc IncrementalWalk::keepVersion(attrib_t& attrib, const ServerObject& server, Updates updates) {
    const bool rebinds = !group_ && attrib.mcNum != server.attrib->mcNum;
    if (updates == Updates::yes) {
        keepMarks(*server.attrib, attrib);
        if (const Rc rc = ctx_.list.tlBackObj(AddCode::updateAttributes, spec_, attrib, directory_);
            rc.failed())
            return rc;
    }
    if (rebinds)
        if (const Rc rc = ctx_.list.tlRebindObj(directory_, attrib, attrib.mcNum); rc.failed()) return rc;
    if (spec_.resetArchAttr) fioResetArchiveAttribute(directory_, attrib);
    return updates == Updates::yes || rebinds ? rc::success : unchanged(attrib, server);
}

void IncrementalWalk::readWhenAlone(DirEntry& entry) const {
    DirectoryEntry now;
    if (entry.changeTime != 0 || fioReadEntry(directory_, now) != 0) return;
    entry.changeTime = steps(now.changeTime);
    entry.fileIndex = now.fileIndex;
}

// It was changed after the server got it, and neither its size nor its date says how.
bool IncrementalWalk::isInDoubt(DirEntry& entry, const ServerObject& server) {
    if (!compared_ || entry.isDirectory()) return false;
    readWhenAlone(entry);
    const std::uint64_t came = folders_.cameAt(directory_);
    const bool mayDiffer = compared_->isInDoubt(std::max(entry.changeTime, came), server.insDate);
    entry.changeTime ^= came;  // both tell whether it is still what was compared
    return mayDiffer &&
           !compared_->isSettled(fmGetRealFullName(directory_), entry.changeTime, server.insDate);
}

// What holds the same makes no new version: others would be thrown out by a change of rights.
Rc IncrementalWalk::settleDoubts() {
    if (doubts_.empty()) return {};
    std::vector<Doubt> doubts = std::exchange(doubts_, {});
    std::vector<StoredContents::File> files;
    for (const Doubt& doubt : doubts) files.push_back({&doubt.spec});
    const Rc compared = keeper_.run([&] { return current<StoredContents>()->compare(ctx_.session, files); });
    if (compared.failed()) return compared;
    const fileSpec_t place = directory_;
    Rc rc;
    for (std::size_t i = 0; rc.ok() && i < doubts.size(); ++i) {
        Doubt& doubt = doubts[i];
        directory_ = doubt.spec;
        if (files[i].isSame) {
            compared_->note(fmGetRealFullName(directory_), doubt.changeTime, doubt.insDate);
            rc = keepVersion(doubt.attrib, {{}, &doubt.stored, doubt.insDate, doubt.objId}, doubt.updates);
        } else {
            doubt.attrib.attrOnly = false;
            rc = baQueueObject(doubt.attrib);
        }
    }
    directory_ = place;
    return rc;
}

// Members of a group that need not be sent join it by their numbers.
Rc IncrementalWalk::unchanged(const attrib_t& attrib, const ServerObject& server) {
    if (group_) {
        ctx_.list.tlAddQueuedId(server.objId, group_->handle);
        BackupEvent event;
        event.spec = &directory_;
        event.objectType = attrib.type;
        event.size = attrib.fileSize;
        return ctx_.tasklet->ccBackStatusCallbackRoutine(BackupNews::assigned, event);
    }
    if (options_->auditLogging >= AuditLogging::full)
        auditLogWrite(nlMsgTextW(1661, fmGetRealFsName(directory_), directory_.hl, directory_.ll));
    return {};
}

// Its class has no copy group for backups any more. What the server has is kept under the
// default class, or for the grace period.
Rc IncrementalWalk::rebindFromLostGroup(const attrib_t& attrib, const ServerObject& server) {
    const PolicySetPtr policy = ctx_.session->policy->psqGetPolicySet();
    if (!policy || server.attrib->mcNum == 0) return {};
    const bool hasDefault = policy->defaultClass && policy->defaultClass->backup;
    const std::uint32_t target = hasDefault ? policy->defaultClassNumber : policy->graceClassNumber;
    if (server.attrib->mcNum == target) return {};
    return ctx_.list.tlRebindObj(directory_, attrib, target);
}

// --- What is gone from the client ---

Rc IncrementalWalk::gone(const DirFile& file) {
    return baNameMatchesOperand(file.name()) ? expire(file.name(), file.attrib) : Rc();
}

Rc IncrementalWalk::gone(const DirNode& directory) {
    if (!spec_.subdirs) {
        if (!baNameMatchesOperand(directory.name())) return {};  // it was not looked for
        fileSpec_t here = directory_;
        here.hl = directory_.hl.str().append(directory.name());
        const auto lock = ctx_.list.tlLockSessionTimed();
        if (const Rc rc = keeper_.run([&] { return inventory_.loadBelow(here); }); rc.failed()) return rc;
    }
    if (const Rc rc = baExpireServerDir(directory); rc.failed()) return rc;
    if (!directory.attrib() || !baNameMatchesOperand(directory.name())) return {};
    return expire(directory.name(), *directory.attrib());
}

// All that is below it, also when only directories are compared: later backups don't look for
// files in a directory that is gone.
Rc IncrementalWalk::baExpireServerDir(const DirNode& directory) {
    const SharedText path = directory_.hl;
    directory_.hl = path.str().append(directory.name());
    DirNode* node = nullptr;
    Rc rc = inventory_.findDirectory(directory_, {}, node);
    if (rc.ok() && node) {
        for (const DirFilePtr& file : node->files())
            if (rc.ok()) rc = expire(file->name(), file->attrib);
        inventory_.leaveDirectory(*node);
        for (const DirNodePtr& below : node->directories()) {
            if (rc.ok()) rc = baExpireServerDir(*below);
            if (rc.ok() && below->attrib()) rc = expire(below->name(), *below->attrib());
        }
    }
    directory_.hl = path;
    return rc;
}

Rc IncrementalWalk::expire(std::u16string_view name, const attrib_t& attrib) {
    if (ctx_.controller.bacIsAborted()) return rc::abortedByUser;
    directory_.ll = name;
    if (objectType::isDirectory(attrib.type)) folders_.forget(directory_);
    constexpr std::uint32_t inexact = attribFlag::legacyDependent | attribFlag::unknownFormat;
    if (attrib.client != 1 || attrib.flags & inexact)  // the record would not go back as it came
        return ctx_.list.tlBackObj(AddCode::expire, spec_, attrib, directory_);
    // Who brings an image to a later day deletes what was deleted, not what backups leave out by now.
    attrib_t last = attrib;
    last.flags2 |= isHere(attrib) ? attribFlag2::wasLeftOut : attribFlag2::wasMissing;
    return ctx_.list.tlBackObj(AddCode::expire, spec_, last, directory_);
}

// Something else of this name is no such object.
bool IncrementalWalk::isHere(const attrib_t& attrib) const {
    DirectoryEntry entry;
    const DWORD error = fioReadEntry(directory_, entry);
    if (error)
        return error != ERROR_FILE_NOT_FOUND && error != ERROR_PATH_NOT_FOUND && error != ERROR_DIRECTORY;
    const auto kindOf = [](std::uint32_t attributes) {
        return attributes & (FILE_ATTRIBUTE_DIRECTORY | FILE_ATTRIBUTE_REPARSE_POINT);
    };
    return kindOf(entry.attributes) == kindOf(attrib.dep.dwFileAttributes);
}

}  // namespace

Rc baIncremental(baProducerCtx& ctx, baSpec& spec) {
    return IncrementalWalk(ctx, spec).baIncremental();
}

Rc baIncrementalOf(baProducerCtx& ctx, baSpec& spec, std::span<const ChangedObject> changes) {
    return IncrementalWalk(ctx, spec, changes).baIncremental();
}

}  // namespace zar
