// Which parts of which objects make up a disk: each block is fetched once, from the newest job that wrote it,
// and nothing where the disk never had data.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "base/rc.h"
#include "vm/mover/data_mover.h"
#include "vm/restore/backup_contents.h"

namespace zar {

struct vmDatExtent {
    std::uint64_t startSector = 0, numSectors = 0;
    std::uint64_t offsetInDatFile = 0;  // bytes
};

// An object at the server, and which of its bytes belong where on a disk.
struct DataObject {
    std::uint64_t id = 0;
    std::array<std::uint32_t, 5> restoreOrder{};
    std::vector<vmDatExtent> extents;
};

class DiskPlan {
public:
    // Reads all tables of the disk. rc::backupIncomplete when they name an object that the server has lost:
    // so it is known before anything is written.
    Rc read(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk);

    const std::vector<DataObject>& objects() const { return objects_; }  // as the server reads them best
    std::uint64_t bytes() const { return bytes_; }

private:
    std::vector<DataObject> objects_;
    std::uint64_t bytes_ = 0;
};

// The leaders of the groups that hold a disk's objects. A backup's own group has all that the disk needs.
// Periodic incremental backups that were made elsewhere have only what changed: the rest is in the backups
// before them, back to the full one. A failed question is a failure: without one of them the disk would be
// another.
Rc vmFindDiskGroups(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
                    std::vector<std::uint64_t>& leaders);

// The data format of the oldest periodic backups, which have no tables of blocks.
inline constexpr std::uint8_t extentLists = 0;
// What of which objects makes up a disk of theirs: of each sector only what was backed up last.
// rc::backupIncomplete for a list that is missing or not whole.
Rc VmGetNDFExtentInfo(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
                      std::vector<DataObject>& objects);

}  // namespace zar
