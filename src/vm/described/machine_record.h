// What is known of a machine in a folder, of its disks, and of a volume.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"

namespace zar {

// One file of a disk.
struct HyperVDiskChain {
    std::uint64_t virtualSize = 0, physicalSize = 0;  // of the disk and of the file
    bool bFull = false, bIncremental = false;         // which backups it takes part in
    bool bDifferencing = false;
    bool bOnSnapshot = false;  // `path` leads into a snapshot
    std::u16string path;
};

struct HyperVDiskBase {
    std::u16string rootPath;                // the file that needs no other
    std::uint32_t storageType = 0;          // VirtualDiskFormat
    std::vector<HyperVDiskChain> subDisks;  // from that to the one that the machine writes to
};

struct WMIVM {
    std::u16string WMISystemPath, WMISettingsPath;  // of its objects at the host
    std::u16string guidName;                        // its identifier
    std::u16string vssCaption;                      // its name
    std::u16string ConfigDir, configFilePath, ConfigVMRSFilePath;
    dsDate LastBackupTime;  // as the host knows it
    bool IncrementalOn = false;
    std::int32_t OpStatus = 1, SnapsStatus = 0;
    std::int32_t State = 1;  // 2 running, 3 off, 6 saved, 9 paused
    Rc FatalErrors;          // what keeps it from being backed up
    Rc BacktoFullRC;         // what keeps it from an incremental backup
    std::vector<HyperVDiskBase> VirtualDisks;
    bool IsClustered = false;
};
using MachineRecords = std::vector<std::unique_ptr<WMIVM>>;

struct WMIVol {
    std::u16string DriveLetter, Name, Label;
};

}  // namespace zar
