// What a client tells the storage agent of its options, in the field
// lanFreeOptionsStruct of GetClientInfoResp: a record of fixed size in the
// machine's own byte order, with UTF-16 texts that end at a zero.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>

#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

struct LanFreeOptions {
    static constexpr std::size_t size = 9336;
    using Block = std::array<std::uint8_t, size>;

    std::uint32_t noPasswordStore = 0;  // session attribute 24
    std::u16string passwordDir, clientDir, serverName, language, errorLogName;
    std::uint32_t applType = 0;
    std::uint32_t tcpPort = 0, tcpClientPort = 0, tcpWindowSize = 0, tcpSendBuffSize = 0;
    std::uint32_t tcpDebug = 0, tcpNodelay = 0, tcpBuffSize = 0;
    std::u16string icsSName;  // at most 8 characters
    std::u16string tcpServerAddress, tcpClientAddress;
    std::uint32_t commMethod = 0, lanFreeSsl = 0, enableLanFree = 0;
    std::uint32_t lanFreeCommMethod = 0, lanFreeTcpPort = 0;
    std::u16string lanFreeTcpServerAddress;
    std::uint32_t lanFreeShmPort = 0;

    Rc write(Block& block) const;  // rc::nameTooLong for a text that does not fit its place
    Rc read(ByteView block);       // rc::outOfSequence for a block of another size

    friend bool operator==(const LanFreeOptions&, const LanFreeOptions&) = default;
};

}  // namespace zar
