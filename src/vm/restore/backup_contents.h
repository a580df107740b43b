// What the server has of a virtual machine as it was at one moment: its descriptor, the variables of its
// firmware, and the groups of objects that hold its disks.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "vm/mover/data_mover.h"
#include "vm/mover/object_info.h"

namespace zar {

struct DiskRestoreData {
    std::uint32_t diskNumber = 0;
    std::uint64_t diskObjId = 0;  // leader of its objects
    VmDiskInfo diskObjInfo;
};

struct BackupContents {
    std::u16string fs, vmName;
    dsDate date;
    VmObjInfo info;
    std::uint64_t leader = 0;                                     // of the backup
    std::uint64_t snapshot = 0, configuration = 0, firmware = 0;  // ids; 0: there is none
    std::vector<DiskRestoreData> disks;

    const DiskRestoreData* disk(std::uint32_t number) const;
};

// The last backup of a machine, or the last one that is not later than a date. rc::nothingFound when there is
// none. `fs`: of a machine that was backed up together with others.
Rc vmGetRestoreDetails(vmAPISendData& api, std::u16string_view vmName, std::optional<dsDate> notLater,
                       BackupContents& contents, std::u16string_view fs = {});

// Tells, and answers rc::notRestorable, when a newer version has made the backup.
Rc vmRestoreSanityCheck(const BackupContents& backup);
// Whether the machine of this file space lies in a folder, and not with this computer's own host.
Rc vmLiesInFolder(vmAPISendData& api, const std::u16string& fs, bool& isInFolder);

// A small object as a whole: descriptors, tables. 6521 for one that is larger than any of them.
Rc readObject(vmAPISendData& api, std::uint64_t id, std::vector<std::uint8_t>& bytes);

}  // namespace zar
