// The run that brings a backup of the system state.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "programs/client.h"
#include "sysstate/state_restore.h"

namespace zar {

// How much came is no news where something else is done with it.
enum class Figures : bool { hidden, shown };
// Without a folder to where the machine's objects take it. `mayBeStrangers`: some of it lay readable
// where it should not have, and can be theirs who have no key.
Rc bringSystemState(Client& client, Console& console, const std::shared_ptr<SessionObject>& session,
                    const std::optional<std::u16string>& folder, SystemStateRestore& restore,
                    Figures figures = Figures::shown, bool* mayBeStrangers = nullptr);

// Restores that were killed while they changed the machine have left parts of two states. Each command says
// so until the same restore has come to its end, or people have given it up. False when there are none.
bool tellOfHalfStates(Console& console);
bool giveUpHalfStates(Console& console);  // the same

// Images that killed restores may have written only in part. False when there are none.
bool tellOfHalfImages(Console& console);
bool giveUpHalfImages(Console& console);

}  // namespace zar
