#include "system/machine/directory_overrides.h"

#include <algorithm>
#include <string>
#include <vector>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "platform/network/directory_service.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/machine/file_subsystem.h"

namespace zar {
namespace {

#define FUNCTION(name) \
    getFileSubsystemInfoHandle().libraries.function<decltype(name)>(SystemLibrary::directoryService, #name)

class Directory : NoCopy {
public:
    ~Directory() {
        if (session_) FUNCTION(krvAdSessionEnd)(session_);
    }

    Rc open() {
        auto* const start = FUNCTION(krvAdSessionStart);
        if (!start) return rc::libraryMissing;
        return start(1, 0, &session_, 0);
    }
    AdSession session() const { return session_; }

private:
    AdSession session_ = nullptr;
};

std::u16string ownNodeName() {
    std::u16string name = psUseClusterNodeName() ? psGetClusterName() : computerName();
    StrUprAscii(name);
    return name;
}

// The server's TCP/IP address, else its named pipe.
bool useServer(AdSession session, const std::string& server, clientOptions& options) {
    std::string address, port, pipe;
    if (FUNCTION(krvAdgetTcpInfoA)(session, server, address, port) == 0) {
        options.tcpPort = StrToL(port);
        options.tcpServerAddress = toUtf16(address);
        options.commMethod = CommMethod::tcpip;
        ZAR_TRACE(TR_ACTIVEDIR, "node found at server '%s': TCP/IP, %s, %s\n", server, address, port);
        return true;
    }
    if (FUNCTION(krvAdgetNamedPipeInfoA)(session, server, pipe) != 0) return false;
    options.namedPipeName = toUtf16(pipe);
    options.commMethod = CommMethod::namedPipes;
    ZAR_TRACE(TR_ACTIVEDIR, "node found at server '%s': named pipe %s\n", server, pipe);
    return true;
}

}  // namespace

Rc psUseDirectoryOverrides(clientOptions& options) {
    Directory directory;
    if (const Rc rc = directory.open(); rc.failed()) {
        ZAR_TRACE(TR_ACTIVEDIR, "no session with the directory service: %d\n", rc);
        return rc;
    }
    if (options.nodeName.empty()) options.nodeName = ownNodeName();
    std::vector<std::string> servers;
    if (const Rc rc = FUNCTION(krvAdGetKRVServerlistA)(directory.session(), servers); rc.failed()) {
        ZAR_TRACE(TR_ACTIVEDIR, "the directory service lists no servers: %d\n", rc);
        return rc;
    }
    bool found = false;
    for (const std::string& server : servers) {
        std::vector<std::string> nodes;
        const Rc rc = FUNCTION(krvAdGetKRVNodeInfolistA)(directory.session(), server, nodes);
        if (rc.failed()) {
            ZAR_TRACE(TR_ACTIVEDIR, "the nodes of '%s' can't be listed: %d\n", server, rc);
            continue;
        }
        const bool knowsNode = std::ranges::any_of(
            nodes, [&](const std::string& node) { return StriCmp(toUtf16(node), options.nodeName) == 0; });
        if (knowsNode && useServer(directory.session(), server, options)) found = true;
    }
    return found ? Rc() : rc::refused;
}

}  // namespace zar
