// A backup that an agent does for another machine: it reads a folder of that one from a snapshot, and
// the server keeps it as if that machine had sent it.
#pragma once

#include "c2c/agent_work.h"
#include "programs/client.h"
#include "programs/console.h"

namespace zar {

Rc backUpLent(Client& client, Console& console, const AgentBackup& backup);

}  // namespace zar
