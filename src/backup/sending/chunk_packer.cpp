/*
 * Drains a ChunkReader and turns its blocks into verbs, in the order of the stream. pack() takes a
 * block, has put() send it and only then releases it, since its bytes still lie in the reader's
 * area. put() tells holes, plain bytes and chunks apart; the chunks of a block are looked up
 * together, and putChunk() then sends data just for those that are wanted. The closing digest goes
 * last.
 */
#include "backup/sending/chunk_packer.h"

#include <algorithm>
#include <array>
#include <optional>

#include "reduction/lzw.h"
#include "verbs/packed_holes.h"

namespace zar {
namespace {

// Chunks of 1024 bytes or less go as they are.
constexpr std::size_t smallestCompressed = 1025;

}  // namespace

Rc ChunkPacker::pack() {
    while (true) {
        const ChunkReader::Block* block = nullptr;
        if (const Rc rc = reader_.next(block); rc.failed()) return rc;
        if (!block) break;
        if (const Rc rc = put(*block); rc.failed()) return rc;
        reader_.release();
    }
    // Only beginPart() sets this, so an object without data, or with nothing but holes, ends here
    // without a digest.
    if (!hasChunks_) return {};
    std::optional<Md5Value> digest;
    if (const Rc rc = reader_.finish(digest); rc.failed()) return rc;
    // An empty view stands for a digest that the reader left to the server.
    return verbs_.endChunks(digest ? ByteView(*digest) : ByteView());
}

Rc ChunkPacker::put(const ChunkReader::Block& block) {
    if (const Rc wanted = verbs_.goOn(block.bytesRead); wanted.failed()) return wanted;
    bytes_.read += block.bytesRead;
    if (block.isHole()) return putHole(block);
    if (block.beginsPart)
        if (const Rc rc = beginPart(block.marker); rc.failed()) return rc;
    if (block.chunks.empty()) return put(block.bytes);
    if (const Rc rc = verbs_.findChunks(block.chunks); rc.failed()) return rc;
    ByteView left = block.bytes;
    for (std::size_t i = 0; i < block.chunks.size(); ++i) {
        const ChunkId& chunk = block.chunks[i];
        if (const Rc rc = putChunk(i, chunk, left.first(chunk.size)); rc.failed()) return rc;
        left = left.subspan(chunk.size);
    }
    return {};
}

// The header travels by itself. That of chunks has the one of the data behind it, so that equal
// files have equal chunks.
Rc ChunkPacker::beginPart(sendMarkerState marker) {
    const bool inData = marker.part == sendMarkerState::Part::data, inChunks = inData && reader_.cuts();
    hasChunks_ |= inChunks;
    std::span<std::uint8_t> room;
    if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
    putDataHeader(room, false, nullptr, inChunks);
    verbs_.add(dataHeaderSize);
    if (inData) {
        std::ranges::copy(marker.dataHeader, room.begin() + dataHeaderSize);
        verbs_.add(marker.dataHeader.size());
    }
    if (const Rc rc = verbs_.sendMarker(marker); rc.failed()) return rc;
    return verbs_.SendVerb();
}

// Beside the chunks: nobody has to make a digest of it, neither here nor when it is restored.
Rc ChunkPacker::putHole(const ChunkReader::Block& block) {
    sendMarkerState marker = block.marker;
    std::uint64_t left = block.sizeOfPart();
    if (marker.hasManyHoles) {
        std::array<std::uint8_t, HoleHeader::size> header;
        ByteWriter writer(header);
        writer.u8(HoleHeader::magic);
        writer.u8(HoleHeader::version);
        writer.u64(left);
        if (const Rc rc = verbs_.sendMarker(marker); rc.failed()) return rc;
        return put(header);
    }
    // Each size is used as often as it fits before the next is tried: with 10 left, a size of 4
    // would go out twice and leave 2 for the sizes behind it.
    for (const PackedHole& hole : packedHoles())
        for (; left >= hole.size; left -= hole.size) {
            std::span<std::uint8_t> room;
            if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
            putDataHeader(room, true, nullptr, false);
            verbs_.add(dataHeaderSize);
            marker.dataMarker = true;
            if (const Rc rc = verbs_.sendMarker(marker); rc.failed()) return rc;
            if (const Rc rc = put(hole.bytes()); rc.failed()) return rc;
        }
    return {};
}

// Compressed where that makes it smaller.
Rc ChunkPacker::putChunk(std::size_t index, const ChunkId& chunk, ByteView bytes) {
    // A chunk that is not wanted is still named, but no bytes follow.
    if (!verbs_.wants(index)) return verbs_.sendChunk(index, chunk, false);
    if (item_.compress && bytes.size() >= smallestCompressed) {
        // The room is only as large as the chunk, so a result that would be larger can't finish,
        // and the chunk goes out plain below. process() moves room past what it wrote: of 5000
        // bytes, 1800 left over mean 3200 to send.
        std::span<std::uint8_t> room = tools_.outputArea(bytes.size()).first(bytes.size());
        const std::span<std::uint8_t> all = room;
        cmCompressObj& compressor = tools_.compressor();
        compressor.init();
        ByteView input = bytes, noMore;
        CmStatus status = compressor.process(input, room);
        if (status == CmStatus::needInput) status = compressor.process(noMore, room);
        if (status == CmStatus::finished) {
            if (const Rc rc = verbs_.sendChunk(index, chunk, true); rc.failed()) return rc;
            return put(all.first(all.size() - room.size()));
        }
    }
    if (const Rc rc = verbs_.sendChunk(index, chunk, false); rc.failed()) return rc;
    return put(bytes);
}

Rc ChunkPacker::put(ByteView bytes) {
    // Counted after compression, with the bytes that stand for holes, but without the headers that
    // beginPart() adds.
    bytes_.sent += bytes.size();
    const Rc rc = verbs_.put(bytes);
    return rc.ok() ? verbs_.SendVerb() : rc;
}

}  // namespace zar
