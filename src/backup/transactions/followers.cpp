#include "backup/transactions/followers.h"

#include "backup/transactions/consumer_context.h"
#include "base/files/log_file.h"
#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "filedata/attributes/attribute_comparison.h"
#include "filedata/attributes/attribute_reading.h"
#include "filedata/codes.h"
#include "filedata/object_access.h"
#include "localdb/node_replication_table.h"
#include "object/file_names.h"
#include "platform/names/path_map.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "settings/client_options.h"
#include "system/paths/path_parsing.h"
#include "verbs/file_space_verbs.h"

namespace zar {
namespace {

using NodeReplicationTable::DataType;

struct StoreDate {
    dsDate date;
};

DataType dataTypeOf(const txnSpec& spec) {
    return spec.listKind == ListKind::archive ? DataType::archive : DataType::backup;
}

}  // namespace

void ArchivedFileRemover::committed(txnConCtx&, const funcSpecInfo&, const TxnItem& item, BackupEvent& news) {
    if (!rowOf(item.kind).deletesLocal) return;
    fileSpec_t live = item.fileSpec;  // also when its snapshot was read
    fmSetSpecUseVolAlias(live, false);
    attrib_t now;
    Rc rc = item.changedWhileRead ? rc::fileChanging : fioGetAttrib(live, now);
    // A link that was archived as its file: the file is what may have changed, and the link goes.
    if (rc.ok() && now.dep.bVolMountPoint && !item.attrib.dep.bVolMountPoint)
        rc = fioGetAttrib(item.fileSpec, now);
    now.dep.hardLinksHash = item.attrib.dep.hardLinksHash;  // its other names may be removed already
    if (rc.ok() && fioCmpAttribs(item.attrib, now) != AttribChange::equal) rc = rc::fileChanging;
    if (rc.ok()) rc = fioDelete(live);
    if (rc.failed()) {
        constexpr MessageNumber leftOut = 1413;
        const std::u16string text =
            formatText(u"%s was archived, but stays here: %s.", typedPathOf(fmGetFullName(live)),
                       rc == rc::fileChanging ? u"it has changed since" : u"it can't be deleted");
        (void)errorLogWrite(text);
        nlOutputMsg(Severity::W, text);
        raiseGlobalRC(leftOut);
    }
    news.localDelete = rc;
}

Rc StoreDateKeeper::beforeVote(txnConCtx& ctx, txnSpec& spec) {
    if (!ctx.options->failOverMode || !sessTestFuncMap(*ctx.session, ServerFunction::version7_1)) return {};
    const dsDate now = spec.extras.get<StoreDate>().date = dateGetCurrent();
    return cuFSUpdEnhanced(*ctx.session, {.fsID = spec.fsValue,
                                          .actions = static_cast<std::uint64_t>(dataTypeOf(spec)),
                                          .dateTimeStamp = now,
                                          .ownTransaction = false});
}

void StoreDateKeeper::afterCommit(txnConCtx& ctx, const txnSpec& spec) {
    const SessionAttributes& session = ctx.session->attr;
    if (const auto* const stored = spec.extras.find<StoreDate>())
        (void)NodeReplicationTable::setLastStoreDate(
            dataTypeOf(spec), fmGetRealFsName(spec.funcSpec->request.fileSpec), session.primaryServerName,
            session.names.node(), stored->date);
}

}  // namespace zar
