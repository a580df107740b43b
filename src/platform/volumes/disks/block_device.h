// What the system tells of a block device, in files of its own.
#pragma once

#include <sys/types.h>

#include <string>

namespace zar {

// The folder of these files, "/sys/dev/block/8:3"; also for a device that is not there.
std::string entryOfDevice(dev_t device);

// By such a folder, or "/sys/block/loop3", the file that a loop device shows; empty for all others.
std::string fileOfLoop(const std::string& entry);

}  // namespace zar
