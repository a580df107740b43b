// Which disks of a machine are left out of its backups: by the statements INCLUDE.VMDISK and EXCLUDE.VMDISK,
// and by what stands behind the machine's name, as in "web:vmdk=Hard Disk 1". The latter counts more.
#pragma once

#include <functional>
#include <string_view>

#include "base/rc.h"
#include "settings/option_values.h"
#include "vm/machine/machine_entry.h"

namespace zar {

struct clientOptions;
struct visdkVmDeviceOptions;
class SessionObject;

class DiskWords {
public:
    DiskWords() = default;
    // Takes them from the end of a machine's name.
    static DiskWords cutOff(std::u16string_view& name);

    std::u16string_view text() const { return text_; }
    bool includes() const { return includes_; }  // what it does not name is left out then

private:
    std::u16string_view text_;
    bool includes_ = false;
};

// A disk that is to be included and is not there makes the machine fail with rc::vmDiskNotFound.
void setVirtualDiskInclExcl(const clientOptions& options, SessionObject* session, vmEntry& entry,
                            const DiskWords& words);
// The statements alone.
void processOptFileDiskInclExcl(const clientOptions& options, SessionObject* session, vmEntry& entry,
                                const DiskWords& words);

// rc::vmDiskNotFound when there is no such disk.
Rc updateVirtualDiskIncludeExclude(std::u16string_view machine, VmDisks& disks, std::u16string_view label,
                                   bool include);

// Who can tell whether the server has a backup of a disk, by its number.
using IsDiskBackupExists = std::function<Rc(std::int32_t disk, bool& exists)>;

// What people chose about disks, and what was left out when the machine was backed up, become one: in the
// choices and in the devices.
Rc reconcileDisks(visdkVmDeviceOptions& options, std::u16string_view machine, VmDisks& choices,
                  const IsDiskBackupExists& isThere);

}  // namespace zar
