// Whose node speaks at the other end of a line between two clients. Names can be claimed: what counts is who
// has signed on at the server that both use (wire/line_owner.h).
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "session/transport/comm_object.h"
#include "settings/current_options.h"

namespace zar {

class SessionObject;

// The line is that of the node for which this session acts, as long as the session lasts. An older server
// can't tell the agent, which then says what it does not do.
Rc claimLine(SessionObject& server, const CommObject& line);
// By a session of its own. Null when there is none.
std::shared_ptr<SessionObject> claimLine(const CommObject& line, std::shared_ptr<OptionSet> options);

bool isLineOf(SessionObject& server, const CommObject& line, std::u16string_view node);

// What an agent has to know of the nodes that use it. The program that is one puts this in place.
class NodeProofs {
public:
    virtual ~NodeProofs() = default;
    // Whether there is something here that only this node may see.
    virtual bool showsTo(const std::u16string& node) = 0;
    virtual bool isOf(const CommObject& line, const std::u16string& node) = 0;
};

}  // namespace zar
