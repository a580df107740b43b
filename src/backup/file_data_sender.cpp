/*
 * Sends one object's data, either what was read before its turn or straight from the source. open
 * has to come first, for sendNow relies on the tools that it borrows and the source that it opens.
 * Both ways fill the item's byte counts; a file that changed while it was read ends in
 * fileChanging.
 */
#include "backup/file_data_sender.h"

#include "backup/data_verbs.h"
#include "backup/sent_attributes.h"
#include "backup/stream_packer.h"
#include "base/messages.h"
#include "base/trace.h"
#include "object/file_names.h"
#include "system/hard_links.h"

namespace zar {

namespace {

// A file with several names travels with those that the walk has met, so that a restore
// makes one file of them again.
void findOtherNames(TxnItem& item) {
    if (item.attrib.dep.hardLinksHash == 0) return;
    NamesMet met;
    if (const Rc rc = psIsHardLink(item.fileSpec, met); rc.failed())
        ZAR_TRACE(TR_FILELINK, "'%s' is sent without its other names; rc=%d\n", fmGetFullName(item.fileSpec),
                  rc);
}

}  // namespace

Rc FileDataSender::open() {
    if (ready_) return {};
    tools_ = context_.tools.borrow();
    Rc rc;
    // Only the return code counts here: a key that can't be had stops the object before its source
    // is opened.
    static_cast<void>(tools_->cipherFor(item_, rc));  // it may not be there
    if (rc.failed()) return rc;
    findOtherNames(item_);
    return source_.open(item_);
}

Rc FileDataSender::SendFileData() {
    if (!ready_) return sendNow();
    item_.bytesRead = ready_->bytesRead();
    item_.bytesSent = ready_->bytesSent();
    SentVerbs verbs(context_);
    return ready_->sendBy(verbs);
}

Rc FileDataSender::sendNow() {
    SentVerbs verbs(context_);
    StreamPacker packer(context_.packing, *tools_, item_, source_, verbs);
    const Rc sent = packer.pack();
    item_.bytesRead = packer.bytesRead();
    item_.bytesSent = packer.bytesSent();
    bool changed = false;
    // Closed after a failed send, too, but then the error of sending is the one returned.
    const Rc closed = source_.close(item_, changed);
    if (sent.failed()) return sent;
    if (closed.failed()) return closed;
    ZAR_TRACE(TR_COMPRESS, "'%s': %llu bytes read, %llu sent\n", fmGetFullName(item_.fileSpec),
              item_.bytesRead, item_.bytesSent);
    return changed ? settleChange() : Rc();
}

// A file that changed is sent again, with the attributes that it has now.
Rc FileDataSender::settleChange() {
    const fileSpec_t& spec = item_.fileSpec;
    const std::uint64_t sizeBefore = item_.attrib.fileSize;
    const Rc rc = rereadAttributes(spec, item_.attrib);
    // A file that vanished meanwhile can't be sent again, so it counts as a failed read.
    if (rc == rc::notFound || rc == rc::pathNotFound) return rc::readFailed;
    if (rc.failed()) return rc;
    ZAR_TRACE(TR_GENERAL, "SendFileData: File has changed, returning RC_FILE_CHANGING for file: %s\n",
              fmGetFullName(spec));
    // Only a shrunken file is logged: 1000 bytes before and 900 now, not the other way round.
    if (item_.serialization == Serialization::sharedStatic && item_.attrib.fileSize < sizeBefore)
        (void)nlMsgTextLog(1829, fmGetRealFullName(spec));
    return rc::fileChanging;
}

}  // namespace zar
