// What was printed may still be on its way, and the disk behind it full.
#pragma once

#include <cstdio>
#include <string>

namespace zar {

// Sends the rest. Empty when all has arrived, else why not: "No space left on device". A stream tells
// of each failure once.
std::string lossOf(std::FILE* stream);

}  // namespace zar
