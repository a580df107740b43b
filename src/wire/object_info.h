// The attribute block that inserts, updates and answers carry in `objInfo`:
//
//    0  u8   major version                  12  u32  file size, low word
//    1  u8   minor version                  16  u16  object type word
//    2  u8   where the dependent part is    18  u8   flags, see the constants
//    3  u16  its length                     19  u8   more flags
//    5  u8   operating system               20  u8   build of the client
//    6  u8   file system                    21  u8   modification level; 0x80 attributes only
//    7  u8   client type                    22  the dependent part, whose form the operating system tells
//    8  u32  file size, high word               behind it the masks of the names' letter case
//
// Versions 1 and 2 are shorter: 1 length of the dependent part, 2 and 3 systems,
// 4 u32 file size, 8 u16 type, 10 dependent part.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

struct ObjectInfo {
    static constexpr std::uint8_t currentMajor = 11, currentMinor = 9;
    static constexpr std::size_t headerSize = 22;

    // Bits of `flags`. They stand in bits 8 to 15 of an attribute record's flag word.
    static constexpr std::uint8_t migrationState = 0x18, compressed = 0x20, encrypted = 0x80;
    // Bits of `moreFlags`.
    static constexpr std::uint8_t ownKey = 0x01, aes128 = 0x02, realFsInHl = 0x04, clientDedup = 0x10,
                                  aes256 = 0x20;
    static constexpr std::uint8_t attributesOnly = 0x80;  // of `mod`

    std::uint8_t major = currentMajor, minor = currentMinor;
    std::uint8_t os = 22, fs = 30, client = 1;
    std::uint64_t fileSize = 0;
    std::uint16_t type = 0;
    std::uint8_t flags = 0, moreFlags = 0;
    std::uint8_t build = 0, mod = 0;
    ByteView dependent;
    ByteView nameCase;  // what stands behind it

    bool isOldForm() const { return major <= 2; }

    // Views into the block. rc::attributesUnreadable for one that is too short or of an unknown version; of a
    // version newer than this engine the first fields are filled.
    Rc read(ByteView block);

    // Writes the current form and answers its size; 0 when the room is too small.
    std::size_t write(std::span<std::uint8_t> room) const;
};

}  // namespace zar
