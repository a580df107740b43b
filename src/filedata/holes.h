// The large holes of a file: its data is sent without them.
#pragma once

#include <cstdint>
#include <vector>

#include "filedata/blocks/sparse_ranges.h"
#include "object/file_spec.h"

namespace zar {

// Each is so many of these.
inline constexpr std::uint64_t holeUnit = 4 << 20;

// Packed they still take a two-thousandth, and servers limit what objects have beside their chunks, each by
// itself and those of a node that come at the same time. A file with more sends the size of each.
inline constexpr std::uint64_t mostPackedHoles = std::uint64_t{40} << 30;

// With some data in front of each and behind the last one. Empty when the file system can't tell.
std::vector<SparseRange> largeHoles(HANDLE file, std::uint64_t fileSize);

// It has no more data than that. Nobody knows of a file that can't be opened.
bool isMostlyHoles(const fileSpec_t& spec, std::uint64_t mostData);

}  // namespace zar
