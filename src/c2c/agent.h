// The agent's end of a conversation between two clients: lets the other one in and does what it asks
// for, until it says good-bye.
//
//     AcceptorObj acceptor([&](CommObject& line) { serveVisitor(line, door, work); });
#pragma once

#include "c2c/agent_work.h"

namespace zar {

void serveVisitor(CommObject& line, const AgentDoor& door, AgentWork& work);

}  // namespace zar
