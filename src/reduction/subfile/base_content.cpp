#include "reduction/subfile/base_content.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/files/files.h"
#include "base/trace/trace.h"
#include "reduction/subfile/cache_files.h"

namespace zar {

std::uint32_t ccGetBlockSize(std::uint64_t fileSize) {
    constexpr std::uint32_t granularity = 65536;  // whatever the machine's is: stored bases go by it
    constexpr std::uint32_t smallest = 4096, least = 512, most = 1 << 20;
    const bool given = testFlag(TEST_DELTABLOCKSIZE);
    const std::uint64_t budget = given ? 1 << 20 : 1 << 16;  // for all checksums
    std::uint32_t size =
        given ? std::clamp(static_cast<std::uint32_t>(testFlagNumber(TEST_DELTABLOCKSIZE)), least, most)
              : smallest;
    if (sizeof(HashValue) * fileSize / size > budget)
        size = static_cast<std::uint32_t>(
            std::min<std::uint64_t>(sizeof(HashValue) * fileSize / budget + 1, granularity));
    if (fileSize <= granularity) return size;
    if (size > granularity) return size / granularity * granularity;
    while (granularity % size != 0) ++size;
    return size;
}

BaseContent::BaseContent(std::uint32_t blockSize, Put put) : blockSize_(blockSize), put_(std::move(put)) {
    if (blockSize_ == wholeCopy) return;
    std::array<std::uint8_t, 4> size;
    ByteWriter(size, ByteOrder::little).u32(blockSize_);
    out(size);
}

void BaseContent::out(ByteView content) {
    whole_.add(content);
    if (put_) put_(content);
}

void BaseContent::add(ByteView data) {
    if (blockSize_ == wholeCopy) return out(data);
    while (!data.empty()) {
        const ByteView part = data.first(std::min<std::size_t>(data.size(), blockSize_ - inBlock_));
        data = data.subspan(part.size());
        block_.add(part);
        inBlock_ += static_cast<std::uint32_t>(part.size());
        if (inBlock_ == blockSize_) endBlock();
    }
}

void BaseContent::endBlock() {
    out(block_.value());
    block_ = {};
    inBlock_ = 0;
}

HashValue BaseContent::end() {
    if (inBlock_ > 0) endBlock();
    return whole_.value();
}

Rc ccCopyToCache(std::u16string_view path, std::u16string_view basePath, std::uint32_t blockSize,
                 std::uint64_t& size, HashValue& hash) {
    FileHandle file, base;
    Rc rc = psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE,
                       OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN);
    if (rc.ok()) rc = createCacheFile(base, basePath, CREATE_ALWAYS);
    if (rc.failed()) return rc;
    FirstFailure failure;
    size = 0;
    BaseContent content(blockSize, [&](ByteView bytes) {
        size += bytes.size();
        if (failure.result().ok()) failure.note(psFileWrite(base, bytes));
    });
    std::vector<std::uint8_t> room(1 << 18);
    for (std::size_t count = room.size(); count == room.size() && failure.result().ok();) {
        failure.note(psFileReadFull(file, room, count));
        content.add(ByteView(room).first(count));
    }
    hash = content.end();
    failure.note(base.close());
    if (failure.result().failed()) static_cast<void>(removeCacheFile(basePath));
    return failure.result();
}

}  // namespace zar
