// A machine in a folder comes back as a folder: its configuration as it was, byte for byte, and a file for
// each of its disks. It takes its name when everything is in it; an old one goes last.
#pragma once

#include "vm/restore/machine_restore.h"

namespace zar {

// Machines of this computer's own host come back there.
class ExportedRestore final : public MachineRestore {
public:
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
