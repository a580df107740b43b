#include "backup/sending/stream_packer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "backup/sending/chunk_packer.h"
#include "backup/sending/sealed_packer.h"
#include "base/codes.h"
#include "base/trace/instrumentation.h"
#include "status/codes.h"

namespace zar {

Rc StreamPacker::pack() {
    if (travelsInChunks(item_, rules_) || (item_.mostlyHoles && rules_.marker.markerProtocol)) {
        // For a small file it takes longer to call them than to do without.
        constexpr std::uint64_t worthHelp = 1 << 20;
        Crew* const helpers = item_.attrib.fileSize < worthHelp ? nullptr : verbs_.helpers();
        ChunkReader reader(rules_, tools_, item_, source_, helpers);
        return ChunkPacker(tools_, item_, reader, verbs_, bytes_).pack();
    }
    if (item_.encryption.sealed) return SealedPacker(rules_, tools_, item_, source_, verbs_, bytes_).pack();
    Rc rc;
    cipher_ = tools_.cipherFor(item_, rc);
    if (rc.failed()) return rc;
    return item_.compress || cipher_ ? packTransformed() : packPlain();
}

// --- Parts ---

// True when what was read last begins a part.
bool StreamPacker::partBegins() {
    const bool isFirst = !std::exchange(begun_, true);
    return isFirst || (marker_.markerProtocol && (marker_.metadataMarker || marker_.dataMarker));
}

// --- Plain data: from the object straight into the verb ---

Rc StreamPacker::packPlain() {
    while (true) {
        std::span<std::uint8_t> room;
        if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
        // Only a read tells that a part begins; the header stands in front of its bytes.
        const bool mayBegin =
            !begun_ || (marker_.markerProtocol && marker_.part == sendMarkerState::Part::metadata);
        const std::size_t reserved = mayBegin ? dataHeaderSize : 0;
        std::size_t count = 0;
        const Rc rc = read(room.subspan(reserved), count);
        if (rc == rc::finished) return {};
        if (rc.failed()) return rc;

        if (partBegins()) {
            putHeader(room);
            verbs_.add(dataHeaderSize);
            if (const Rc told = verbs_.sendMarker(marker_); told.failed()) return told;
        } else if (reserved != 0) {
            std::memmove(room.data(), room.data() + reserved, count);
        }
        verbs_.add(count);
        bytes_.read = bytes_.sent += count;
        if (const Rc sent = verbs_.SendVerb(); sent.failed()) return sent;
    }
}

// --- Compressed and enciphered data ---

Rc StreamPacker::packTransformed() {
    // Small objects are content with small areas.
    const auto areaSize = static_cast<std::size_t>(
        std::clamp<std::uint64_t>(fioCalcStreamSize(item_.attrib), 1024, blockSize()));
    const std::span<std::uint8_t> input = tools_.inputArea(areaSize);
    if (item_.compress && cipher_) compressed_ = tools_.outputArea(areaSize);
    while (true) {
        std::size_t count = 0;
        const Rc rc = read(input, count);
        if (rc == rc::finished) return endPart(true);
        if (rc.failed()) return rc;
        if (const Rc wanted = verbs_.goOn(count); wanted.failed()) return wanted;

        if (partBegins()) {
            if (const Rc ended = endPart(false); ended.failed()) return ended;
            if (const Rc told = verbs_.sendMarker(marker_); told.failed()) return told;
            part_ = {.open = true};
            if (const Rc begun = beginPart(item_.compress); begun.failed()) return begun;
        }
        block_ = input.first(count);
        bytes_.read += count;
        part_.read += count;
        if (const Rc put = this->put(block_); put.failed()) return put;
    }
}

Rc StreamPacker::beginPart(bool compressed) {
    part_.compressed = compressed;
    if (compressed) tools_.compressor().init();
    if (cipher_) {
        const Secret& key = item_.encryption.transparent ? rules_.serversKey : item_.encryption.key;
        if (const Rc rc = cipher_->encDataInit(CipherMode::encrypt, key); rc.failed()) return rc;
    }
    std::span<std::uint8_t> room;
    if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
    putHeader(room);
    verbs_.add(dataHeaderSize);
    return {};
}

// An empty input ends the streams of a part. Once the next part was read, this one can't
// begin again.
Rc StreamPacker::endPart(bool isLast) {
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

Rc StreamPacker::put(ByteView bytes) {
    if (!part_.compressed) return encipher(Piece::more, bytes);
    const Rc rc = compress(bytes);
    return rc == rc::grewCompressed ? goOnUncompressed() : rc;
}

bool StreamPacker::hasGrown() const {
    const bool canGoOn = part_.sent || (part_.mayBeginAgain && part_.read == block_.size());
    return part_.compressed && !rules_.compressAlways && canGoOn && part_.produced > part_.read;
}

// While nothing of the part is on its way, it begins again as it was read. Else the whole
// object is to be sent again.
Rc StreamPacker::goOnUncompressed() {
    if (part_.sent) return rc::grewCompressed;
    verbs_.dropFilled();
    if (const Rc rc = beginPart(false); rc.failed()) return rc;
    return encipher(Piece::more, block_);
}

Rc StreamPacker::compress(ByteView bytes) {
    const InstrInterval timed(InstrCategory::compression);
    const bool last = bytes.empty();
    while (true) {
        std::span<std::uint8_t> room;
        if (!compressed_.empty())
            room = compressed_;
        else if (const Rc rc = verbs_.getRoom(room); rc.failed())
            return rc;
        const std::span<std::uint8_t> all = room;
        const CmStatus status = tools_.compressor().process(bytes, room);
        const std::size_t produced = all.size() - room.size();
        part_.produced += produced;
        if (compressed_.empty())
            verbs_.add(produced);
        else if (const Rc rc = encipher(Piece::more, all.first(produced)); rc.failed())
            return rc;
        if (status == CmStatus::finished || (status == CmStatus::needInput && !last)) return {};
        if (status == CmStatus::outputFull && compressed_.empty())
            if (const Rc rc = sendVerb(); rc.failed()) return rc;
    }
}

// Copies what needs no cipher.
Rc StreamPacker::encipher(Piece piece, ByteView bytes) {
    const InstrInterval timed(InstrCategory::encryption);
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

Rc StreamPacker::sendVerb() {
    if (hasGrown()) return rc::grewCompressed;
    part_.sent = true;
    bytes_.sent += verbs_.filled();
    return verbs_.SendVerb();
}

}  // namespace zar
