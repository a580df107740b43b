// What a file system is known by, wherever it is mounted: a number that comes with it into other folders and
// through a restart.
#pragma once

#include <cstdint>
#include <string>

namespace zar {

// Of the file system that an open file or folder lies on; also one that was opened with O_PATH. Parts of one
// that count their files by themselves have numbers of their own. 0: it can't be told.
std::uint64_t volumeIdentity(int descriptor);

// Of the one that a folder lies on now; 1 when there is no such folder. 0 also where it says only on which
// device it lies: the next one there would be taken for the same.
std::uint64_t volumeIn(const std::string& folder);

}  // namespace zar
