// The database file. All numbers are little-endian.
//
//   control record   4136 bytes (2088 in version 2.2)
//   slot             header, 24 bytes, and what it holds
//   slot             ... each begins where the one before it ends
//
// A slot holds a node of the tree or is free. Nodes name each other by the
// subscripts in their slots' headers, so a node may move to another slot. No
// list of slots is kept; who opens a file reads all their headers. Two things
// that other readers pass over spare work and trust:
//
//   - The padding behind each entry holds a running check of the node.
//   - In a file of many slots the last one is free and holds the list of the
//     others (see slot_table.h).
#pragma once

#include <array>
#include <cstdint>

#include "base/text/bytes.h"
#include "localdb/record.h"

namespace zar {

enum class DbState : std::uint32_t { closed = 0, opened = 1, corrupt = 2, openedReadOnly = 3 };

namespace dbformat {

inline constexpr std::uint32_t magic = 0xABCD;

inline constexpr unsigned maxEntries = 10;  // in a node
inline constexpr unsigned minEntries = 5;   // in every node but the root
inline constexpr std::size_t indexStep = 500;

// The control record begins with this header; the owner's area and a check
// of four bytes follow.
struct ControlHeader {
    std::uint16_t dbMagic = magic;
    std::uint8_t versionMajor = 2;
    std::uint8_t versionMinor = 3;
    DbState dbState = DbState::closed;
    std::uint32_t rootOffset = 0;  // subscripts
    std::uint32_t indexArraySize = 0;
    std::uint32_t currentIXCount = 0;
    std::uint32_t lastIndex = 0;
    std::uint64_t lastNDRec = 0;  // where the last slot begins
    std::uint16_t dbKeyLen = 0;
    std::uint16_t dbDataLen = 0;

    void fields(auto&& field) {
        field(dbMagic, versionMajor, versionMinor, dbState, rootOffset, indexArraySize, currentIXCount,
              lastIndex, lastNDRec, dbKeyLen, dbDataLen);
    }
};
inline constexpr std::size_t controlHeaderSize = 36;
inline constexpr std::size_t stateOffset = 4;
inline constexpr std::size_t ownerAreaSize = 4096;     // version 2.3
inline constexpr std::size_t ownerAreaSizeV22 = 2048;  // version 2.2
inline constexpr std::size_t controlCheckSize = 4;

struct SlotHeader {
    std::uint32_t slotMagic = magic;
    std::uint32_t nodeSize = 0;
    std::uint64_t slotLength = 0;
    std::uint32_t state = 0;  // 1: free
    std::uint32_t ixaSubscript = 0;

    void fields(auto&& field) { field(slotMagic, nodeSize, slotLength, state, ixaSubscript); }
};
inline constexpr std::size_t slotHeaderSize = 24;
inline constexpr std::uint32_t freeSlot = 1;

// A node: the slot's header, then this base, then its entries back to back.
struct NodeBase {
    std::uint16_t count = 0;
    std::uint16_t reserved = 0;
    std::array<std::uint32_t, maxEntries + 1> branches{};  // subscripts; 0: no child

    void fields(auto&& field) { field(count, reserved, branches); }
};
inline constexpr std::size_t nodeBaseSize = 72;  // with the header

// An entry: its size (u16), the length of its key part (u16: 4 + key bytes),
// the key with a terminating zero, the record, and padding to an even size.
inline constexpr std::size_t entryKeyOffset = 4;
constexpr std::size_t entrySize(std::size_t keyUnits, std::size_t dataSize) {
    return (2 * keyUnits + dataSize + 9) & ~std::size_t{1};
}
inline constexpr std::size_t maxEntrySize = 0xFFFE;

// A hash that notices damage; it is no defence against people.
std::uint64_t check(std::uint64_t seed, ByteView bytes);

}  // namespace dbformat
}  // namespace zar
