// What stands for a file as its last change has left it, see depAttrib_t::changeMark.
#pragma once

#include <cstdint>

#include "platform/types.h"

namespace zar {

// But for justChanged. The file has number 0 where its file system keeps none.
std::uint64_t fioMarkOfChange(std::uint64_t changeTime, std::uint64_t fileIndex);

// An open file is the one that was seen with this mark. While folders take turns, its name may have led to
// another one of the same size and date.
bool fioHasMark(HANDLE file, std::uint64_t mark);
// It was when it was opened, whatever has changed since.
bool fioHadMark(HANDLE file, std::uint64_t mark);
// Of a folder: it was made when the one with this mark was, and nobody can make another one so.
bool fioIsFolderWithMark(HANDLE folder, std::uint64_t mark);
// Its size, and when it was written to last, as attribute records have them.
bool fioHasSizeAndDate(HANDLE file, std::uint64_t size, std::uint64_t written);

}  // namespace zar
