// Which bytes of a device a mounted file system uses, and where a file's data lies on it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/types.h"

namespace zar {

struct ByteRange {
    std::uint64_t start = 0, length = 0;

    std::uint64_t end() const { return start + length; }
    friend bool operator==(const ByteRange&, const ByteRange&) = default;
};

// In order, and those that touch become one, or have no more than `gap` between them.
void joinRanges(std::vector<ByteRange>& ranges, std::uint64_t gap = 0);

// All that the file system does not call free, in order. 0, or a Win32 code: ERROR_NOT_SUPPORTED for one that
// does not tell or that lies on several devices.
DWORD usedSpace(const std::string& directory, std::vector<ByteRange>& used);

struct FilePiece {
    std::uint64_t offset = 0;  // in the file
    ByteRange place;           // on the device
};
// Holes are left out, and what has no place on the disk yet.
DWORD filePieces(const std::string& file, std::vector<FilePiece>& pieces);

}  // namespace zar
