// The run that brings a backup of the system state.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "programs/client.h"
#include "sysstate/state_restore.h"

namespace zar {

// Without a folder to where the machine's objects take it.
Rc bringSystemState(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
                    const std::optional<std::u16string>& folder, SystemStateRestore& restore);

}  // namespace zar
