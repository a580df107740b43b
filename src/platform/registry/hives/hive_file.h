// Hives of Windows machines as that system keeps them in files. One is read whole, changed in memory and
// written anew.
//
//   page 0   "regf": its version, where the top key lies, how long the bins are
//   bins     "hbin", each of whole pages, filled with cells. A cell begins with its length, negative while
//            it is in use; others name it by its distance from the first bin
//   cells    "nk" a key   "vk" a value   "sk" who may use keys   "lf" "lh" "li" lists of keys
//            "ri" a list of lists   "db" a value in pieces
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/types.h"

namespace zar {

struct HiveValue {
    std::u16string name;
    DWORD type = 0;
    std::vector<BYTE> data;
};

struct HiveKey {
    using Protection = std::shared_ptr<const std::vector<BYTE>>;  // a descriptor that keys share

    std::u16string name;
    std::u16string className;
    std::uint64_t written = 0;
    WORD flags = 0;
    WORD virtualFlags = 0;  // what 32-bit programs see in its place
    DWORD access = 0;
    Protection protection;
    std::vector<HiveValue> values;
    std::vector<std::shared_ptr<HiveKey>> keys;  // in the order of their names, without case
    bool isDeleted = false;
};

struct Hive {
    std::shared_ptr<HiveKey> top = std::make_shared<HiveKey>();
    std::array<BYTE, 64> file{};  // the end of the path from which its machine loads it
};

// ERROR_NOT_REGISTRY_FILE for what is no hive, ERROR_REGISTRY_CORRUPT for a damaged one, and for one whose
// last changes still lie in its log: written anew it would lose them.
DWORD readHive(std::span<const BYTE> file, Hive& hive);

// For systems from 5.1 on values over 16 KB lie in pieces; before they did not.
enum class HiveFormat : DWORD { before51 = 3, from51 = 5 };
std::vector<BYTE> writeHive(const Hive& hive, HiveFormat format);

namespace hives {

inline constexpr std::size_t pageSize = 4096, binHead = 32;
inline constexpr DWORD none = 0xFFFFFFFF;
inline constexpr std::size_t longestPiece = 16344;
inline constexpr WORD plainName = 0x20;       // of a key: a byte for each character
inline constexpr WORD plainValueName = 1;     // of a value
inline constexpr DWORD inPlace = 0x80000000;  // up to four bytes of data stand where others have its cell

DWORD checksum(std::span<const BYTE> header);

}  // namespace hives
}  // namespace zar
