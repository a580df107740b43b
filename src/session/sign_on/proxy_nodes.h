// Acting for another node, and where the clients of nodes listen.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/codes.h"
#include "session/conversation/answer_loop.h"

namespace zar {

class SessionObject;

// The server's refusals are 5701 plus its own code.
Rc cuProxyNodeBegin(SessionObject& session, std::u16string_view node);
Rc cuProxyNodeEnd(SessionObject& session);
// Ends both: what the server allows the node goes into the attributes.
Rc cuProxyNodeOpResp(SessionObject& session);

struct ProxyNode {
    std::u16string target, peer;  // the node to act for; one that may do so too
    std::u16string hlAddress, llAddress;
};
Rc cuProxyQry(SessionObject& session, std::uint8_t type, std::u16string_view node);
Rc cuProxyNodeQryResp(AnswerLoop& answers, ProxyNode& node);  // rc::finished at the end

// Where this node's client acceptor listens. serverRc is the server's own code.
Rc cuRegisterCad(SessionObject& session, std::u16string_view hlAddress, std::u16string_view llAddress,
                 std::uint32_t& serverRc);

}  // namespace zar
