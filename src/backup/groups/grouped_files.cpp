#include "backup/groups/grouped_files.h"

#include "backup/backup_controller.h"
#include "backup/groups/group_request.h"
#include "base/trace.h"

namespace zar {

// Its members may have come from several file spaces.
Rc GroupedFileKind::tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) {
    if (rowOf(item.kind).verb != AddCodeRow::Verb::backIns)
        return FileKind::tellServer(context, item, header);
    BackupInsert insert = insertOf(context, item, header);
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
