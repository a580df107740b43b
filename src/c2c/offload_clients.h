// Backups of this machine's snapshots that another client does, through its agent.
#pragma once

#include <memory>

#include "snapshot/offloaded_backup.h"

namespace zar {

class AgentClients final : public OffloadClients {
public:
    // With the stored password of the agent.
    Rc open(const OffloadTarget& target, std::unique_ptr<OffloadSession>& session) override;
};

}  // namespace zar
