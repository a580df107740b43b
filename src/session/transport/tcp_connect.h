// Finding a server in the network: its addresses, and the first of them that answers.
#pragma once

#include <chrono>
#include <stop_token>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "platform/network/sockets.h"
#include "session/transport/comm_info.h"

namespace zar {

inline constexpr std::chrono::seconds connectLimit{30};
// For a server that says nothing, once the process was asked to end: none when one was waited for already.
std::chrono::seconds endingLimit();
void noteSilenceAtEnd();

// Every address of the server in the resolver's order, with the port; rc::serverNotResolved when
// the name has none. Method 1 takes the IPv4 ones where there are any.
Rc GetHostnameOrNumber(std::string_view server, std::uint16_t port, CommMethod method,
                       std::vector<winsock::Address>& addresses, const std::stop_token& stop = {});

// Tries the addresses one after the other, each a moment after the one before,
// and takes the first connection: a dead address costs a moment, not its time-out.
// INVALID_SOCKET when none answers; WSAGetLastError() then tells why.
winsock::SOCKET connectToAny(const std::vector<winsock::Address>& addresses, const TcpInfo& info,
                             const std::stop_token& stop = {});

void SetSocketOptions(winsock::SOCKET socket, const TcpInfo& info);

// The numeric address of a host, or of this computer for an empty name; empty
// when it can't be resolved.
std::u16string hostAddress(std::u16string_view host, CommMethod method);

}  // namespace zar
