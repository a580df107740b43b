#include <algorithm>
#include <vector>

#include "base/files/files.h"
#include "base/trace/trace.h"
#include "platform/files/files.h"
#include "reduction/codes.h"
#include "reduction/subfile/base_content.h"
#include "reduction/subfile/delta_file.h"
#include "reduction/subfile/differencing.h"

namespace zar {
namespace {

// Of the base, in the order of its blocks.
class Checksums {
public:
    Rc read(std::u16string_view path) {
        constexpr std::uint32_t largestBlock = 1 << 20;
        constexpr std::uint64_t most = baseSizeOf(std::uint64_t{1} << 32, 4096);
        std::uint64_t size = 0;
        Rc rc = psFileGetFileSize(path, size);
        if (rc.ok() && (size < 4 || size > most || size % sizeof(HashValue) != 4)) return rc::deltaCutShort;
        FileHandle file;
        if (rc.ok()) rc = psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING);
        if (rc.failed()) return rc;
        bytes_.resize(static_cast<std::size_t>(size));
        std::size_t count = 0;
        if (rc = psFileReadFull(file, bytes_, count); rc.failed()) return rc;
        blockSize_ = ByteReader(bytes_, ByteOrder::little).u32();
        const bool sound = count == bytes_.size() && blockSize_ > 0 && blockSize_ <= largestBlock;
        return sound ? Rc() : rc::deltaCutShort;
    }
    std::uint32_t blockSize() const { return blockSize_; }
    bool isSame(std::uint64_t offset, ByteView block) const {
        const std::uint64_t at = 4 + offset / blockSize_ * sizeof(HashValue);
        return at < bytes_.size() &&
               std::ranges::equal(ByteView(bytes_).subspan(static_cast<std::size_t>(at), sizeof(HashValue)),
                                  dsHash64(block));
    }

private:
    std::uint32_t blockSize_ = 0;
    std::vector<std::uint8_t> bytes_;
};

Rc compareBlocks(const Checksums& base, const FileHandle& file, DeltaWriter& delta) {
    constexpr std::size_t atOnce = 1 << 18;
    const std::size_t blockSize = base.blockSize();
    std::vector<std::uint8_t> room(std::max(blockSize, atOnce / blockSize * blockSize));
    std::uint64_t offset = 0;
    std::uint32_t same = 0;  // bytes in front of it, for one record
    const auto copySame = [&] {
        if (same > 0) delta.dcEmitCopy(offset - same, same);
        same = 0;
    };
    for (std::size_t count = room.size(); count == room.size();) {
        if (const Rc rc = psFileReadFull(file, room, count); rc.failed()) return rc;
        for (ByteView left = ByteView(room).first(count); !left.empty();) {
            const ByteView block = left.first(std::min(blockSize, left.size()));
            if (offset + block.size() > 0xFFFFFFFF) return rc::subfileTooLarge;
            const bool isSame = base.isSame(offset, block);
            if (!isSame || same + block.size() > longestCopy) copySame();
            if (isSame)
                same += static_cast<std::uint32_t>(block.size());
            else
                delta.dcEmitAdd(block);
            offset += block.size();
            left = left.subspan(block.size());
        }
    }
    copySame();
    return {};
}

}  // namespace

Rc dcBlock2Delta(std::u16string_view basePath, std::u16string_view path, std::u16string_view deltaPath,
                 std::uint64_t& deltaSize) {
    Checksums base;
    FileHandle file;
    DeltaWriter delta;
    Rc rc = base.read(basePath);
    if (rc.ok())
        rc = psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                        OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN);
    if (rc.ok()) rc = delta.create(deltaPath);
    if (rc.ok()) rc = compareBlocks(base, file, delta);
    if (rc.ok()) rc = delta.finish(deltaSize);
    ZAR_TRACE(TR_DELTA, "dcBlock2Delta: Exiting with rc = %d\n", rc);
    return rc;
}

}  // namespace zar
