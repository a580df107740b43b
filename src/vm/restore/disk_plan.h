// Which parts of which objects make up a disk: each block is fetched once, from the newest job that wrote it,
// and nothing where the disk never had data.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <vector>

#include "base/rc.h"
#include "vm/mover/data_mover.h"
#include "vm/restore/backup_contents.h"
#include "vm/restore/data_object.h"

namespace zar {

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

}  // namespace zar
