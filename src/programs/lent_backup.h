// A backup that an agent does for another machine: it reads folders of that one, or the files of a
// component, from snapshots, and the server keeps them as if that machine had sent them.
#pragma once

#include "c2c/agent_work.h"
#include "programs/client.h"
#include "programs/console.h"

namespace zar {

Rc backUpLent(Client& client, Console& console, const AgentBackup& backup, AgentReport& report);

}  // namespace zar
