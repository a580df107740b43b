// The large holes of a file: its data is sent without them.
#pragma once

#include <cstdint>
#include <vector>

#include "filedata/blocks/sparse_ranges.h"

namespace zar {

// Each is so many of these.
inline constexpr std::uint64_t holeUnit = 4 << 20;

// With some data in front of each and behind the last one. Empty when the file system can't tell.
std::vector<SparseRange> largeHoles(HANDLE file, std::uint64_t fileSize);

}  // namespace zar
