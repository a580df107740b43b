/*
 * Splits a stored stream into verbs again, marks where pieces were taken out of it, and checks its
 * digest. StoredVerbs reads ahead by at most one long header and hands what is left over to the
 * next call. A piece mark shows by its length whether the file size in front of it was blanked,
 * which fillInSize later puts back. StreamDigest needs begin(), then add() for the verbs in order,
 * then isThat().
 */
#include "storage/containers/stored_verbs.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/codes.h"
#include "wire/data_verbs.h"
#include "wire/dedup_verbs.h"
#include "wire/verb_reader.h"

namespace zar {
namespace {

// The one extra byte is the whole message: a mark of this length says that the size in front was
// set to zero.
constexpr std::size_t markWithoutSize = extendedHeader + 1, sizeField = 8;

}  // namespace

Rc StoredVerbs::take(std::span<std::uint8_t> room) {
    // A verb that claims more than the stream has left is damage, found before anything is read.
    if (room.size() > left_) return rc::ioFailure;
    left_ -= room.size();
    return read_(room);
}

Rc StoredVerbs::next(std::span<std::uint8_t> room, std::size_t& size) {
    // One read brings a header of either length; what it brings of the verb behind is kept.
    std::memcpy(room.data(), kept_.data(), ahead_);
    // The bytes at hand after this read: those kept, and as many new ones as make up a long
    // header, or fewer near the end. The room must hold at least that many.
    const std::size_t start =
        ahead_ + static_cast<std::size_t>(std::min<std::uint64_t>(left_, kept_.size() - ahead_));
    if (start < shortHeader) return rc::ioFailure;
    if (const Rc rc = take(room.subspan(ahead_, start - ahead_)); rc.failed()) return rc;
    const std::size_t header = verbHeaderSize(room.first<4>());
    if (header == 0 || header > start) return rc::ioFailure;
    size = header == shortHeader ? ByteReader(room).u16() : ByteReader(room.subspan(8)).u32();
    if (size < header || size > room.size()) return rc::ioFailure;
    // The verb is shorter than what was read. If 12 bytes were read and it has 4, the other 8 are
    // kept, and the next call reads only 4 more before it looks at the header.
    if (size < start) {
        ahead_ = start - size;
        std::memcpy(kept_.data(), room.data() + size, ahead_);
        return {};
    }
    ahead_ = 0;
    return take(room.subspan(start, size - start));
}

bool isStoredVerb(const VerbView& verb) {
    return verb.is<verb::Data>() || verb.is<verb::ExtData>() || readVerb<verb::StreamMarker>(verb) ||
           readVerb<verb::EndDataStream>(verb) || isPieceMark(verb);
}

void putPieceMark(std::vector<std::uint8_t>& stream, std::uint64_t pieceSize) {
    std::array<std::uint8_t, markWithoutSize> mark{};
    std::size_t length = extendedHeader;
    // Compares the last eight bytes, whatever they belong to, with the size of the piece. They are
    // equal when one piece is the whole file.
    if (stream.size() >= sizeField && ByteReader(ByteView(stream).last(sizeField)).u64() == pieceSize) {
        std::fill(stream.end() - sizeField, stream.end(), std::uint8_t{0});
        length = markWithoutSize;
    }
    (void)putVerbHeader(mark, verb::DistDedupChunk::code, length);
    stream.insert(stream.end(), mark.begin(), mark.begin() + static_cast<std::ptrdiff_t>(length));
}

bool isPieceMark(const VerbView& verb) {
    return verb.is<verb::DistDedupChunk>() && verb.size() <= markWithoutSize;
}

void fillInSize(std::span<std::uint8_t> stream, std::uint64_t pieceSize) {
    std::size_t at = 0;
    auto verb = VerbView::of(stream);
    // Only the first mark matters, as the size stands in front of that one. The walk also ends
    // where no further verb can be made out, and then nothing is written.
    for (; verb && !isPieceMark(*verb); verb = VerbView::of(stream.subspan(at))) at += verb->size();
    if (verb && verb->size() == markWithoutSize && at >= sizeField)
        ByteWriter(stream.subspan(at - sizeField, sizeField)).u64(pieceSize);
}

void StreamDigest::begin() {
    isFirst_ = canTell_ = true;
}

void StreamDigest::add(const VerbView& verb) {
    constexpr std::size_t blockHeader =
        11;  // in front of the data: 0x80, version, compression, encryption ...
    if (!canTell_) return;
    ByteView content = verb.body();
    canTell_ = verb.is<verb::Data>() || verb.is<verb::ExtData>();
    // Only the first verb has the block header, which the client's digest leaves out: of 100
    // bytes, 89 are counted. If its compression or encryption byte isn't 0, the stream can't be
    // judged, and no later verb changes that.
    if (canTell_ && std::exchange(isFirst_, false)) {
        canTell_ =
            content.size() >= blockHeader && content[2] == 0 && content[3] == 0 && md5_.DigestInit().ok();
        if (canTell_) content = content.subspan(blockHeader);
    }
    canTell_ = canTell_ && md5_.DigestData(content).ok();
}

bool StreamDigest::isThat(ByteView digest) {
    // True also when no verb was added. Finishing uses up the digest, so begin() must come before
    // the next stream.
    Md5Value value;
    return !canTell_ || isFirst_ || (md5_.DigestFinal(value).ok() && std::ranges::equal(value, digest));
}

}  // namespace zar
