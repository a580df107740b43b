// A file as a block device. It goes when nobody has it open or mounted any more.
#pragma once

#include <string>

#include "platform/files/descriptor.h"

namespace zar {

enum class LoopUse : bool { readOnly, readWrite };

// `file` may be a device as well. `name` is shown in the machine's list of such devices. Closed, with
// errno set, where there are none; else `device` gets its path.
Descriptor attachLoop(int file, const std::string& name, LoopUse use, std::string& device);

}  // namespace zar
