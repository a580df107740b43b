// The first bytes of every verb.
//
//   short      0  u16 length of the whole verb    extended   0  u16 0
//              2  u8  code, never 8                          2  u8  8
//              3  u8  0xA5                                   3  u8  0xA5
//                                                            4  u32 code
//                                                            8  u32 length of the whole verb
//
// Codes up to 0xFF travel behind a short header, so their verbs end at 65,535 bytes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

#include "base/text/bytes.h"

namespace zar {

inline constexpr std::uint8_t verbMagic = 0xA5;
inline constexpr std::uint8_t extendedVerb = 8;
inline constexpr std::size_t shortHeader = 4;
inline constexpr std::size_t extendedHeader = 12;
inline constexpr std::size_t longestField = 0xFFFF;  // lengths and offsets of fields have 16 bits

inline constexpr std::size_t longestVerb = 1'048'576;  // where both ends have function "extended data"
inline constexpr std::size_t longestSmallVerb = 32'768;
inline constexpr std::size_t verbBufferSize = longestVerb + 8;  // of every session

// Whether a receiver takes a verb of this size.
bool isAllowedSize(std::uint32_t code, std::size_t size, bool largeVerbs);

constexpr std::size_t verbHeaderSize(std::uint32_t code) {
    return code <= 0xFF && code != extendedVerb ? shortHeader : extendedHeader;
}

// Length of the header that begins with these four bytes; 0 when no verb begins so.
std::size_t verbHeaderSize(std::span<const std::uint8_t, 4> start);

// One whole verb in somebody else's memory. It exists only with a sound header
// and all of its bytes, so whoever has one may ask it anything.
class VerbView {
public:
    // The verb at the start of the bytes; more may follow it.
    static std::optional<VerbView> of(ByteView bytes);

    std::uint32_t code() const { return code_; }
    std::size_t headerSize() const { return headerSize_; }
    std::size_t size() const { return bytes_.size(); }
    ByteView bytes() const { return bytes_; }
    ByteView body() const { return bytes_.subspan(headerSize_); }

    template <class Verb>
    bool is() const {
        return code_ == Verb::code;
    }

private:
    VerbView(ByteView bytes, std::uint32_t code, std::size_t headerSize)
        : bytes_(bytes), code_(code), headerSize_(static_cast<std::uint32_t>(headerSize)) {}

    ByteView bytes_;
    std::uint32_t code_;
    std::uint32_t headerSize_;
};

// Writes the header of a verb whose other bytes are in place already. False
// when the verb is longer than its header can say or its room.
bool putVerbHeader(std::span<std::uint8_t> room, std::uint32_t code, std::size_t size);

}  // namespace zar
