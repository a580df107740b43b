#include "backup/file_data_sender.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "backup/sent_attributes.h"
#include "base/messages.h"
#include "base/trace.h"
#include "filedata/attribute_comparison.h"
#include "filedata/attribute_reading.h"
#include "object/file_names.h"
#include "session/session_functions.h"
#include "system/hard_links.h"
#include "verbs/backup_inserts.h"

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
    if (const Rc rc = createCipher(); rc.failed()) return rc;
    if (ready_) return {};
    findOtherNames(item_);
    return source_.open(item_);
}

Rc FileDataSender::SendFileData() {
    marker_ = markerFor(*context_.session);
    const Rc sent = sendStream();
    if (ready_) return sent;
    bool changed = false;
    const Rc closed = source_.close(item_, changed);
    if (sent.failed()) return sent;
    if (closed.failed()) return closed;
    ZAR_TRACE(TR_COMPRESS, "'%s': %llu bytes read, %llu sent\n", fmGetFullName(item_.fileSpec),
              item_.bytesRead, item_.bytesSent);
    return changed ? settleChange() : Rc();
}

sendMarkerState FileDataSender::markerFor(SessionObject& session) {
    sendMarkerState marker;
    marker.markerProtocol =
        sessTestFuncMap(session, ServerFunction::streamMarkers) && !testFlag(TEST_DISABLESTREAMPROTOCOL);
    return marker;
}

Rc FileDataSender::createCipher() {
    if (!item_.encryption.on()) return {};
    Rc rc;
    cipher_ = new_Crypto(static_cast<std::uint8_t>(item_.encryption.algorithm), rc);
    return rc;
}

Rc FileDataSender::sendStream() {
    return item_.compress || cipher_ ? TransformedFileSend() : UncompressedFileSend();
}

// A file that changed is sent again, with the attributes that it has now.
Rc FileDataSender::settleChange() {
    const fileSpec_t& spec = item_.fileSpec;
    const std::uint64_t sizeBefore = item_.attrib.fileSize;
    const Rc rc = rereadAttributes(spec, item_.attrib);
    if (rc == rc::notFound || rc == rc::pathNotFound) return rc::readFailed;
    if (rc.failed()) return rc;
    ZAR_TRACE(TR_GENERAL, "SendFileData: File has changed, returning RC_FILE_CHANGING for file: %s\n",
              fmGetFullName(spec));
    if (item_.serialization == Serialization::sharedStatic && item_.attrib.fileSize < sizeBefore)
        (void)nlMsgTextLog(1829, fmGetRealFullName(spec));
    return rc::fileChanging;
}

// --- Parts ---

// True when what was read last begins a part.
bool FileDataSender::partBegins() {
    if (!marker_.markerProtocol) return !std::exchange(begun_, true);
    return marker_.metadataMarker || marker_.dataMarker;
}

void FileDataSender::putHeader(std::span<std::uint8_t> room) const {
    constexpr std::uint8_t magic = 0x80, version = 5, build = 44, modification = 0;
    ByteWriter header(room);
    header.u8(magic);
    header.u8(version);
    header.u8(part_.compressed);
    header.u8(cipher_ ? cipher_->getAlgorithm() : std::uint8_t{0});
    header.u8(build);
    header.u8(modification);
    header.u32(cipher_ ? cipher_->getVerifyLen() : 0);
    header.u8(0);
}

// --- Plain data: from the object straight into the verb ---

Rc FileDataSender::UncompressedFileSend() {
    while (true) {
        std::span<std::uint8_t> room;
        if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
        // Only a read tells that a part begins; the header stands in front of its bytes.
        const bool mayBegin = marker_.markerProtocol ? marker_.part != sendMarkerState::Part::data : !begun_;
        const std::size_t reserved = mayBegin ? headerSize : 0;
        std::size_t count = 0;
        const Rc rc = read(room.subspan(reserved), count);
        if (rc == rc::finished) return {};
        if (rc.failed()) return rc;

        if (partBegins()) {
            putHeader(room);
            verbs_.add(headerSize);
            if (const Rc told = cuSendMarker(*context_.session, marker_); told.failed()) return told;
        } else if (reserved != 0) {
            std::memmove(room.data(), room.data() + reserved, count);
        }
        verbs_.add(count);
        item_.bytesRead = item_.bytesSent += count;
        if (const Rc sent = verbs_.SendVerb(); sent.failed()) return sent;
    }
}

// --- Compressed and enciphered data ---

Rc FileDataSender::TransformedFileSend() {
    // Small objects are content with small areas.
    areaSize_ = static_cast<std::size_t>(
        std::clamp<std::uint64_t>(fioCalcStreamSize(item_.attrib), 1024, blockSize()));
    input_ = std::make_unique_for_overwrite<std::uint8_t[]>(areaSize_);
    if (item_.compress) compressor_ = std::make_unique<cmCompressObj>();
    if (item_.compress && cipher_) compressed_ = std::make_unique_for_overwrite<std::uint8_t[]>(areaSize_);
    while (true) {
        std::size_t count = 0;
        const Rc rc = read({input_.get(), areaSize_}, count);
        if (rc == rc::finished) return endPart(true);
        if (rc.failed()) return rc;
        const Rc answer = context_.tasklet.ccMsgTimer({.kind = Transfer::Kind::fileRead, .bytes = count});
        if (answer != rc::proceed) return answer;
        // What shrinks much is long on its way to the next verb.
        if (const Rc confirmed = context_.confirm.confirmWhenDue(*context_.session); confirmed.failed())
            return confirmed;

        if (partBegins()) {
            if (const Rc ended = endPart(false); ended.failed()) return ended;
            if (const Rc told = cuSendMarker(*context_.session, marker_); told.failed()) return told;
            part_ = {.open = true};
            if (const Rc begun = beginPart(item_.compress); begun.failed()) return begun;
        }
        block_ = {input_.get(), count};
        item_.bytesRead += count;
        part_.read += count;
        if (const Rc put = this->put(block_); put.failed()) return put;
    }
}

Rc FileDataSender::beginPart(bool compressed) {
    part_.compressed = compressed;
    if (compressed) compressor_->init();
    if (cipher_) {
        const Secret& key =
            item_.encryption.transparent ? context_.session->attr.generatedKeyPassword : item_.encryption.key;
        if (const Rc rc = cipher_->encDataInit(CipherMode::encrypt, key); rc.failed()) return rc;
    }
    std::span<std::uint8_t> room;
    if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
    putHeader(room);
    verbs_.add(headerSize);
    return {};
}

// An empty input ends the streams of a part. Once the next part was read, this one can't
// begin again.
Rc FileDataSender::endPart(bool isLast) {
    if (!part_.open) return {};
    part_.mayBeginAgain = isLast;
    if (part_.compressed) {
        const Rc rc = compress({});
        if (rc == rc::grewCompressed || (rc.ok() && hasGrown())) {
            if (const Rc again = goOnUncompressed(); again.failed()) return again;
        } else if (rc.failed()) {
            return rc;
        }
    }
    if (cipher_) {
        if (const Rc rc = encipher(Piece::last, {}); rc.failed()) return rc;
        if (const Rc rc = cipher_->encDataTerm(); rc.failed()) return rc;
    }
    part_.open = false;
    return sendVerb();
}

Rc FileDataSender::put(ByteView bytes) {
    if (!part_.compressed) return encipher(Piece::more, bytes);
    const Rc rc = compress(bytes);
    return rc == rc::grewCompressed ? goOnUncompressed() : rc;
}

bool FileDataSender::hasGrown() const {
    const bool canGoOn = part_.sent || (part_.mayBeginAgain && part_.read == block_.size());
    return part_.compressed && !context_.compressAlways && canGoOn && part_.produced > part_.read;
}

// While nothing of the part is on its way, it begins again as it was read. Else the whole
// object is to be sent again.
Rc FileDataSender::goOnUncompressed() {
    if (part_.sent) return rc::grewCompressed;
    verbs_.dropFilled();
    if (const Rc rc = beginPart(false); rc.failed()) return rc;
    return encipher(Piece::more, block_);
}

Rc FileDataSender::compress(ByteView bytes) {
    const bool last = bytes.empty();
    while (true) {
        std::span<std::uint8_t> room;
        if (compressed_)
            room = {compressed_.get(), areaSize_};
        else if (const Rc rc = verbs_.getRoom(room); rc.failed())
            return rc;
        const std::span<std::uint8_t> all = room;
        const CmStatus status = compressor_->process(bytes, room);
        const std::size_t produced = all.size() - room.size();
        part_.produced += produced;
        if (!compressed_)
            verbs_.add(produced);
        else if (const Rc rc = encipher(Piece::more, all.first(produced)); rc.failed())
            return rc;
        if (status == CmStatus::finished || (status == CmStatus::needInput && !last)) return {};
        if (status == CmStatus::outputFull && !compressed_)
            if (const Rc rc = sendVerb(); rc.failed()) return rc;
    }
}

// Copies what needs no cipher.
Rc FileDataSender::encipher(Piece piece, ByteView bytes) {
    constexpr std::size_t around = 2 * largestCipherBlock;
    while (true) {
        std::span<std::uint8_t> room;
        if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
        if (room.size() <= around) {
            if (const Rc rc = sendVerb(); rc.failed()) return rc;
            continue;
        }
        const ByteView some = bytes.first(std::min(bytes.size(), room.size() - around));
        bytes = bytes.subspan(some.size());
        std::size_t written = some.size();
        if (!cipher_)
            std::copy(some.begin(), some.end(), room.begin());
        else if (const Rc rc = cipher_->encData(piece, some, room, written); rc.failed())
            return rc;
        verbs_.add(written);
        if (bytes.empty()) return {};
    }
}

Rc FileDataSender::sendVerb() {
    if (hasGrown()) return rc::grewCompressed;
    part_.sent = true;
    item_.bytesSent += verbs_.filled();
    return verbs_.SendVerb();
}

}  // namespace zar
