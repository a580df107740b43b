// The machine's own UUID: made once, kept in the registry, known to servers and
// to virtual machines' backups.
#pragma once

#include <array>
#include <cstdint>

#include "base/codes.h"

namespace zar {

using MachineGuid = std::array<std::uint8_t, 16>;  // network byte order

MachineGuid utGuidCreate();

// rc::guidMissing when the machine has none yet, rc::guidUnreadable when it can't be told.
Rc utGuidRead(MachineGuid& guid);
Rc utGuidWrite(const MachineGuid& guid);

// Reads it, and makes it on a machine that has none. All who ask at once, in
// whatever process, get the same one.
Rc utGuidEnsure(MachineGuid& guid);

}  // namespace zar
