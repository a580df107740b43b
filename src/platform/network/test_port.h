// A port of the loopback address for tests that listen on the same one several times: while this
// lives, the kernel gives it to nobody else.
#pragma once

#include <gtest/gtest.h>

#include "platform/network/sockets.h"

namespace winsock {

class KeptPort {
public:
    KeptPort() {
        EXPECT_EQ(bind(socket_, address_), 0);  // and never listens
        EXPECT_EQ(getsockname(socket_, address_), 0);
    }
    ~KeptPort() { (void)closesocket(socket_); }
    KeptPort(const KeptPort&) = delete;
    KeptPort& operator=(const KeptPort&) = delete;

    std::uint16_t number() const { return address_.port; }

private:
    const SOCKET socket_ = socket(Family::ipv4);
    Address address_ = Address::loopback(Family::ipv4, 0);
};

// Many containers have none.
inline bool hasIpv6() {
    const SOCKET probe = socket(Family::ipv6);
    const bool has = bind(probe, Address::loopback(Family::ipv6, 0)) == 0;
    (void)closesocket(probe);
    return has;
}

}  // namespace winsock
