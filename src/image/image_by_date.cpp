#include "image/image_by_date.h"

#include "backup/request_preparation.h"
#include "filespace/server_corr_table.h"
#include "image/codes.h"

namespace zar {

Rc ImageByDate::prepare(baProducerCtx& ctx, baSpec& spec) {
    const ServerCorrEntryPtr atServer = spec.srvCorrTable->ctFindCorrItem(spec.fileSpec.fsID);
    if (atServer && atServer->backCompleteDate < atServer->backStartDate) return rc::notCompleted;
    if (atServer) spec.dateSince = beforeBackupOf(*atServer, *ctx.session);
    spec.opType = spec.dateSince.isZero() ? RequestType::image : RequestType::incrByDate;
    return kindOf(spec.opType)->prepare(ctx, spec);
}

}  // namespace zar
