// The oldest periodic backups have no tables of blocks. Each disk has one data object there, and a list of
// the extents that lie in it, one behind the other. Numbers have their high byte first:
//
//   0   2      0xEDDE                 7   4   extents
//   2   1      version: 1             11  4   512
//   3   4      length of all          15  1   0
//   16  16 n   for each: 8 first sector, 8 sectors
#pragma once

#include <vector>

#include "base/rc.h"
#include "vm/restore/backup_contents.h"
#include "vm/restore/data_object.h"

namespace zar {

// What of which objects makes up the disk: of each sector only what was backed up last. rc::backupIncomplete
// for a list that is missing or not whole.
Rc VmGetNDFExtentInfo(vmAPISendData& api, const BackupContents& backup, const DiskRestoreData& disk,
                      std::vector<DataObject>& objects);

}  // namespace zar
