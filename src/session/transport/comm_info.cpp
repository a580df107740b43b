/*
 * Turns the client's options, and what the caller knows better, into the settings of one
 * connection. setCommInfo fills what all methods share and then the part of the chosen method; for
 * TCP/IP it goes through fillTcp, where the caller's address and port win over the options. No
 * connection is opened here, but with TLS the disk may be asked where the key database lies.
 * Fields of the other methods keep what they held before, except shmPort, which starts from 0.
 */
#include "session/transport/comm_info.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/trace/trace.h"
#include "options/files/default_names.h"
#include "options/table/option_text.h"
#include "platform/text/text.h"
#include "session/codes.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

Rc fillTcp(TcpInfo& info, const clientOptions& options, const CommTarget& target) {
    info.serverAddress =
        target.serverAddress.empty() ? toUtf8(options.tcpServerAddress) : std::string(target.serverAddress);
    info.clientAddress = toUtf8(options.tcpClientAddress);
    if (std::max(info.serverAddress.size(), info.clientAddress.size()) > TcpInfo::longestAddress)
        return rc::invalidParameter;
    info.port = static_cast<std::uint16_t>(target.port > 0 ? target.port : options.tcpPort);
    info.clientPort = static_cast<std::uint16_t>(options.tcpClientPort);
    info.buffSize = options.tcpBuffSize;
    // A window that nobody asked for would keep the system from finding a better one.
    const bool windowGiven = options.setBy[static_cast<std::size_t>(OptionId::tcpWindowSize)] != 0;
    // A negative value would become a huge unsigned number, so it is raised to 0 before the cast,
    // and 0 leaves the choice to the system.
    info.windowSize = windowGiven ? static_cast<std::uint32_t>(std::max(options.tcpWindowSize, 0)) : 0;
    // The caller's info may have been filled before, so an old size has to go. A negative option
    // leaves it empty, while 0 counts as a size that was given.
    info.sendBuffSize.reset();
    if (options.tcpSendBuffSize >= 0) info.sendBuffSize = static_cast<std::uint32_t>(options.tcpSendBuffSize);
    info.noDelay = options.tcpNoDelay;
    info.debug = options.tcpDebug;
    return {};
}

}  // namespace

std::u16string keyDatabasePath(const clientOptions& options) {
    constexpr std::u16string_view name = u"zarcert.kdb";
    if (options.appType == ProgramType::api) {
        // The directory is what stands before the last backslash; a path without one gives an
        // empty directory.
        const std::size_t end = options.optionsFilePath.rfind(u'\\');
        const std::u16string path =
            optJoinPath(end == std::u16string::npos ? u"" : options.optionsFilePath.substr(0, end), name);
        if (psFileExists(path)) return path;
        ZAR_TRACE(TR_COMM, "key database file '%s' does not exist\n", path);
    }
    return optJoinPath(optGetConfigDir(options), name);
}

Rc setCommInfo(CommInfo& info, const clientOptions& options, CommMethod method, bool ssl,
               const CommTarget& target) {
    ZAR_TRACE(TR_COMMDETAIL, "setCommInfo: Entry: Getting information for communication method %d.\n",
              static_cast<int>(method));
    info.method = method;
    info.ssl = ssl;
    if (ssl) info.keyDatabase = keyDatabasePath(options);
    info.fipsMode = options.sslFipsMode;
    const auto isGiven = [&](OptionId id) { return options.setBy[static_cast<std::size_t>(id)] != 0; };
    info.shmPort = 0;
    switch (method) {
        case CommMethod::tcpip:
        case CommMethod::v6Tcpip:
            if (const Rc rc = fillTcp(info.tcp, options, target); rc.failed()) return rc;
            // Shared memory is tried first only if the user chose neither a method nor TLS. With
            // port 1500 and neither option set, shmPort becomes 1500; once either is set it stays
            // 0.
            if (!isGiven(OptionId::commMethod) && !isGiven(OptionId::ssl)) info.shmPort = info.tcp.port;
            return {};
        case CommMethod::namedPipes:
            info.namedPipe = options.namedPipeName;
            return {};
        case CommMethod::sharedMem:
            info.shmQueueName = options.shmQueueName;
            // A server is known by one number, whichever way leads to it.
            info.shmPort =
                static_cast<std::uint32_t>(isGiven(OptionId::shmPort) ? options.shmPort : options.tcpPort);
            return {};
        case CommMethod::tsMem:
            info.listenerName = target.listenerName;
            return {};
    }
    return rc::unknownCommMethod;
}

}  // namespace zar
