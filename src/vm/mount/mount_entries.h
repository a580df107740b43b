// The server's log tells who has looked into the backup of which machine or runs it from there, and until
// when.
#pragma once

#include <functional>
#include <string_view>

#include "base/messages/messages.h"
#include "base/rc.h"

namespace zar {

class SessionObject;

struct MachineEvents {
    MessageNumber begins, ends, fails;
};
inline constexpr MachineEvents mountEvents{14444, 14445, 14446}, cleanupEvents{14447, 14448, 14449};

// Does the work and answers what it answered. Without a session only a failure is logged, on this computer.
Rc vmVddkFileLevelRestoreVM(SessionObject* session, std::u16string_view machine, const MachineEvents& events,
                            const std::function<Rc()>& work);

}  // namespace zar
