// The server's log tells who has looked into the backup of which machine, and until when.
#pragma once

#include <functional>
#include <string_view>

#include "base/messages/messages.h"
#include "base/rc.h"

namespace zar {

class SessionObject;

struct MountEvents {
    MessageNumber begins, ends, fails;
};
inline constexpr MountEvents mountEvents{14444, 14445, 14446}, cleanupEvents{14447, 14448, 14449};

// Does the work and answers what it answered.
Rc vmVddkFileLevelRestoreVM(SessionObject& session, std::u16string_view machine, const MountEvents& events,
                            const std::function<Rc()>& work);

}  // namespace zar
