/*
 * Names the sysfs folder of a device number and reads from such a folder which file backs a loop
 * device.
 */
#include "platform/volumes/disks/block_device.h"

#include <sys/sysmacros.h>

#include "platform/machine.h"

namespace zar {

std::string entryOfDevice(dev_t device) {
    return "/sys/dev/block/" + std::to_string(major(device)) + ':' + std::to_string(minor(device));
}

std::string fileOfLoop(const std::string& entry) {
    std::string file;
    if (readWholeFile(entry + "/loop/backing_file", file) != 0) return {};
    // Only the kernel's own line end goes.
    if (file.ends_with('\n')) file.pop_back();
    return file;
}

}  // namespace zar
