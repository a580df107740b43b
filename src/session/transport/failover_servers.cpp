/*
 * Takes the replication servers that come with a sign-on answer into the client's options. Each
 * record is read into a ReplServer, those without a complete address are left out, and the rest go
 * into the shared option set in one change. A flag inside the options decides which session gets
 * to do this: it is tested and set within the change, so of several sessions that sign on together
 * one wins. The options file is written in the same change, and a failed write is reported after
 * it.
 */
#include "session/transport/failover_servers.h"

#include <algorithm>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/replication.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "settings/client_options.h"

namespace zar {
namespace {

constexpr std::uint8_t addressInvalid = 2, nothingToFailOverTo = 3;  // serverAddrRC
constexpr std::size_t longestName = 64, longestPort = 32, guidSize = 16;

// 0 for what is no port.
std::int32_t portOf(std::u16string_view text) {
    std::size_t end = 0;
    const std::int64_t port = StrToI64(text, &end);
    // The number has to fill the whole text: "1500x" gives 0, and so does 65536.
    return end == text.size() && port >= 1 && port <= 65535 ? static_cast<std::int32_t>(port) : 0;
}

std::u16string guidText(ByteView guid) {
    std::u16string text;
    // Too few bytes give an empty text, for which isUsable then drops the server.
    if (guid.size() < guidSize) return text;
    for (const std::uint8_t byte : guid.first(guidSize)) {
        if (!text.empty()) text += u'.';
        text += formatText(u"%02x", byte);
    }
    return text;
}

// Names and addresses go into a file of options: only plain words may.
bool isUsable(const ReplServer& server) {
    const auto isAddress = [](char16_t c) { return c > u' ' && c <= u'~'; };
    return optIsPlainWord(server.name) && optIsPlainWord(server.address) && !server.guid.empty() &&
           std::ranges::all_of(server.address, isAddress) && (server.tcpPort != 0 || server.sslPort != 0);
}

Rc readServer(const verb::ReplServer& record, const TextRules& rules, ReplServer& server) {
    std::u16string tcpPort, sslPort;
    FirstFailure failure;
    failure.note(record.serverName.read(server.name, rules, longestName));
    failure.note(record.hlAddress.read(server.address, rules, longestName));
    failure.note(record.llAddress.read(tcpPort, rules, longestPort));
    failure.note(record.SSLPORT.read(sslPort, rules, longestPort));
    server.tcpPort = portOf(tcpPort);
    server.sslPort =
        testFlag(TEST_REPLSERVERSSLPORT) ? testFlagNumber(TEST_REPLSERVERSSLPORT) : portOf(sslPort);
    server.guid = guidText(record.GUID);
    return failure.result();
}

// The first one that the server names is the one to turn to.
void addServers(clientOptions& options, std::vector<ReplServer>& servers) {
    options.myReplicationServers.clear();
    for (ReplServer& server : servers) {
        std::erase_if(options.replServers,
                      [&](const ReplServer& known) { return StriCmp(known.name, server.name) == 0; });
        // The name is copied before the next line moves the record away.
        options.myReplicationServers.push_back(server.name);
        options.replServers.push_back(std::move(server));
    }
    optMarkReplServers(options);
}

}  // namespace

Rc cuSignOnERespV3(SessionObject& session, const verb::SignOnEResp& response) {
    if (session.attr.onFailoverServer) return {};
    const std::uint8_t state = testFlag(TEST_REPLSERVERADDRRCERROR) ? addressInvalid : response.serverAddrRC;
    if (state == addressInvalid) {
        nlMsgTextLog(2119, state);
        return {};
    }
    // The number that was sent may exceed the records that came: 5 with 3 records gives 3.
    std::size_t count = std::min<std::size_t>(response.numReplServers, response.replServers.size());
    if (state == nothingToFailOverTo || testFlag(TEST_REPLREMOVENODECONFIG)) count = 0;
    // Leaves before the flag is set, so a session that signs on later can still bring the list.
    if (response.resultCode != 0) return {};

    std::vector<ReplServer> servers;
    for (std::size_t i = 0; i < count; ++i) {
        ReplServer server;
        // A record that can't be read gives up the whole list; an incomplete one is only passed
        // over.
        if (Rc rc = readServer(response.replServers[i], session.textRules(), server); rc.failed()) return rc;
        if (isUsable(server))
            servers.push_back(std::move(server));
        else
            ZAR_TRACE(TR_SESSION,
                      "cuSignOnERespV3: incomplete connection information received from server\n");
    }

    // One session after the other changes the options, and only the first finds something to do.
    bool fileFailed = false;
    const Rc changed = session.optionSet->change([&](clientOptions& options) {
        if (options.replServersFromServer) return rc::success;
        // Set before the early returns, so that an answer without servers counts as well.
        options.replServersFromServer = true;
        // Goes by count and not by servers: an empty answer clears the old list, but one whose
        // records were all unusable leaves it in place.
        const bool cleared = count == 0 && !options.myReplicationServers.empty();
        if (servers.empty() && !cleared) return rc::success;
        addServers(options, servers);
        if (!options.useReplicationFailover) return rc::success;
        options.myPrimaryServerName = session.attr.serverName;
        fileFailed = optSaveReplConnInfo(options) == rc::writeFailed;
        return rc::success;
    });
    if (fileFailed) (void)cuLogEvent(eventTo::server, &session, 2118);
    return changed;
}

}  // namespace zar
