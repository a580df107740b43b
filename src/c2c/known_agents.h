// Agents that this client has used before, and their passwords.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "c2c/agent_sign_on.h"
#include "reduction/codes.h"

namespace zar {

// Who calls whom: "HOST" or "HOST:PORT". False for what is no address.
bool callTo(const std::string& address, AgentCall& call);

// Without asking anybody: by the password that is typed, or stored, or as a program of the agent's
// own installation. rc::noPassword when there is none; the call then waits for one.
Rc openKnownAgent(AgentCall& call, AgentSession& agent, const Secret& typed = {});

// Their addresses, as they were typed.
std::vector<std::string> knownAgents();
// That of a machine by its name: the one by which it was used, or the name itself.
std::string addressOf(std::u16string_view machine);
// After the call was successful.
void rememberAgent(const std::string& address, const AgentCall& call);

}  // namespace zar
