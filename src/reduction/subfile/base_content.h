// What the subfile cache keeps of a file, to find out later what has changed in it: a copy, or of
// a large file checksums of its blocks. The latter are, with numbers in little-endian order:
//
//   4 bytes        size of a block
//   32 bytes each  hash of each block; the last one may be shorter
//
// The same object that makes a base also tells whether data that was sent is what it was made of.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "reduction/subfile/subfile_hash.h"

namespace zar {

inline constexpr std::uint32_t wholeCopy = 0;  // in place of a block size

// A power of two from 4096 to 65536 that keeps the checksums few; DELTABLOCKSIZE decides otherwise.
std::uint32_t ccGetBlockSize(std::uint64_t fileSize);
constexpr std::uint64_t baseSizeOf(std::uint64_t fileSize, std::uint32_t blockSize) {
    if (blockSize == wholeCopy) return fileSize;
    return 4 + sizeof(HashValue) * ((fileSize + blockSize - 1) / blockSize);
}

class BaseContent {
public:
    using Put = std::function<void(ByteView)>;

    // `put` gets the content; without it there is only the hash.
    explicit BaseContent(std::uint32_t blockSize, Put put = nullptr);

    void add(ByteView fileData);
    // Of the whole content. Once.
    HashValue end();

private:
    void out(ByteView content);
    void endBlock();

    const std::uint32_t blockSize_;
    const Put put_;
    SubfileHash whole_, block_;
    std::uint32_t inBlock_ = 0;
};

// `size` is that of the base.
Rc ccCopyToCache(std::u16string_view file, std::u16string_view base, std::uint32_t blockSize,
                 std::uint64_t& size, HashValue& hash);

}  // namespace zar
