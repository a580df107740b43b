#include "backup/sending/send_object.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "backup/backup_kind.h"
#include "backup/sending/data_verbs.h"
#include "backup/sending/object_source.h"
#include "backup/sending/packing_tools.h"
#include "backup/sending/send_decisions.h"
#include "backup/sending/sent_attributes.h"
#include "backup/sending/stream_packer.h"
#include "backup/walk/migrated_files.h"
#include "backup/walk/open_databases.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "localdb/codes.h"
#include "object/file_names.h"
#include "reduction/subfile/delta_object.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "verbs/backup_inserts.h"
#include "verbs/backup_updates.h"
#include "verbs/network_attributes.h"
#include "verbs/server_names.h"

namespace zar {
namespace {

// An object's data on its way to the server: what was made ready before its turn, or what is read now.
class FileDataSender {
public:
    FileDataSender(const SendContext& context, TxnItem& item, DataAhead ahead);

    // A file that is read at its turn may have changed since the walk.
    bool readsFile() const { return !ready_ && !own_; }
    // Before the server hears of the object: one that can't be opened costs no transaction.
    Rc open();
    // The result is that of sdSendObj. Fills the byte counts of the item.
    Rc SendFileData();

private:
    Rc openSource();
    ObjectSource& source() { return own_ ? *own_ : begun_ ? begun_->source() : file_; }

    const SendContext& context_;
    TxnItem& item_;
    std::unique_ptr<ReadyData> ready_;
    std::unique_ptr<BegunFile> begun_;
    ToolBox::Lease tools_;
    const std::unique_ptr<ObjectSource> own_;  // of a kind that does not send files
    FileSource file_;
};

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
    if (verbs.chunkBytes() != 0) {
        // What deduplication has saved was not compressed away.
        item_.bytes.read -= std::min(item_.bytes.read, verbs.chunkBytes() - verbs.newBytes());
        item_.extras.get<TransferCounters>().dedup = {1, verbs.chunkBytes(), verbs.newBytes(),
                                                      item_.bytes.read, item_.bytes.sent};
    }
    if (ready_) return sent;
    bool changed = false;
    const Rc closed = source().close(item_, changed);
    if (sent.failed()) return sent;
    if (closed.failed()) return closed;
    ZAR_TRACE(TR_COMPRESS, "'%s': %llu bytes read, %llu sent\n", fmGetFullName(item_.fileSpec),
              item_.bytes.read, item_.bytes.sent);
    return changed ? source().settleChange(item_) : Rc();
}

bool isDirectory(const attrib_t& attrib) {
    return objectType::isDirectory(attrib.type) && !objectType::isForeignLink(attrib.type);
}

ObjType objTypeOf(const TxnItem& item) {
    constexpr std::uint8_t fileOrDirectory = 255;
    if (item.attrib.type == fileOrDirectory) return ObjType::filesAndDirs;
    if (isDirectory(item.attrib)) return ObjType::directory;
    if (rowOf(item.kind).objectType == 0) return ObjType::file;
    return static_cast<ObjType>(rowOf(item.kind).objectType);
}

// A file that was not read ahead may have changed since the walk. Found out only after the server has
// heard of the object, that would cost the whole transaction.
Rc refreshAttributes(const baSpec& request, TxnItem& item) {
    const auto* const databases = request.extras.find<OpenDatabases>();
    if (databases && (databases->isCopied(item) || OpenDatabases::isOne(item)) && databases->lead(item))
        return rereadAttributes(item.fileSpec, item.attrib);
    const bool mayChange =
        item.serialization != Serialization::none && item.serialization != Serialization::dynamic;
    const bool wanted = mayChange && !isDirectory(item.attrib) && fioCalcStreamSize(item.attrib) > 0 &&
                        item.kind != AddCode::backupMigrated;
    return wanted || testFlag(TEST_ENABLEGETFILSIZE) ? rereadAttributes(item.fileSpec, item.attrib) : Rc();
}

// What the server is told to expect, in whole kilobytes.
std::uint64_t sizeEstimateOf(const TxnItem& item) {
    constexpr std::uint64_t kilobyte = 1024, more = 102400;
    const std::uint64_t size = fioCalcStreamSize(item.attrib);
    if (size == 0 || testFlag(TEST_NODATA)) return 0;
    return (size + kilobyte) / kilobyte * kilobyte + (item.estimateExceeded ? more : 0);
}

// A directory that is gone again goes as the walk saw it, without what would have to be read. What
// lay in it may be on its way, and only in a directory that the server knows is it ever missed.
bool isGoneDirectory(Rc opened, const TxnItem& item) {
    return item.kind == AddCode::backupDirectory && (opened == rc::notFound || opened == rc::pathNotFound);
}
void leaveOutStreams(depAttrib_t& dep) {
    depAttrib_t seen;
    seen.dwFileAttributes = dep.dwFileAttributes;
    seen.DOW_wr_time = dep.DOW_wr_time;
    seen.DOW_wr_date = dep.DOW_wr_date;
    seen.ftCreationTime = dep.ftCreationTime;
    seen.ftLastAccessTime = dep.ftLastAccessTime;
    seen.ftLastWriteTime = dep.ftLastWriteTime;
    dep = std::move(seen);
}

// The server has the object by its old names, and gives it the new ones.
Rc renameAtServer(SessionObject& session, const TxnItem& item, const fileSpec_t& names) {
    const NewNames* const renamed = item.extras.find<NewNames>();
    if (!renamed) return {};
    const ObjectName from{names.hl, names.ll}, to{renamed->hl, renamed->ll};
    const ObjType type = objTypeOf(item);
    if (!renamed->force || !sessTestFuncMap(session, ServerFunction::version3_7_4))
        return cuBackRename(session, names.fsID, type, from, to, unicodeOf(names));
    return cuBackRenameEnhanced(session, {.fsID = names.fsID,
                                          .objType = type,
                                          .from = from,
                                          .to = to,
                                          .unicode = unicodeOf(names),
                                          .merge = 1});
}

Rc sendAlone(const SendContext& context, TxnItem& item, DataAhead ahead) {
    using Verb = AddCodeRow::Verb;
    const AddCodeRow& row = rowOf(item.kind);
    constexpr std::uint32_t whyItGoes = attribFlag2::wasMissing | attribFlag2::wasLeftOut;
    const bool describes = row.hasData || row.verb == Verb::backUpd || row.verb == Verb::archUpd ||
                           (row.verb == Verb::backDel && item.attrib.flags2 & whyItGoes);
    std::optional<FileDataSender> data;
    if (row.hasData) {
        data.emplace(context, item, std::move(ahead));
        if (data->readsFile())
            if (const Rc rc = refreshAttributes(context.funcSpec.request, item); rc.failed()) return rc;
    }
    StubToSend stub(item);
    if (row.hasData)
        if (const Rc rc = stub.psParvexSendItRecallCheck(context); rc.failed()) return rc;
    if (describes) markAttributes(item, travelsInChunks(item, context.packing));

    fileSpec_t names = item.fileSpec;
    ObjectHeader header{.names = names, .type = objTypeOf(item)};
    if (row.hasData) {
        header.sizeEstimate = sizeEstimateOf(item);
        const Rc opened = header.sizeEstimate != 0 ? data->open() : Rc();
        if (isGoneDirectory(opened, item)) {
            leaveOutStreams(item.attrib.dep);
            header.sizeEstimate = 0;
        } else if (opened.failed()) {
            return opened;
        }
        if (const auto* subfile = item.extras.find<SubfileState>(); subfile && subfile->sent) {
            header.recogToken = subfile->sent->token();
            if (subfile->sent->isDelta()) header.type = ObjType::delta;
        }
        if (stub.goesAlone()) header.type = ObjType::delta;
    }
    const std::vector<std::uint8_t> objInfo =
        describes ? objInfoOf(item.attrib, names) : std::vector<std::uint8_t>();
    header.objInfo = objInfo;
    const Rc told = context.kind.tellServer(context, item, header);
    item.verbSent = told.ok();
    if (told.failed()) return told;
    if (header.sizeEstimate != 0)
        if (const Rc rc = data->SendFileData(); rc.failed()) return rc;
    return renameAtServer(*context.session, item, names);
}

}  // namespace

Rc sdSendObj(const SendContext& context, TxnItem& item, DataAhead ahead) {
    const auto* const databases = context.funcSpec.request.extras.find<OpenDatabases>();
    if (databases && databases->isCopied(item)) ahead = {};
    if (const Rc rc = sendAlone(context, item, std::move(ahead)); rc.failed() || !databases) return rc;
    for (TxnItem& belongs : databases->restOf(item))
        if (const Rc rc = sendAlone(context, belongs, {}); rc.failed()) return rc;
    return {};
}

}  // namespace zar
