// Sends a virtual disk: what has changed since the last backup, or all that is in use. It takes the bytes
// from a DiskReader and knows no host. Each megablock with changes becomes one object; the tables (vm/tables)
// tell for every block in which object it lies, so that the new backup holds the whole disk.
#pragma once

#include <cstdint>
#include <string>

#include "vm/model/disk_reader.h"
#include "vm/mover/backup_context.h"
#include "vm/mover/object_info.h"

namespace zar {

struct DiskToSend {
    std::uint32_t number = 0;      // "Hard Disk 3"
    std::u16string uuid = {};      // of its content: a new one where the disk was replaced
    std::u16string changeId = {};  // of this moment; the next backup asks what has changed since
    std::u16string location = {};  // where people find it
    bool tracksChanges = true;     // false: the host can never tell what has changed
    DiskReader* reader = nullptr;
};

// Of all disks of a machine.
struct SentDisks {
    std::uint32_t disks = 0;
    std::uint32_t dataObjects = 0, megablocks = 0;
    std::uint64_t capacity = 0, bytes = 0;  // what they hold at most, and what of it was sent
    std::uint64_t onDisk = 0;               // what the server has of them now
    std::uint64_t changed = 0, joined = 0,
                  inUse = 0;  // sectors of IFINCR; the second with what was refreshed
};

// The group of the backup is open. `folder`: of the machine's local tables.
Rc VmSendDisk(vmBackupData_t& backup, const DiskToSend& disk, std::u16string_view folder, SentDisks& sent);

// To the server's log, and to who watches.
Rc tellSent(vmBackupData_t& backup, const SentDisks& sent);
// Into what the server keeps beside the backup.
void noteSent(const SentDisks& sent, VmOperation operation, VmObjInfo& info);

}  // namespace zar
