#include "reduction/packing.h"

#include <zstd.h>

#include <algorithm>
#include <bitset>
#include <cstring>
#include <memory>

#include "reduction/common_words.h"

namespace zar {
namespace {

constexpr std::size_t worthALook = 32 << 10, lookSize = 4 << 10;

struct Free {
    void operator()(ZSTD_CCtx* context) const { ZSTD_freeCCtx(context); }
    void operator()(ZSTD_DCtx* context) const { ZSTD_freeDCtx(context); }
    void operator()(ZSTD_CDict* words) const { ZSTD_freeCDict(words); }
    void operator()(ZSTD_DDict* words) const { ZSTD_freeDDict(words); }
};

// Each thread has one: they are large, and it takes long to make them.
ZSTD_CCtx* packer() {
    thread_local const std::unique_ptr<ZSTD_CCtx, Free> context = [] {
        std::unique_ptr<ZSTD_CCtx, Free> made(ZSTD_createCCtx());
        if (made) ZSTD_CCtx_setParameter(made.get(), ZSTD_c_checksumFlag, 1);
        return made;
    }();
    return context.get();
}

ZSTD_DCtx* expander() {
    thread_local const std::unique_ptr<ZSTD_DCtx, Free> context(ZSTD_createDCtx());
    return context.get();
}

// Text uses few of all bytes.
bool looksLikeText(ByteView plain) {
    std::bitset<256> used;
    for (const std::uint8_t byte : plain.first(std::min<std::size_t>(plain.size(), 512))) used.set(byte);
    return used.count() < 128;
}

// Source code and the like in small blocks gets a tenth smaller by common words, for no more time.
bool isSmallText(ByteView plain) {
    constexpr std::size_t small = 32 << 10;
    return plain.size() <= small && looksLikeText(plain);
}

const ZSTD_CDict* wordsToPack() {
    static const std::unique_ptr<ZSTD_CDict, Free> words(
        ZSTD_createCDict(commonWords().data(), commonWords().size(), 4));
    return words.get();
}

const ZSTD_DDict* wordsToExpand() {
    static const std::unique_ptr<ZSTD_DDict, Free> words(
        ZSTD_createDDict(commonWords().data(), commonWords().size()));
    return words.get();
}

// 0 for what does not fit into the room. Words bring a level of their own.
std::size_t pack(ByteView plain, std::span<std::uint8_t> room, int level, const ZSTD_CDict* words = nullptr) {
    ZSTD_CCtx* const context = packer();
    if (!context) return 0;
    ZSTD_CCtx_setParameter(context, ZSTD_c_compressionLevel, level);
    ZSTD_CCtx_refCDict(context, words);
    const std::size_t size = ZSTD_compress2(context, room.data(), room.size(), plain.data(), plain.size());
    return ZSTD_isError(size) ? 0 : size;
}

// Less is not worth the time of who reads it.
constexpr std::size_t roomFor(std::size_t plain) {
    return plain - plain / 32 - 1;
}

// A part of the middle tells: many files begin with a header that packs well.
bool looksPacked(ByteView plain) {
    constexpr int fast = 1;
    std::uint8_t room[roomFor(lookSize)];
    return plain.size() >= worthALook && pack(plain.subspan(plain.size() / 2, lookSize), room, fast) == 0 &&
           pack(plain.subspan(plain.size() / 4, lookSize), room, fast) == 0;
}

}  // namespace

std::size_t packBlock(ByteView plain, std::vector<std::uint8_t>& packed) {
    if (plain.empty() || looksPacked(plain)) return 0;
    const std::size_t start = packed.size();
    packed.resize(start + roomFor(plain.size()));
    const std::size_t size =
        pack(plain, std::span(packed).subspan(start), 3, isSmallText(plain) ? wordsToPack() : nullptr);
    packed.resize(start + size);
    return size;
}

bool expandBlock(ByteView stored, std::span<std::uint8_t> room) {
    if (stored.size() == room.size()) {
        if (!room.empty()) std::memcpy(room.data(), stored.data(), room.size());
        return true;
    }
    // Those that were packed without words are read with them as well.
    return expander() && ZSTD_decompress_usingDDict(expander(), room.data(), room.size(), stored.data(),
                                                    stored.size(), wordsToExpand()) == room.size();
}

std::size_t sizeOfExpanded(ByteView packed) {
    const unsigned long long size = ZSTD_getFrameContentSize(packed.data(), packed.size());
    return size <= packedBlock ? static_cast<std::size_t>(size) : 0;
}

}  // namespace zar
