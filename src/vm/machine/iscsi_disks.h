// Disks that a computer reaches through its storage network.
#pragma once

#include <string>

#include "base/rc.h"
#include "vm/model/machine_records.h"

namespace zar {

// The disk behind a target; what is missing is told. -1 when the computer has none, rc::vmLunMissing.
Rc getScsiLunForiScsiTarget(VimBinding* binding, Reference computer, const std::string& target,
                            host::ScsiLun& lun);

// Any name as one that targets may have.
std::string visdkMakeIscsiName(std::string name);

}  // namespace zar
