// Where a connection goes and how: the settings of each communication method,
// taken from the options and overruled by the caller.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "settings/option_values.h"

namespace zar {

struct clientOptions;

struct TcpInfo {
    static constexpr std::size_t longestAddress = 64;

    std::string serverAddress;  // a name or a numeric address, IPv4 or IPv6
    std::uint16_t port = 1500;
    std::string clientAddress;
    std::uint16_t clientPort = 1501;            // where the client listens for its server
    std::uint32_t buffSize = 32768;             // small writes are gathered up to this size
    std::uint32_t windowSize = 0;               // bytes; 0 lets the system find the best
    std::optional<std::uint32_t> sendBuffSize;  // the same for sending; else the window size
    bool noDelay = true;
    bool debug = false;
};

struct CommInfo {
    CommMethod method = CommMethod::tcpip;
    TcpInfo tcp;
    bool ssl = false;  // TLS over TCP/IP
    bool fipsMode = false;
    std::u16string keyDatabase;  // with ssl: the certificates that are trusted, see tls.h
    std::u16string namedPipe;
    std::u16string shmQueueName;
    // With TCP/IP: where a server on this machine is looked for first; 0 for nowhere.
    std::uint32_t shmPort = 0;
    // The listener inside this process: "VS_LANFreeMode"; empty for the one without a name.
    std::u16string listenerName;
    bool largeVerbs = false;        // both ends take verbs above 32 KiB
    std::uint8_t extraBuffers = 0;  // beyond the standard ones
};

// "zarcert.kdb" beside the options file for applications that have one there,
// else in the client's directory.
std::u16string keyDatabasePath(const clientOptions& options);

// What a caller knows better than the options.
struct CommTarget {
    std::string_view serverAddress;  // empty: as the options say
    std::int32_t port = 0;           // 0: as the options say
    std::u16string_view listenerName;
};

// rc::unknownCommMethod for a method that does not exist, rc::invalidParameter for an address that is too
// long: it is never cut, for that would be another host.
Rc setCommInfo(CommInfo& info, const clientOptions& options, CommMethod method, bool ssl,
               const CommTarget& target = {});

}  // namespace zar
