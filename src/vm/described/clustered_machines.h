// Which machines the failover cluster of this computer keeps running.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

class WMIVirtualMachineCluster {
public:
    bool IsClusterConnected();
    // By the machine's identifier. The list is read once; a failed reading is tried again.
    Rc IsVMClustered(std::u16string_view id, bool& isClustered);

private:
    Rc GetClusteredVirtualMachines();

    std::optional<bool> connected_;
    std::optional<std::vector<std::u16string>> machines_;
};

}  // namespace zar
