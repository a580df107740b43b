#include "backup/sending/file_data_sender.h"

#include "backup/backup_kind.h"
#include "backup/sending/data_verbs.h"
#include "backup/sending/send_decisions.h"
#include "backup/sending/stream_packer.h"
#include "base/trace/trace.h"
#include "object/file_names.h"

namespace zar {

FileDataSender::FileDataSender(const SendContext& context, TxnItem& item, DataAhead ahead)
    : context_(context),
      item_(item),
      ready_(std::move(ahead.ready)),
      begun_(std::move(ahead.begun)),
      own_(ready_ ? nullptr : context.kind.sourceOf(item)),
      file_(context.packing.deltas) {}

Rc FileDataSender::open() {
    const Rc rc = ready_ ? Rc() : openSource();
    if (const std::shared_ptr<SentSubfile>& subfile = ready_ ? ready_->subfile() : file_.subfile();
        rc.ok() && subfile)
        item_.extras.get<SubfileState>().sent = subfile;
    return rc;
}

Rc FileDataSender::openSource() {
    if (begun_ && begun_->isStill(item_)) return {};
    begun_ = nullptr;
    tools_ = context_.tools.borrow();
    Rc rc;
    static_cast<void>(tools_->cipherFor(item_, rc));  // it may not be there
    if (rc.failed()) return rc;
    rc = source().open(item_);
    // The next backup compares what was sent with what is there then.
    if (rc.ok() && !own_ && file_.isOther(item_)) item_.attrib.dep.changeMark |= justChanged;
    return rc;
}

Rc FileDataSender::SendFileData() {
    SentVerbs verbs({context_.session, context_.confirm, context_.crew, context_.dedup, &context_.tasklet},
                    storagePoolOf(item_));
    const auto packNow = [&] {
        return StreamPacker(context_.packing, *tools_, item_, source(), verbs, item_.bytes).pack();
    };
    const Rc sent = ready_ ? ready_->sendBy(verbs) : begun_ ? begun_->sendBy(verbs, item_) : packNow();
    if (ready_) item_.bytes = {ready_->counts().read, verbs.sentBytes()};
    if (verbs.chunkBytes() != 0)  // what deduplication has saved
        item_.extras.get<TransferCounters>().dedup = {1, verbs.chunkBytes(), verbs.newBytes(),
                                                      item_.bytes.read, item_.bytes.sent};
    if (ready_) return sent;
    bool changed = false;
    const Rc closed = source().close(item_, changed);
    if (sent.failed()) return sent;
    if (closed.failed()) return closed;
    ZAR_TRACE(TR_COMPRESS, "'%s': %llu bytes read, %llu sent\n", fmGetFullName(item_.fileSpec),
              item_.bytes.read, item_.bytes.sent);
    return changed ? source().settleChange(item_) : Rc();
}

}  // namespace zar
