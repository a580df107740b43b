/*
 * Decides which disk files go along with a machine and hands them to the host library for
 * deletion. Both disksThatGo functions collect paths through choose, each with its own test; the
 * list then goes to destroyWith or forgetReplaced, which report every file that the library kept.
 */
#include "vm/machine/disk_removal.h"

#include <algorithm>
#include <set>

#include "base/messages/messages.h"
#include "vm/model/host_functions.h"

namespace zar {
namespace {

// Appends to the list without clearing it. Disks that were returned are judged even if the query
// failed, so callers have to look at the result.
Rc choose(Reference vm, std::vector<std::string>& disks, auto goes) {
    std::vector<VmDiskDevice> all;
    const Rc rc = visdk()->visdkGetVMDKHardwareDeviceInfo(vimP(), vm, all, nullptr);
    for (const VmDiskDevice& disk : all)
        if (goes(disk)) disks.push_back(disk.path);
    return rc;
}

void tellKept(const std::vector<KeptFile>& kept) {
    for (const KeptFile& file : kept) nlPrintf(24484, file.name, file.why);
}

}  // namespace

// Starts from the listed paths and discards what the caller had in the list. A listed disk that
// also passes the test appears twice.
Rc disksThatGo(Reference vm, const std::vector<std::string>& listed, std::vector<std::string>& disks) {
    disks = listed;
    return choose(vm, disks, [&](const VmDiskDevice& disk) {
        return disk.isOurs || std::ranges::find_first_of(disk.pathsBelow, listed) != disk.pathsBelow.end();
    });
}

Rc disksThatGo(Reference vm, const visdkVmDeviceOptions& backup, std::vector<std::string>& disks) {
    std::set<std::string> paths, labels;
    backup.devices.eachDisk([&](const visdkVirtualDevice& disk) {
        if (disk.diskStatus != 0) return;  // the backup has it not
        labels.insert(disk.label());
        if (const auto* const file = host::as<host::VirtualDeviceFileBackingInfo>(disk.device->backing))
            paths.insert(file->fileName);
    });
    // A matching path is enough by itself. A matching label counts only for disks marked as ours,
    // since another disk may bear the same label.
    return choose(vm, disks, [&](const VmDiskDevice& disk) {
        return paths.contains(disk.path) || (disk.isOurs && labels.contains(disk.label));
    });
}

Rc destroyWith(Reference vm, const std::vector<std::string>& disks) {
    std::vector<KeptFile> kept;
    // Kept files are told whether or not the call succeeded.
    const Rc rc = visdk()->visdkDestroyWithDisks(vimP(), vm, disks, kept);
    tellKept(kept);
    return rc;
}

Rc forgetReplaced(Reference vm, const std::vector<std::string>& disks) {
    std::vector<KeptFile> kept;
    const Rc rc = visdk()->visdkForgetReplaced(vimP(), vm, disks, kept);
    tellKept(kept);
    return rc;
}

}  // namespace zar
