// The way to the agent of another machine: who asks, with which password, and what went wrong.
#pragma once

#include "c2c/agent_sign_on.h"
#include "programs/command_line.h"
#include "programs/console.h"

namespace zar {

class SessionObject;

// The agent that the line names, as "HOST" or "HOST:PORT". A failure has been explained.
Rc openAgent(Console& console, const CommandLine& line, AgentSession& agent);

// The machine that reads this one's files in its place, when OFFLOADNODENAME names one: whether it can.
Rc meetOffloadAgent(Console& console, const CommandLine& line, SessionObject& session, AgentSession& agent);

// That of a machine by its name, or by its address. Both have to use the session's server.
Rc openAgentOf(Console& console, std::u16string_view machine, SessionObject& session, AgentSession& agent,
               const Secret& password = {});

void tellFolderIsClosed(Console& console, const CommandLine& line, const std::string& there);

}  // namespace zar
