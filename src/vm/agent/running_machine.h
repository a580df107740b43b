// The disks of a machine of this computer as they are at one moment. It runs on, and its host keeps the
// moment as long as this object is there.
#pragma once

#include <optional>
#include <string_view>

#include "vm/agent/shown_disks.h"
#include "vm/backup/machine_snapshot.h"
#include "vm/backup/utility_thread.h"
#include "vm/machine/machine_hosts.h"

namespace zar {

class RunningMachine {
public:
    ~RunningMachine();

    // By its identifier. rc::vmNotFound
    Rc open(std::u16string_view id);
    // Those that its backups take. They are read from here.
    Rc show(ShownDisks& disks, const std::string& sideFiles);

private:
    MachineRun host_;
    VmList machines_;
    Options options_;
    DiskUtilityThread utility_;
    bool hasThread_ = false;
    std::optional<MachineSnapshot> moment_;
};

}  // namespace zar
