// A small file that is copied. Its content is read before its facts are asked: they are of what was read, and
// nobody has to ask once more whether it has changed meanwhile.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/types.h"

namespace zar {

struct SmallFile {
    static constexpr std::uint64_t largest = 8 << 10;  // to move more in memory costs more than to ask

    std::uint64_t size = 0, written = 0;  // as a list has shown it, in steps of 100 ns since 1601
    std::vector<BYTE> content;            // empty when it has to be read as others are
};

// As CreateFileW, for one that is there.
HANDLE openSmallFile(const WCHAR* name, DWORD access, DWORD share, DWORD flags, SmallFile& file);

}  // namespace zar
