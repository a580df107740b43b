// Copies the stream of an object that is open for reading, with all that belongs to the object.
#pragma once

#include <functional>

#include "filedata/fio.h"

namespace zar {

// A thread reads ahead while the caller's writes, up to four blocks of 256 KiB. Without such a thread
// the caller's does both. The first failure of either ends the copy: what was written is for the caller
// to remove.
Rc FileBackupCopy(fioHandle& source, const std::function<Rc(ByteView)>& write);

}  // namespace zar
