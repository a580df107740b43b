// Small questions to the server, each answered by one verb.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "base/text/ds_date.h"
#include "session/conversation/answer_loop.h"

namespace zar {

class SessionObject;

Rc cuAskPing(VerbParty& party);
Rc cuPing(VerbParty& party);

struct ServerTime {
    dsDate local, gmt;
};
Rc cuGetServerTime(VerbParty& party, ServerTime& time);

// What a storage agent has moved for this session.
struct AgentTraffic {
    std::uint64_t bytesSent = 0, bytesReceived = 0, dataBytesSent = 0, dataBytesReceived = 0;
};
Rc cuGetStats(VerbParty& party, AgentTraffic& traffic);

// How the server wants files to be cut into chunks; goes into the attributes. rc::commEnded for a server
// without deduplication, rc::outOfSequence for parameters that nobody could work with.
Rc cuAskDedupParms(SessionObject& session);
Rc cuGetDedupParms(SessionObject& session);

// Nodes of the server.
struct NodeDescription {
    std::u16string name, platform, policyDomain;
    std::uint8_t type = 0;
    std::uint32_t daysSinceAccess = 0, daysSincePasswordSet = 0;
    bool locked = false;
};
Rc cuSendQryNodes(VerbParty& party, std::u16string_view name, std::uint8_t type);
Rc cuGetQryNodesResp(AnswerLoop& answers, NodeDescription& node);  // rc::finished at the end

// Tells the virtual server what the coming transaction is bound to.
Rc cuSendVsTxnMcSetting(VerbParty& party, std::uint32_t mgmtClass, std::uint32_t copyGroup, bool archive);

// A server that calls for a schedule names the node that it wants. rc::otherNodeWanted when it is not this
// one.
Rc cuProcessSchedPing(const SessionObject& session, ByteView ping);

// Answers a storage agent inside this process that asks for password and options. Any
// other that asks is refused with rc::outOfSequence, and the session closed.
Rc cuProcessGetClientInfo(SessionObject& session);

}  // namespace zar
