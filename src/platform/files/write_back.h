// Files whose data should reach the disk soon, though nobody waits for it yet.
#pragma once

#include <cstdint>

#include "platform/processes/handles.h"

namespace zar {

// Lets the disk begin with this part of the file; 0 is all to its end. Only a flush tells whether it arrived.
void startWriteBack(HANDLE file, std::uint64_t offset, std::uint64_t length);

}  // namespace zar
