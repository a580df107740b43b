// The tables of one disk on their way between its local folder and the server.
//
//     VmCreateLocalJobDir(backup, job)
//     VmRetrieveCTLFiles(backup, disk, wanted, tables, earlier)     unless the disk is sent whole
//     ...                                                           its data; the tables note where it goes
//     VmBackupControlFiles(backup, disk, tables, earlier.objects)
//     VmCheckSentData(backup, disk)
#pragma once

#include <cstdint>
#include <set>
#include <string_view>

#include "vm/mover/backup_context.h"
#include "vm/tables/object_names.h"
#include "vm/tables/volume_control.h"

namespace zar {

// Names of objects of the disk's job in this backup: "MBLK002a.DAT", or the machine's for the group itself.
VmObjectName inJob(const vmBackupData_t& backup, std::uint32_t disk, std::u16string_view name);
// The next object that the session sends belongs to the job.
Rc joinJob(const vmBackupData_t& backup, vmAPISendData& api, std::uint32_t disk);

// An object as a local file. rc::controlFileCutShort when the disk is full, -1 when the file can't be made.
Rc VmRestoreFile(vmAPISendData& api, std::uint64_t objectId, std::u16string_view path);

// rc::vmBackupFailed; who watches has been told of the folder.
Rc VmCreateLocalJobDir(vmBackupData_t& backup, const vmVolCtlHandle& job);

// What the last backup has of a disk.
struct EarlierJob {
    bool found = false;  // false: the disk was not in it
    JobObjects objects;  // all that make up the disk
};
// Brings the bitmap, and the tables of the megablocks that are about to change, and begins `tables` with
// them. rc::tablesDamaged when the server lacks a table of the bitmap: the next backup has to be a full one.
Rc VmRetrieveCTLFiles(vmBackupData_t& backup, std::uint32_t disk, const std::set<Megablock>& wanted,
                      VolumeControl& tables, EarlierJob& earlier);

// What of the last backup's objects the new one needs as well becomes its own, and travels no more: in the
// list stay the tables that are the newest still, and the data objects that hold a block of the disk as the
// new tables tell it. rc::tablesDamaged when those tell of an object that is not there.
Rc VmFilterOutObsoleteItems(VolumeControl& tables, JobObjects& objects);

// Sends what this job has written; what of the earlier objects is needed still becomes a part of the job. The
// local folder of the disk is gone afterwards, also after a failure.
Rc VmBackupControlFiles(vmBackupData_t& backup, std::uint32_t disk, VolumeControl& tables,
                        JobObjects& earlier);

// Whether the server has one bitmap, and for each table of this job its data. -1 when not.
Rc VmCheckSentData(vmBackupData_t& backup, std::uint32_t disk);

}  // namespace zar
