// Whether the server has all that a machine's backup needs. Its tables are read, never its data: they tell
// which objects there have to be.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/rc.h"
#include "vm/restore/backup_contents.h"

namespace zar {

// An object that is missing, was cut short or can't be read: "\MBLK0003.DAT" of a job.
using MissingPart = std::function<void(std::uint32_t disk, const std::u16string& name)>;

struct SnapshotNews {
    MissingPart isMissing;
    MissingPart isUnneeded = {};  // it only takes room
    // The tables tell less of a disk than the backup had, both in bytes.
    std::function<void(std::uint32_t disk, std::uint64_t had, std::uint64_t told)> isShort = {};
};

// rc::partsMissing when something is. Every disk is looked at, whatever the others lack.
Rc vmVerifySnapshot(vmAPISendData& api, const BackupContents& backup, const SnapshotNews& news);

}  // namespace zar
