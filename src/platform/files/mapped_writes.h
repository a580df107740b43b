// Programs that write to a file through their memory, as LMDB does. The first write to a page gives the file
// a new date, and later ones none until that page lies on the disk: who notes the date in between, and has
// read the file, hears nothing of them.
#pragma once

#include <ctime>

#include "platform/types.h"

namespace zar {

// 0 when nobody has the file open to write, or has it in his memory so; else errno, also where that can't be
// told.
int whyNoLease(int descriptor);

// Whether the system has brought the pages of a file that was changed then to the disk.
bool isSettled(std::time_t changed);

// From now on each write gives this open file a new date. Nothing is done for those that are settled, or that
// nobody writes to.
void settleDates(HANDLE file);

}  // namespace zar
