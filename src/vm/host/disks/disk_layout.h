// A qcow2 file whose clusters are all laid out before there is data: who writes to it knows where each byte
// goes, and the file stays sparse. qemu-img does the same, but brings each table to the disk before the next:
// a minute for 1 TiB.
//
//     header  counts of uses: where they lie, and they  table of tables  tables of clusters  clusters
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "base/rc.h"
#include "platform/files/descriptor.h"

namespace zar {

namespace qcow2 {
inline constexpr std::uint32_t magic = 0x514649fb;  // "QFI" and one more
inline constexpr std::size_t entrySize = 8;
inline constexpr std::uint64_t placeInEntry = 0x00fffffffffffe00;
inline constexpr std::uint64_t usedOnce = 1ULL << 63;
inline constexpr std::uint64_t unlikeData = 1ULL << 62 | 1;  // compressed, or zeros whatever lies there
// Numbers begin with their highest byte.
inline std::uint64_t numberAt(const unsigned char* bytes, std::size_t size) {
    std::uint64_t number = 0;
    for (std::size_t i = 0; i < size; ++i) number = number << 8 | bytes[i];
    return number;
}
}  // namespace qcow2

// `file` is there, and gets new content.
Rc layOutDisk(const Descriptor& file, const std::string& name, std::uint64_t size);

}  // namespace zar
