// Names that Windows gives to volumes: "\\?\Volume{...}" and serial numbers. They
// are made from what identifies the file system and the directory in it, so they
// stay the same while the volume does, wherever it is mounted.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/names/path_map.h"

namespace zar {

// Without a backslash at its end; empty when the directory can't be reached.
std::u16string guidNameOf(const Volume& volume);
DWORD serialNumberOf(const Volume& volume);

// Stands for the file system that a directory lies on, the same after a restart and for a
// snapshot of it. 0 when it can't be told.
std::uint64_t fileSystemNumberOf(std::u16string_view directory);

// Whether the files in a directory have the same numbers after a restart; yes when it is gone meanwhile.
bool keepsFileNumbers(std::u16string_view directory, std::uint64_t volume);

// The drive whose GUID name the path begins with, or null.
const Volume* volumeByGuidName(const PathMap& map, std::u16string_view path);

}  // namespace zar
