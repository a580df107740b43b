#include "backup/groups/grouped_files.h"

#include "backup/backup_controller.h"
#include "backup/groups/group_request.h"
#include "backup/groups/group_table.h"
#include "backup/sending/send_context.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "base/trace/trace.h"
#include "filedata/attributes/attribute_reading.h"
#include "object/file_names.h"

namespace zar {
namespace {

// Members are kept by the file spaces that they come from: a group in the request's for each.
Rc findGroupOf(baProducerCtx& ctx, const fileSpec_t& object, const GroupRequest& request,
               std::uint64_t& leader) {
    fileSpec_t top = object;
    top.hl = top.ll = SharedText();
    attrib_t attrib;
    if (const Rc rc = fioGetAttrib(top, attrib); rc.failed()) return rc;
    attrib.mcNum = request.vals.mgmtClass;
    attrib.cgNum = request.vals.copyGroup;
    fileSpec_t group;
    gtBuildGroupFileSpec(group, request.fsName, {}, fmGetRealFsName(object));
    group.fsID = request.mode;
    group.space.edit().fsCSType = object.space->fsCSType;
    const auto lock = ctx.list.tlLockSessionTimed();
    return gtCheckAddGroup(*ctx.session, *request.groups, group, attrib, leader);
}

}  // namespace

Rc GroupedFileKind::walk(baProducerCtx& ctx, baSpec& spec) {
    const auto* const group = spec.extras.find<GroupRequest>();
    if (!group || group->handle == 0) return FileKind::walk(ctx, spec);
    baSpec part = spec;
    GroupRequest& own = part.extras.get<GroupRequest>();
    std::uint64_t& leader = own.handle;
    if (group->groups) {
        if (const Rc rc = findGroupOf(ctx, spec.fileSpec, *group, leader); rc.failed()) return rc;
        const std::lock_guard lock(group->groups->mutex);
        const groupMemberRec* const prior =
            gtFindGroup(group->groups->prior, 0, fmGetRealFsName(spec.fileSpec));
        own.prior = prior ? prior->id : 0;
    }
    part.fileSpec.space.edit().origFsName = group->fsName;
    part.fileSpec.fsID = group->mode;
    ctx.list.tlSetGroup(leader);
    const Rc rc = FileKind::walk(ctx, part);
    ctx.list.tlSetGroup(0);
    spec.requestDone = part.requestDone;
    return rc;
}

// Its members may have come from several file spaces.
Rc GroupedFileKind::tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) {
    if (rowOf(item.kind).verb != AddCodeRow::Verb::backIns)
        return FileKind::tellServer(context, item, header);
    BackupInsert insert = insertOf(item, header);
    insert.fsNameInPath = true;
    return cuBackIns(*context.session, insert);
}

Rc GroupedFileKind::complete(txnConCtx& ctx, funcSpecInfo& funcSpec) {
    const baSpec& request = funcSpec.request;
    const auto* const group = request.extras.find<GroupRequest>();
    if (!group || !group->list || !group->bindRoot || group->handle == 0 || funcSpec.failCount != 0)
        return {};
    baSpec list = baInitSpec(*group->list, RequestType::groupList);
    list.fileSpec.groupLeader = false;
    list.journaled = false;
    list.srvCorrTable = request.srvCorrTable;
    list.cliCorrTable = request.cliCorrTable;
    GroupRequest& ofList = list.extras.get<GroupRequest>();
    ofList = *group;
    ofList.list = nullptr;
    ZAR_TRACE(TR_TXN, "GroupPostProcess redriving %s%s%s with %llu", list.fileSpec.fs, list.fileSpec.hl,
              list.fileSpec.ll, group->handle);
    return ctx.controller.bacRequestHandler(list);
}

}  // namespace zar
