/*
 * Bytes of any length become a hash of 32 bytes: add() mixes whole groups of 32 into the state and
 * keeps the rest in pending_, and value() mixes in that rest with the length. Since value()
 * changes the state, it gives the hash just once. The two functions at the end do this for bytes
 * in memory and for a file.
 */
#include "reduction/subfile/subfile_hash.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "base/files/files.h"
#include "platform/files/files.h"

namespace zar {

// Eight words and four rounds for each 32 bytes: they stay in registers.
void SubfileHash::mix(State& state) {
    auto [a, b, c, d, e, f, g, h] = state;
    for (int round = 0; round < 4; ++round) {
        a ^= b << 11, d += a, b += c;
        b ^= c >> 2, e += b, c += d;
        c ^= d << 8, f += c, d += e;
        d ^= e >> 16, g += d, e += f;
        e ^= f << 10, h += e, f += g;
        f ^= g >> 4, a += f, g += h;
        g ^= h << 8, b += g, h += a;
        h ^= a >> 9, c += h, a += b;
    }
    state = {a, b, c, d, e, f, g, h};
}

void SubfileHash::takeWhole(const std::uint8_t* bytes) {
    ByteReader words(ByteView(bytes, pending_.size()), ByteOrder::little);
    for (std::uint32_t& word : state_) word += words.u32();
    mix(state_);
}

void SubfileHash::add(ByteView bytes) {
    // Taken before the length grows: after 33 bytes one is waiting, and the next 31 complete the
    // group.
    const std::size_t kept = length_ % pending_.size();
    length_ += bytes.size();
    if (kept != 0) {
        const std::size_t count = std::min(bytes.size(), pending_.size() - kept);
        std::ranges::copy(bytes.first(count), pending_.begin() + static_cast<std::ptrdiff_t>(kept));
        bytes = bytes.subspan(count);
        if (kept + count < pending_.size()) return;
        takeWhole(pending_.data());
    }
    for (; bytes.size() >= pending_.size(); bytes = bytes.subspan(pending_.size())) takeWhole(bytes.data());
    std::ranges::copy(bytes, pending_.begin());
}

HashValue SubfileHash::value() {
    state_[7] += static_cast<std::uint32_t>(length_);
    for (std::size_t i = 0; i < length_ % pending_.size(); ++i) {
        const std::size_t word = i / 4;
        // At most 31 bytes wait, so i ends at 30. Bytes 28 to 30 go to places 1 to 3 of the last
        // word, and place 0 stays free for the length.
        const std::size_t place = word < 7 ? i % 4 : i % 4 + 1;  // the last word has the length below
        state_[word] += std::uint32_t{pending_[i]} << (8 * place);
    }
    mix(state_);
    HashValue value;
    ByteWriter writer(value, ByteOrder::little);
    for (const std::uint32_t word : state_) writer.u32(word);
    return value;
}

HashValue dsHash64(ByteView bytes) {
    SubfileHash hash;
    hash.add(bytes);
    return hash.value();
}

Rc ccHashFile(std::u16string_view path, HashValue& value) {
    FileHandle file;
    Rc rc = psFileOpen(file, path, GENERIC_READ, FILE_SHARE_READ, OPEN_EXISTING, FILE_FLAG_SEQUENTIAL_SCAN);
    if (rc.failed()) return rc;
    SubfileHash hash;
    std::vector<std::uint8_t> room(1 << 16);
    std::size_t count = 0;
    // A full buffer may not be the end: a file of 65536 bytes is read a second time, which gives 0
    // bytes.
    do {
        if (rc = psFileReadFull(file, room, count); rc.failed()) return rc;
        hash.add(ByteView(room).first(count));
    } while (count == room.size());
    value = hash.value();
    return {};
}

}  // namespace zar
