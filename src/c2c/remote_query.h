// What another client has backed up, as its agent tells.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "c2c/agent_work.h"
#include "wire/client_application_verbs.h"

namespace zar {

// Hands each version on, and the texts that the agent has for people. abortReason::noMatch for none.
Rc queryBackups(CommObject& line, const AgentQuery& query,
                const std::function<void(const FoundBackup&)>& found,
                const std::function<void(const std::string&)>& say);

// What the agent's writers keep in order, likewise, and where its databases lie.
Rc queryComponents(CommObject& line, const std::function<void(const FoundComponent&)>& found,
                   const std::function<void(const std::string&)>& say);

// The volumes that have versions on their own disks.
Rc queryCapacity(CommObject& line, std::u16string_view asNode,
                 const std::function<void(const FoundVolume&)>& found,
                 const std::function<void(const std::string&)>& say);

// The virtual machines of the agent's computer, or the one of this name, and its groups of them.
Rc queryMachines(CommObject& line, std::u16string_view name, std::vector<FoundMachine>& found,
                 const std::function<void(const std::string&)>& say);
Rc queryMachineGroups(CommObject& line, std::vector<std::u16string>& found);

// The backups of virtual machines whose files are seen there.
Rc querySeenBackups(CommObject& line, std::vector<SeenBackup>& found);

AgentState stateOf(const verb::IcQryAppResp& answer);
Rc queryState(CommObject& line, AgentState& state);
Rc queryWriters(CommObject& line, AgentWriters& writers);
// Ends all that the agent does for others.
Rc stopAgentsWork(CommObject& line);

}  // namespace zar
