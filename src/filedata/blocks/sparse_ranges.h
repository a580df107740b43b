// Which parts of a sparse file hold data.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/types.h"

namespace zar {

struct SparseRange {
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
    std::uint64_t end() const { return offset + length; }

    friend bool operator==(const SparseRange&, const SparseRange&) = default;
};

// In the order of the file. A file that is missing has none.
Rc QueryAllocatedRanges(std::u16string_view name, std::vector<SparseRange>& ranges);
Rc QueryAllocatedRanges(HANDLE file, std::uint64_t fileSize, std::vector<SparseRange>& ranges);

// Closes the smallest holes until no more than `most` ranges are left.
void joinRanges(std::vector<SparseRange>& ranges, std::size_t most);

}  // namespace zar
