// Which parts of a file hold data and which are holes.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/files/object_ref.h"
#include "platform/types.h"

namespace zar {

struct AllocatedRange {
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
};

// The ranges with data between offset and offset + length, in the order of the file;
// its file pointer stays. Stops after `most` of them. Answers 0 or a Win32 code. A
// descriptor that was not opened for reading is opened again.
DWORD allocatedRanges(const ObjectRef& object, int descriptor, std::uint64_t offset, std::uint64_t length,
                      std::vector<AllocatedRange>& ranges, std::size_t most = SIZE_MAX);

}  // namespace zar
