/*
 * Turns the stored form of an object back into its content, taking bytes in pieces of whatever
 * size and handing the result to output_. An object consists of parts that are plain, compressed,
 * encrypted or a hole, or it is sealed as a whole; a header says which. begin() comes first, then
 * put() for the bytes and finish() at the end of a part, while beginPlain() and beginChunk() serve
 * data without such a header. Within put() the bytes pass takeHeader(), decrypt() and expand() in
 * this order. The expander and dataBuffer belong to restObj_, so one object at a time can be in
 * work.
 */
#include "restore/receiving/data_transformer.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/trace/instrumentation.h"
#include "base/trace/trace.h"
#include "base/zeros.h"
#include "filedata/codes.h"
#include "reduction/codes.h"
#include "reduction/sealing/sealed_names.h"
#include "restore/codes.h"
#include "verbs/packed_holes.h"

namespace zar {

// Set in the first byte, this bit announces a version byte and a longer header. Without it that
// single byte is the whole header, and a value other than 0 means compressed.
static constexpr std::uint8_t headerFollows = 0x80;
static constexpr std::size_t decryptedAtOnce = 1 << 16;  // stays in the cache until it is written

DataTransformer::DataTransformer(restoreObj& restObj, Output output)
    : restObj_(restObj), output_(std::move(output)), keys_(restObj) {}

void DataTransformer::begin(const restListEntry& entry, Secret ownKey, Expansion expansion) {
    // Has to come first, since it clears the key and sets the state that the lines below replace.
    // The cipher is not reset, so that the next object can go on with it. The entry is kept by
    // address and must stay where it is until the object is done.
    beginPlain();
    entry_ = &entry;
    hasParts_ = isWhole_ = wasReadable_ = false;
    expansion_ = expansion;
    ownKey_ = std::move(ownKey);
    expect_ = Expect::header;
}

void DataTransformer::beginPlain() {
    ownKey_.clear();
    expect_ = Expect::data;
    held_ = 0;
    compressed_ = expanding_ = encrypted_ = keyFound_ = sealed_ = false;
    expansion_ = Expansion::now;
}

// Whose backup the object is in. A set may be another computer's.
static std::u16string_view nodeOf(const restListEntry& entry) {
    const restoreSpec* const spec = entry.spec;
    const bool isFromSet = spec && spec->corrTable && spec->corrTable->ctGetVolumes();
    return spec && !isFromSet ? std::u16string_view(spec->nodeName) : std::u16string_view();
}

// --- Header ---

// Of the header that is being put together; its first bytes tell. 0 for an unknown version.
std::size_t DataTransformer::headerSize() const {
    // The answer grows with the bytes held: for 0x80 and 4 it is 1, then 2, then 11. An unknown
    // version gives 0, which ends the loop in takeHeader() and leaves the refusal to useHeader().
    if (held_ == 0 || !(header_[0] & headerFollows)) return 1;
    if (held_ == 1) return 2;
    switch (header_[1]) {
        case 2:
        case 3:
            return 10;
        case 4:
        case 5:
            return 11;
        case SealHeader::version:
            return SealHeader::size;
        case HoleHeader::version:
            return HoleHeader::size;
        default:
            return 0;
    }
}

Rc DataTransformer::takeHeader(ByteView& bytes) {
    // A header may be spread over several calls, so it is gathered byte by byte and held_ keeps
    // the count between them. What lies behind it stays in `bytes` for put().
    while (held_ < headerSize()) {
        if (bytes.empty()) return {};
        header_[held_++] = bytes.front();
        bytes = bytes.subspan(1);
    }
    const Rc rc = useHeader();
    // Set after useHeader(), because unseal() must still see whether another part came before.
    hasParts_ = true;
    held_ = 0;
    expect_ = Expect::data;
    return rc;
}

Rc DataTransformer::useHeader() {
    encrypted_ = keyFound_ = sealed_ = false;
    if (header_[0] & headerFollows && header_[1] == SealHeader::version) return unseal();
    if (header_[0] & headerFollows && header_[1] == HoleHeader::version) {
        compressed_ = false;
        wasReadable_ = true;
        // A hole is put out right here, from the length that follows the first two bytes of its
        // header.
        return putHole(ByteReader(ByteView(header_).subspan(2)).u64());
    }
    if (header_[0] & headerFollows) {
        if (headerSize() == 0) {
            ZAR_TRACE(TR_FDB, "invalid fdb version: %d\n", header_[1]);
            return rc::streamUnknown;
        }
        constexpr std::uint8_t notByLzw = 3;
        // Both 0 and 3 in this byte keep the part away from the expander.
        compressed_ = header_[2] != 0 && header_[2] != notByLzw;
        // Version 2 has its checksum in little-endian order, the others in big-endian. It fills
        // the bytes 6 to 9, four in all.
        const ByteOrder order = header_[1] == 2 ? ByteOrder::little : ByteOrder::big;
        check_ = {.version = header_[1],
                  .encryption = header_[3],
                  .checksum = ByteReader(ByteView(header_).subspan(6), order).u32()};
        encrypted_ = check_.encryption != 0;
        ZAR_TRACE(TR_FDB, "fdb: vers: %d, comp: %#2.2x, encr: %#2.2x, checksum: %#8.8x\n", check_.version,
                  header_[2], check_.encryption, check_.checksum);
    } else {
        compressed_ = header_[0] != 0;
    }
    if (compressed_ && expansion_ == Expansion::now) restObj_.expander.init();
    wasReadable_ |= !encrypted_;
    if (!encrypted_) return {};

    if (!(check_.encryption & cryptoSupportedTypes())) {
        ZAR_TRACE(TR_ENCRYPT, "invalid encryption type: %d\n", check_.encryption);
        return rc::cipherUnknown;
    }
    // One that served the object before knows its key already.
    const auto bit = static_cast<std::uint8_t>(check_.encryption & ~headerFollows);
    if (cipher_ && cipher_->getEncrType() == bit) return {};
    Rc rc;
    cipher_ = new_Crypto(check_.encryption, rc);
    return rc;
}

Rc DataTransformer::unseal() {
    compressed_ = false;
    const std::optional<SealHeader> header = SealHeader::read(header_);
    if (!header) return rc::streamUnknown;
    if (hasParts_) return rc::sealBroken;  // somebody has put others in front
    SealingKey key;
    if (const Rc rc = keys_.find(*header, ownKey_, key); rc.failed()) return rc;
    SealedKey ofObject;
    if (const Rc rc = key.ofObject(header_, ofObject); rc.failed()) return rc;
    unsealer_.begin(ofObject);
    // The unsealer has been given the key by now, and this copy should not stay behind in memory.
    wipe(ofObject.data(), ofObject.size());
    sealed_ = true;
    // Nobody but the sender could name the object so, or it does not open. A base has the date of another
    // version: who needs it compares what it holds.
    const bool isIt =
        isSealedAs(header->names, {entry_->fs, entry_->hl, entry_->ll, nodeOf(*entry_)}) &&
        (entry_->isBase || header->names.mark == 0 || header->names.mark == sealedMarkOf(entry_->attrib));
    if (isIt)
        restObj_.shared.globalData->readable.addSealed(entry_->fsID, nodeOf(*entry_), hadNote(header->names));
    return isIt ? rc::success : rc::sealedElsewhere;
}

// --- Data ---

Rc DataTransformer::put(ByteView bytes) {
    if (bytes.empty()) return {};
    if (isWhole_) return rc::sealBroken;  // ... or behind
    // Decided by the first byte of the part: 0x80 or above begins a header, a smaller value is
    // data that goes on without one.
    if (expect_ == Expect::headerOrData)
        expect_ = bytes.front() & headerFollows ? Expect::header : Expect::data;
    if (expect_ == Expect::header)
        if (const Rc rc = takeHeader(bytes); rc.failed()) return rc;
    if (bytes.empty()) return {};
    if (sealed_) return unsealer_.put(bytes, output_);
    return encrypted_ ? decrypt(Piece::more, bytes) : expand(bytes);
}

Rc DataTransformer::decrypt(Piece piece, ByteView bytes) {
    if (!keyFound_) {
        // Looked for at the first data and not at the header, because the search is given
        // encrypted bytes as well. Once found, the key serves the rest of the part.
        if (const Rc rc = keys_.find(*cipher_, check_, bytes, ownKey_, keyProven_); rc.failed()) return rc;
        keyFound_ = true;
        // Two blocks more than a full piece, since a cipher may give out bytes that it held back
        // in the call before.
        decrypted_.resize(decryptedAtOnce + 2 * largestCipherBlock);
    }
    // Runs at least once, as Piece::last comes without bytes and still has to reach the cipher.
    // 150000 bytes go through in pieces of 65536, 65536 and 18928.
    do {
        const ByteView part = bytes.first(std::min(bytes.size(), decryptedAtOnce));
        bytes = bytes.subspan(part.size());
        std::size_t written = 0;
        Rc rc = cipher_->encData(piece, part, decrypted_, written);
        if (rc.ok()) rc = expand(ByteView(decrypted_).first(written));
        // As long as the key is unproven, output that makes no sense is put down to the key. With
        // a proven key the same codes are passed on as they are.
        const bool nonsense = rc == rc::decryptFailed || rc == rc::notCompressed || rc == rc::streamUnknown;
        if (nonsense && !keyProven_) return rc::encryptionKeyUnproven;
        if (rc.failed()) return rc;
    } while (!bytes.empty());
    return {};
}

Rc DataTransformer::expand(ByteView bytes) {
    if (bytes.empty()) return {};
    if (!compressed_ || expansion_ == Expansion::later) return output_(bytes);
    // A hole is looked for just while the expander has not begun. Later bytes are the middle of a
    // compressed stream and could look like one by chance.
    if (const std::uint64_t size = expanding_ ? 0 : sizeOfHole(bytes)) return putHole(size);
    const InstrInterval timed(InstrCategory::compression);
    expanding_ = true;
    CmStatus status = CmStatus::outputFull;
    // outputFull means that more is to come than dataBuffer could take, so its content is handed
    // on and the expander called again. room shrinks to the part left free: with 300 of 1000 bytes
    // free, 700 go out.
    while (status == CmStatus::outputFull) {
        std::span<std::uint8_t> room(restObj_.dataBuffer);
        if (const Rc rc = restObj_.expander.process(bytes, room, status); rc.failed()) return rc;
        const std::size_t size = restObj_.dataBuffer.size() - room.size();
        if (const Rc rc = output_(ByteView(restObj_.dataBuffer).first(size)); rc.failed()) return rc;
    }
    return {};
}

// Of terabytes nobody has to look at each byte.
Rc DataTransformer::putHole(std::uint64_t size) {
    const Rc rc = output_(headersOfHole(size));
    return rc.ok() ? putZeros(size, output_) : rc;
}

Rc DataTransformer::endExpanding() {
    // The flag is cleared at once, so a second call does nothing. Called without input, the
    // expander gives out what it still holds until it reports the end.
    if (!std::exchange(expanding_, false)) return {};
    CmStatus status = CmStatus::needInput;
    while (status != CmStatus::finished) {
        ByteView nothing;
        std::span<std::uint8_t> room(restObj_.dataBuffer);
        if (const Rc rc = restObj_.expander.process(nothing, room, status); rc.failed()) return rc;
        const std::size_t size = restObj_.dataBuffer.size() - room.size();
        if (const Rc rc = output_(ByteView(restObj_.dataBuffer).first(size)); rc.failed()) return rc;
    }
    return {};
}

Rc DataTransformer::finish() {
    if (held_ != 0) return rc::writeFailed;  // the data ended within its header
    if (sealed_) {
        if (const Rc rc = unsealer_.finish(); rc.failed()) return rc;
        sealed_ = false;
        isWhole_ = true;
        return {};
    }
    // The order follows the data: the last decrypted bytes may still go into the expander, which
    // is therefore drained afterwards. An encrypted part without data has not looked for a key and
    // has nothing to finish.
    if (encrypted_ && keyFound_) {
        if (const Rc rc = decrypt(Piece::last, {}); rc.failed()) return rc;
        if (const Rc rc = cipher_->encDataTerm(); rc.failed()) return rc;
    }
    if (const Rc rc = endExpanding(); rc.failed()) return rc;
    // Behind plain data the next part may do without.
    if (expect_ == Expect::data) expect_ = encrypted_ || compressed_ ? Expect::header : Expect::headerOrData;
    return {};
}

Rc DataTransformer::beginChunk(bool compressed) {
    // The chunk before must be drained before init() starts the expander anew, or its last bytes
    // would be lost. Whether this chunk is compressed comes from the caller, as there is no header
    // to tell.
    if (const Rc rc = endExpanding(); rc.failed()) return rc;
    compressed_ = compressed;
    if (compressed) restObj_.expander.init();
    return {};
}

}  // namespace zar
