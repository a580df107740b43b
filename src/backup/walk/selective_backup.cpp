// The walks that don't ask the server what it has.

#include <optional>
#include <set>
#include <string>

#include "backup/groups/group_request.h"
#include "backup/sending/send_decisions.h"
#include "backup/transactions/producer_context.h"
#include "backup/walk/backup_walks.h"
#include "backup/walk/known_objects.h"
#include "backup/walk/operand_walk.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/attributes/attribute_comparison.h"

namespace zar {
namespace {

// Types without a case of their own count as selective.
OperationKind kindOf(RequestType type) {
    switch (type) {
        case RequestType::incrByDate:
            return OperationKind::incremental;
        case RequestType::groupSelective:
            return OperationKind::group;
        case RequestType::groupList:
            return OperationKind::groupLast;
        default:
            return OperationKind::selective;
    }
}

// Queues what the walk meets without comparing it with a version at the server. compareAlone()
// first sorts out what is unusable, unwanted or left out, then clears away what may stand in the
// way under the same name, and only then queues the object.
class UncomparedWalk final : public OperandWalk {
public:
    UncomparedWalk(baProducerCtx& ctx, baSpec& spec) : OperandWalk(ctx, spec, kindOf(spec.opType)) {}
    Rc backUp() { return run(ListKind::backup); }

private:
    Rc prepare() override {
        traceMsg(TR_INCR, 21807, kindOf(spec_.opType));
        sendMissingParents(spec_.solveSparse);
        return {};
    }
    Rc queueMigrated(const fileSpec_t& stub, DirEntry& entry) override { return baQueueObject(stub, entry); }
    Rc compareAlone(const fileSpec_t& object, DirEntry& entry) override {
        Rc rc;
        if (isUnusable(object, entry, rc)) {
            traceMsg(TR_ERROR, 21963, entry.name, entry.attrib.type);
            return rc;
        }
        if (rc = inspect(object, entry.attrib); rc.failed()) return rc;
        // Dates count for incrByDate alone. The other types want each object that matches the
        // operand.
        const bool isWanted = spec_.opType != RequestType::incrByDate || isNew(entry);
        if (!isWanted || !baNameMatchesOperand(entry.name) || migrated_.leavesOut(object, entry.attrib)) {
            traceMsg(TR_INCR, 21964, entry.name, entry.attrib.type);
            return {};
        }
        if (isWithoutDisk(object, entry)) return {};
        // When this fails the object is put off and not queued.
        if (psIsParvexStubFile(entry.attrib))
            if (rc = migrated_.psParvexTor(object); rc.failed()) return putOff(object, rc);
        // This has to be done before the object is queued. When the folder stays, the object is
        // passed over and rc tells success.
        if (mayBeOther(object, entry))
            if (rc = giveUpOther(object, entry); rc.failed() || staysFolder(object)) return rc;
        if (rc = baQueueObject(object, entry); rc.failed())
            traceMsg(TR_ERROR, 21965, rc, "Backup", object.fs, object.hl, object.ll);
        return rc;
    }

    // Whether the server may have something else by this name: the folders that it has beside one tell.
    bool mayBeOther(const fileSpec_t& object, const DirEntry& entry) {
        if (groupToJoin(spec_)) return false;
        // The answer serves all objects that follow with the same path. foldersIn_ begins without
        // a value, so the first object asks even when its path is empty.
        if (foldersIn_ != object.hl.view()) {
            foldersIn_ = object.hl.str();
            folders_.clear();
            (void)forEachAtServer(
                directoryIn(object, {}), [this](const BackupObject& folder) { folders_.emplace(folder.ll); },
                ObjType::directory);
        }
        // A file here and a folder there differ, and so do a folder here and no folder there: the
        // server may then have a file of that name. A folder on both sides is no conflict.
        return folders_.contains(object.ll.str()) != entry.isDirectory();
    }

    bool isNew(const DirEntry& entry) const {
        const CopyGroup* const group = copyGroupOf(entry.attrib, AddCodeRow::Group::backup);
        // Without a copy group an object is not new, whatever its dates say.
        if (!group) return false;
        // One reason is enough: an absolute request, a group that copies regardless of change, a
        // date after dateSince, or a change time after the image was taken.
        return spec_.absolute || copiesAlways(*group) || fioIsNewer(entry.attrib, spec_.dateSince) ||
               (image_ && entry.changeTime > image_->taken);  // it may have come with an old date
    }
    const KnownObjects* const image_ = spec_.extras.find<KnownObjects>();
    std::optional<std::u16string> foldersIn_;
    std::set<std::u16string> folders_;  // that the server has in there
};

}  // namespace

// Does the same as baSelective(): the opType of the request makes the difference.
Rc baPartIncremental(baProducerCtx& ctx, baSpec& spec) {
    return UncomparedWalk(ctx, spec).backUp();
}

Rc baSelective(baProducerCtx& ctx, baSpec& spec) {
    return UncomparedWalk(ctx, spec).backUp();
}

}  // namespace zar
