// A delta: how a file comes about from an earlier version of it, its base.
//
//   header    C5 01
//   record, again and again
//     ADD     01 to 7F: so many bytes follow, which come next in the file
//     COPY    80 to FF: bytes of the base come next
//               bits 6-5 of the first byte     what follows, most significant byte first
//               0   offset of 16 bits
//               1   offset of 16 bits, length >> 5 of 8 bits
//               2   offset of 24 bits, length >> 5 of 8 bits
//               3   offset of 32 bits, length >> 5 of 24 bits
//             bits 4-0 are the last ones of the length
//   END       00
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

inline constexpr std::array<std::uint8_t, 2> deltaHeader{0xC5, 0x01};
inline constexpr std::uint8_t deltaEnd = 0, longestAdd = 0x7F, copyRecord = 0x80;
inline constexpr std::uint32_t longestCopy = (1 << 29) - 1;

// Writes one. Without finish nothing of it remains.
class DeltaWriter {
public:
    ~DeltaWriter();

    // rc::deltaExists when there is a file of that name: it stays.
    Rc create(std::u16string_view path);

    void dcEmitAdd(ByteView bytes);
    void dcEmitCopy(std::uint64_t offset, std::uint32_t length);  // from below 4 GiB, up to longestCopy

    // Answers the first failure of all.
    Rc finish(std::uint64_t& size);

private:
    void put(ByteView bytes);
    void flush();

    std::u16string path_;
    FileHandle file_;
    std::vector<std::uint8_t> buffer_;
    std::uint64_t size_ = 0;
    FirstFailure failure_;
};

// Makes the file again. Its delta comes in pieces of any size.
class DeltaReader {
public:
    using Put = std::function<Rc(ByteView)>;  // takes the next bytes of the file

    // The base stays open as long as this reads.
    Rc useBase(const FileHandle& base);

    // rc::deltaHeaderBad for what is no delta, rc::deltaCopyBad for a COPY beyond the base or an empty one.
    Rc write(ByteView delta, const Put& put);
    // rc::deltaCutShort when the delta is not whole.
    Rc end(const Put& put);

private:
    Rc takeHeader();
    std::size_t recordSize() const;
    Rc copy(const Put& put);
    Rc add(ByteView bytes, const Put& put);
    Rc flush(const Put& put);

    const FileHandle* base_ = nullptr;
    std::uint64_t baseSize_ = 0;
    std::vector<std::uint8_t> window_;  // bytes of the base from windowStart_ on
    std::uint64_t windowStart_ = 0;

    std::array<std::uint8_t, 8> record_{};  // being put together; first the header of the delta
    std::size_t recordLength_ = 0;
    bool begun_ = false, ended_ = false;
    std::size_t literals_ = 0;  // of an ADD, still to come
    std::vector<std::uint8_t> out_;
};

}  // namespace zar
