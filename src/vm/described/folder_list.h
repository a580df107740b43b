// Machines in folders on the list of a run, beside those that the computer's own host has.
#pragma once

#include <memory>

#include "vm/described/hyperv_api.h"
#include "vm/machine/machine_hosts.h"

namespace zar {

// What the host tells of a machine is an extra of its entry: WMIVM.
class FolderHosts : public MachineHost {
public:
    FolderHosts();  // joins the hosts of this process

    bool isThere() const override;
    // What is wrong with the folders is told; machines in others are there all the same.
    Rc begin(const clientOptions& options, MachineTask operation) override;
    Rc list(const clientOptions& options, VmList& machines) override;
};

}  // namespace zar
