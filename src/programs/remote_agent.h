// The way to the agent of another machine: who asks, with which password, and what went wrong.
#pragma once

#include <string>
#include <vector>

#include "c2c/agent_sign_on.h"
#include "programs/command_line.h"
#include "programs/console.h"

namespace zar {

// The agent that the line names, as "HOST" or "HOST:PORT". A failure has been explained.
Rc openAgent(Console& console, const CommandLine& line, AgentSession& agent);

// The addresses of those that were opened before, and one of them without asking anybody:
// 137 when no password for it is stored.
std::vector<std::string> knownAgents();
Rc openKnownAgent(const std::string& address, AgentSession& agent);

}  // namespace zar
