// Numbers of processes come again, on a busy computer within a minute: the one that has a number now may not
// be the one that has left it somewhere.
#pragma once

#include <sys/types.h>

#include <chrono>

namespace zar {

// Whether the process still runs that had this number so long ago. Where nobody can tell how old the one is
// that has it now, that counts for it.
bool isStillRunning(pid_t number, std::chrono::milliseconds ago);

}  // namespace zar
