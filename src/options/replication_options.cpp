// REPLSERVERNAME begins an entry of the list of replication servers, the other
// options fill it, MYREPLICATIONSERVER chooses one of the list.
#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/replication.h"
#include "options/table/option_callbacks.h"
#include "settings/client_options.h"
#include "settings/codes.h"
#include "settings/option_ids.h"

namespace zar {
namespace {

ReplServer* findServer(clientOptions& options, std::u16string_view name) {
    const auto found = std::ranges::find_if(
        options.replServers, [&](const ReplServer& server) { return StriCmp(server.name, name) == 0; });
    return found == options.replServers.end() ? nullptr : &*found;
}

void beginServer(clientOptions& options, std::u16string_view name) {
    ReplServer* server = findServer(options, name);
    if (!server) {
        server = &options.replServers.emplace_back();
        server->name = name;
    }
    options.replServerInHand = static_cast<std::size_t>(server - options.replServers.data());
}

Rc chooseServer(clientOptions& options, std::u16string_view name) {
    options.myReplicationServers.assign(1, std::u16string(name));
    ReplServer* server = findServer(options, name);
    if (!server) return rc::success;
    if (server->address.empty() || server->guid.empty()) {
        options.replServerInHand = 0;
        return rc::optionInvalid;
    }
    server->used = true;
    options.failOverMode = true;
    return rc::success;
}

}  // namespace

std::int32_t optReplicaPort(const ReplServer& server, bool tls) {
    const std::int32_t port = tls ? server.sslPort : server.tcpPort;
    return port != 0 ? port : tls ? server.tcpPort : server.sslPort;
}

bool optIsPlainWord(std::u16string_view text) {
    return !text.empty() && std::ranges::none_of(text, [](char16_t c) {
        return c == u'"' || c == u'\'' || CharIsSpace(c) || CharIsCntrl(c);
    });
}

void optPrintReplServer(const ReplServer& server) {
    const auto shown = [](const std::u16string& text) {
        return text.empty() ? std::u16string_view(u"N/A") : std::u16string_view(text);
    };
    ZAR_TRACE(TR_CONFIG,
              "Fail Over TCP Server Name: %s Address: %s Port: %d SSL Port: %d GUID: %s Used: %s\n",
              shown(server.name), shown(server.address), server.tcpPort, server.sslPort, shown(server.guid),
              server.used ? "yes" : "no");
}

void optMarkReplServers(clientOptions& options) {
    options.failOverMode = false;
    for (ReplServer& server : options.replServers) {
        server.used = std::ranges::any_of(options.myReplicationServers, [&](const std::u16string& name) {
            return StriCmp(name, server.name) == 0;
        });
        options.failOverMode |= server.used;
    }
}

Rc optReplServerCallback(OptionValue& value) {
    ZAR_TRACE(TR_CONFIG, "Entering optReplServerCallback(), source = %d", value.source);
    clientOptions& options = value.options();
    const OptionId id = value.row.id;
    const bool isPort = id == OptionId::replTcpPort || id == OptionId::replSslPort;

    std::u16string_view text = optWithoutQuotes(value);
    std::u16string word;
    if (const Rc rc = optReadWord(text, word); rc.failed()) return rc;
    if (!optIsPlainWord(word)) return rc::optionInvalid;
    std::u16string_view digits = word;
    const std::int64_t port = isPort ? optReadNumber(digits).value_or(-1) : 0;
    if (port < 0 || port > 65535) return rc::optionInvalid;
    if (!isPort && word.size() > static_cast<std::size_t>(value.row.reading.maximum))
        return rc::optionInvalid;
    if (!value.store()) return rc::success;

    if (options.appType == ProgramType::api && testFlag(TEST_REPLDISABLEAPIFAILOVER)) {
        ZAR_TRACE(TR_CONFIG, "optReplServerCallback: API...disabling fail over support returning RC_OK\n");
        options.failOverMode = false;
        return rc::success;
    }
    Rc rc;
    if (id == OptionId::replServerName) {
        beginServer(options, word);
    } else if (id == OptionId::myReplicationServer) {
        rc = chooseServer(options, word);
    } else if (options.replServers.empty()) {
        return rc::optionInvalid;
    } else {
        ReplServer& server = options.replServers[options.replServerInHand];
        if (id == OptionId::replTcpServerAddress) server.address = word;
        if (id == OptionId::replServerGuid) server.guid = word;
        if (id == OptionId::replTcpPort) server.tcpPort = static_cast<std::int32_t>(port);
        if (id == OptionId::replSslPort) server.sslPort = static_cast<std::int32_t>(port);
    }
    if (!options.replServers.empty()) optPrintReplServer(options.replServers[options.replServerInHand]);
    return rc;
}

}  // namespace zar
