/*
 * Wraps two TCP socket options: one reads a counter of acknowledged bytes, the other caps the
 * segment size.
 */
#include "platform/network/line_facts.h"

#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace winsock {

std::uint64_t confirmedBytes(SOCKET socket) {
    tcp_info line = {};  // the C library's own has fewer fields
    socklen_t size = sizeof line;
    const bool known = ::getsockopt(static_cast<int>(socket), IPPROTO_TCP, TCP_INFO, &line, &size) == 0;
    // A failed query reads as 0, the same as a connection with nothing confirmed yet.
    return known ? line.tcpi_bytes_acked : 0;
}

int setLargestSegment(SOCKET socket, int bytes) {
    return ::setsockopt(static_cast<int>(socket), IPPROTO_TCP, TCP_MAXSEG, &bytes, sizeof bytes);
}

}  // namespace winsock
