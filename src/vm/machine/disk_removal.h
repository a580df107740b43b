// Which disks go with a machine. What neither this product has made nor comes back with a backup stays, and
// so does what another machine uses; people are told.
#pragma once

#include <string>
#include <vector>

#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

// Those whose paths are listed, what has come on top of them, and those that a restore has made.
Rc disksThatGo(Reference vm, const std::vector<std::string>& listed, std::vector<std::string>& disks);
// Those that come back with this backup.
Rc disksThatGo(Reference vm, const visdkVmDeviceOptions& backup, std::vector<std::string>& disks);

Rc destroyWith(Reference vm, const std::vector<std::string>& disks);
// Of the machine that `vm` has replaced, and that was kept until now.
Rc forgetReplaced(Reference vm, const std::vector<std::string>& disks);

}  // namespace zar
