// Files are kinds like all others. What the base class does, is what files do.
#include "backup/file_kinds.h"

#include "backup/sending/send_context.h"
#include "backup/transactions/commit_loop.h"
#include "backup/transactions/consumer_context.h"
#include "backup/transactions/producer_context.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "verbs/backup_updates.h"

namespace zar {

// Puts the policy numbers from the item's attributes beside the names and the information from the
// header. The header has to live until the verb is sent, as it does in tellServer, which hands the
// insert straight on.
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

// The verb comes from the table row of the item's kind. A new kind whose verb is not among these
// cases has to override this method, or its objects end in systemError.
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
            // The deletion itself has no room for why the object goes.
            if (!header.objInfo.empty())
                if (const Rc rc = cuBackUpd(session, {.spec = header.names,
                                                      .objType = header.type,
                                                      .copyGroup = copyGroup,
                                                      .objInfo = header.objInfo});
                    rc.failed())
                    return rc;
            // Reached only when the update before it went well or was not needed. If the update
            // fails, the object stays on the server rather than going without its reason.
            return cuBackDel(session, header.names, header.type, copyGroup);
        case Verb::backRebind:
            return cuBackRebind(session, header.names, header.type, copyGroup, item.newMgmtClass);
        default:
            ZAR_TRACE(TR_TXN, "Nobody sends objects of kind %d here.", static_cast<int>(item.kind));
            return rc::systemError;
    }
}

// For a kind that is one object and has no files to walk. The list is begun for this request
// before the object is added under the given code, and the result of adding it is that of the
// walk.
Rc walkAsOneObject(baProducerCtx& ctx, baSpec& spec, AddCode code, ListKind list) {
    spec.requestDone = true;
    ctx.list.tlBegin(spec, list);
    return ctx.list.tlBackImage(code);
}

}  // namespace zar
