// The block that lists which parts of a sparse file hold data:
//
//   0  version: 3      1  number of ranges, big-endian      5  the ranges
//
// A range is offset and length, 64 bits each, little-endian. Old blocks have a header of
// two little-endian numbers, version (0 or 1, 16 bits) and number of ranges (32 bits).

#include "base/trace/trace_flags.h"
#include "base/win32_rc.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/blocks/sparse_ranges.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"

namespace zar {
namespace {

constexpr std::uint8_t version = 3;
constexpr std::size_t headerSize = 5;
constexpr std::size_t rangeSize = 16;
constexpr std::size_t mostRanges = 1 << 19;

Rc collect(DataHandle& object, std::vector<std::uint8_t>& block) {
    std::vector<SparseRange> ranges;
    if (const Rc rc = QueryAllocatedRanges(object.file.get(), object.attrib.fileSize, ranges); rc.failed())
        return rc;
    joinRanges(ranges, mostRanges);
    block.resize(headerSize + ranges.size() * rangeSize);
    ByteWriter header(block);
    header.u8(version);
    header.u32(static_cast<std::uint32_t>(ranges.size()));
    ByteWriter list(std::span<std::uint8_t>(block).subspan(headerSize), ByteOrder::little);
    for (const SparseRange& range : ranges) {
        list.u64(range.offset);
        list.u64(range.length);
    }
    return {};
}

Rc restore(DataHandle& object, ByteView block) {
    const bool old = !block.empty() && block[0] < 2;
    ByteReader header(block, old ? ByteOrder::little : ByteOrder::big);
    header.skip(old ? 2 : 1);
    const std::uint32_t count = header.u32();
    ByteReader list(header.take(header.left()), ByteOrder::little);
    if (!header.ok() || list.left() / rangeSize < count) return rc::attributesUnreadable;
    std::vector<SparseRange> ranges(count);
    std::uint64_t end = 0;
    for (SparseRange& range : ranges) {
        range = {list.u64(), list.u64()};
        if (range.offset < end || range.length > UINT64_MAX / 2 - range.offset)
            return rc::attributesUnreadable;
        end = range.end();
    }
    object.ranges = std::move(ranges);
    object.sparse = !testFlag(TEST_SKIPSPARSE);
    return {};
}

}  // namespace

std::unique_ptr<Mechanism> newSparseBlock(DataHandle& object) {
    if (object.streamFormat || !(object.attrib.flags & attribFlag::sparseRanges)) return nullptr;
    return std::make_unique<MetadataBlock>(object, headerSize + 1 + mostRanges * rangeSize, collect, restore);
}

}  // namespace zar
