// What the system knows of a connection beyond what its sockets tell everybody.
#pragma once

#include <cstdint>

#include "platform/network/sockets.h"

namespace winsock {

// What the other machine has confirmed since the connection was made.
std::uint64_t confirmedBytes(SOCKET socket);
// How much a packet takes at most, both ways; before it is connected. 0, or -1 with the last error.
int setLargestSegment(SOCKET socket, int bytes);

}  // namespace winsock
