// Where things are in the host's inventory, a machine's custom attributes, and questions about its disks.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "vm/machine/device_options.h"
#include "vm/model/machine_records.h"

namespace zar {

// --- Places. All of them also answer what the host's own calls fail with ---

// rc::datacenterMissing when there is none of that name, and none that every computer has.
Rc visdkFindVmDatacenter(VimBinding* binding, const visdkVmDeviceOptions& options, Reference& datacenter);
// By its name, without regard to case; null when nobody has it.
Rc visdkFindVmByName(VimBinding* binding, Reference container, const visdkVmDeviceOptions& options,
                     Reference& vm);

struct FoundDatastore {
    Reference datastore = nullptr;  // null: there is none of this name
    bool isAccessible = false;
    bool isVvol = false;
    std::int32_t blockSizeInMB = 0;
};
// rc::datastoreUnusable for one that can't be reached.
Rc visdkFindVMDatastore(VimBinding* binding, Reference container, const std::string& name,
                        FoundDatastore& found);

// Null where the machine was in none, or it is gone, which is told.
Reference visdkFindVmFolder(VimBinding* binding, const visdkVmDeviceOptions& options);
struct FoundPool {
    Reference pool = nullptr;
    bool isVApp = false;
};
FoundPool visdkFindVmResourcePool(VimBinding* binding, Reference computeResource,
                                  const visdkVmDeviceOptions& options);

// rc::vmHardwareTooNew when the computer is too old for the machine.
Rc visdkVMHardwareTovSphereAPICheck(VimBinding* binding, const visdkVmDeviceOptions& options, Reference host);

Rc visdkQueryHostStorageDeviceInfo(VimBinding* binding, Reference host,
                                   host::Answer<host::HostStorageDeviceInfo>& storage);

// --- Custom attributes ---

// Either may be null: what the machine has, and the keys of all that machines can have.
Rc visdkGetCustomAttributes(VimBinding* binding, Reference vm, std::vector<visdkCustomAttribute>* attributes,
                            std::map<std::string, std::int32_t>* keys);
// One that the host doesn't know yet is added.
Rc visdkSetCustomAttributes(VimBinding* binding, Reference vm,
                            const std::vector<visdkCustomAttribute>& attributes);

// --- Disks ---

// The number in "Hard Disk 3", in whatever case; 0 for other labels.
std::int32_t diskNumberOf(std::string_view label);

// The labels by which disks are stored, "Hard Disk 3". A number is the label's own, so that it stays when
// another disk goes. Where one has none, or two would have the same, the places count for the whole machine.
std::vector<std::string> visdkGetKRVDiskLabels(const std::vector<std::string>& labels);

std::int64_t visdkGetVMDiskCapacity(const visdkVmDeviceOptions& options);  // of all, in bytes

// The disk behind a target of a computer's storage network; what is missing is told. -1 when the computer has
// none, rc::vmLunMissing.
Rc getScsiLunForiScsiTarget(VimBinding* binding, Reference computer, const std::string& target,
                            host::ScsiLun& lun);
std::string visdkMakeIscsiName(std::string name);  // any name as one that targets may have

}  // namespace zar
