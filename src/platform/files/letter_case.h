// Whether a disk takes "File" and "file" for one name.
#pragma once

#include <string>

namespace zar {

// Of two such files in `folder`, or in the nearest one above it that is there, only one could exist: on FAT
// and exFAT, and on some others as they are mounted. Where its kind does not tell, a file is made for a
// moment.
bool ignoresLetterCase(std::string folder);

}  // namespace zar
