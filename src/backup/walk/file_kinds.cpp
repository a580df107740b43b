// Files are kinds like all others. What the base class does, is what files do.
#include "backup/walk/file_kinds.h"

#include "backup/groups/component_files.h"
#include "backup/groups/grouped_files.h"
#include "backup/transactions/commit_loop.h"
#include "backup/transactions/followers.h"
#include "backup/walk/backup_walks.h"
#include "base/codes.h"
#include "base/current.h"
#include "base/trace/trace.h"
#include "verbs/backup_updates.h"

namespace zar {
namespace {

// The tables of BackupKinds hold plain pointers to these, so they have to outlive each table; here
// they last as long as the program.
FileKind incremental(baIncremental), byDate(baPartIncremental), selective(baSelective);
GroupedFileKind groupedIncremental(baIncremental), groupedSelective(baSelective);
ComponentFileKind components;
ArchivedFileRemover archivedFiles;
StoreDateKeeper storeDates;

}  // namespace

// Maps each type of request to the kind that serves it. groupSelective and groupList share one
// object, so state kept in it would be common to both.
BackupKinds::BackupKinds()
    : kinds{{RequestType::incremental, &incremental},
            {RequestType::incrByDate, &byDate},
            {RequestType::selective, &selective},
            {RequestType::groupIncremental, &groupedIncremental},
            {RequestType::groupSelective, &groupedSelective},
            {RequestType::groupList, &groupedSelective},
            {RequestType::vssGroup, &components}},
      followers{&archivedFiles, &storeDates} {}

const BackupKinds& backupKinds() {
    // Made at the first call, and used whenever nobody has made another table current.
    static const BackupKinds filesAlone;
    const BackupKinds* const joined = current<BackupKinds>();
    return joined ? *joined : filesAlone;
}

// Null for a type that the current table does not hold, so callers have to check.
BackupKind* kindOf(RequestType type) {
    const auto& kinds = backupKinds().kinds;
    const auto found = kinds.find(type);
    return found == kinds.end() ? nullptr : found->second;
}

// Class, copy group and mount wait come from the queued item; names, type and object info come
// from the header.
BackupInsert insertOf(const TxnItem& item, const ObjectHeader& header) {
    return {.spec = header.names,
            .objType = header.type,
            .mgmtClass = item.attrib.mcNum,
            .copyGroup = item.attrib.cgNum,
            .objInfo = header.objInfo,
            .sizeEstimate = header.sizeEstimate,
            .mountWait = item.mountWait,
            .recogToken = header.recogToken};
}

Rc BackupKind::send(txnConCtx& ctx, txnSpec& spec) {
    return tlFlushTxnSpec(ctx, spec);
}

// The kind of the item decides which verb goes out, by its row in the table of codes. A row with
// another verb than the four below sends nothing: it is traced and ends as a system error.
Rc BackupKind::tellServer(const SendContext& context, TxnItem& item, const ObjectHeader& header) {
    using Verb = AddCodeRow::Verb;
    SessionObject& session = *context.session;
    const std::uint32_t copyGroup = item.attrib.cgNum;
    switch (rowOf(item.kind).verb) {
        case Verb::backIns:
            return cuBackIns(session, insertOf(item, header));
        case Verb::backUpd:
            return cuBackUpd(session, {.spec = header.names,
                                       .objType = header.type,
                                       .copyGroup = copyGroup,
                                       .owner = u"",
                                       .objInfo = header.objInfo});
        case Verb::backDel:
            return cuBackDel(session, header.names, header.type, copyGroup);
        case Verb::backRebind:
            return cuBackRebind(session, header.names, header.type, copyGroup, item.newMgmtClass);
        default:
            ZAR_TRACE(TR_TXN, "Nobody sends objects of kind %d here.", static_cast<int>(item.kind));
            return rc::systemError;
    }
}

// Handles the request without a walk over directories: it is marked as done at once, its list is
// begun, and the outcome of the single object is that of the request.
Rc walkAsOneObject(baProducerCtx& ctx, baSpec& spec, AddCode code, ListKind list) {
    spec.requestDone = true;
    ctx.list.tlBegin(spec, list);
    return ctx.list.tlBackImage(code);
}

}  // namespace zar
