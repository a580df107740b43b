// The moment at which a machine is backed up, and its disks as they were then. The host keeps it until the
// end.
//
//     MachineSnapshot snapshot(machine, options, utility);
//     Rc rc = snapshot.vmVddkFullVMPrePareToOpenVMDKs(quiesce);
//     for (SnapshotDisk& disk : snapshot.disks()) ... disk.reader->read(...)
//     rc = snapshot.vmVddkFullVMCloseVMDKs();
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "settings/current_options.h"
#include "vm/backup/guest_applications.h"
#include "vm/backup/utility_thread.h"
#include "vm/model/disk_reader.h"
#include "vm/model/host_functions.h"
#include "vm/model/machine_records.h"

namespace zar {

struct SnapshotDisk {
    std::uint32_t number = 0;   // "Hard Disk 1"
    std::uint8_t excluded = 0;  // not 0: why it stays out of the backup
    VmDiskDevice device;
    std::unique_ptr<DiskReader> reader;  // opens the disk when it is first read
};

// INCLUDE.VMSNAPSHOTATTEMPTS: how often a guest is asked to stand still, and then the moment is taken
// without.
struct SnapshotAttempts {
    std::uint32_t quiesced = 2, others = 0;
};
SnapshotAttempts snapshotAttemptsFor(const clientOptions& options, std::u16string_view vmName);

class MachineSnapshot {
public:
    // `given`: the name of one that the host has already, and that stays.
    MachineSnapshot(const viEntry& machine, const clientOptions& options, DiskUtilityThread& utility,
                    std::string given = {})
        : machine_(machine), options_(options), utility_(utility), given_(std::move(given)) {}
    ~MachineSnapshot() { (void)vmVddkFullVMCloseVMDKs(); }
    MachineSnapshot(const MachineSnapshot&) = delete;
    MachineSnapshot& operator=(const MachineSnapshot&) = delete;

    // 6584: somebody else works with the machine now; later it may be possible. A guest that is to be
    // quiesced and can't is a failure. `applications` stand still for it by themselves.
    Rc vmVddkFullVMPrePareToOpenVMDKs(bool quiesce, GuestApplications* applications = nullptr);
    // Whether the host has it still: people can end it with the host's own tools.
    Rc vmVddkConfirmWorkingSnapshotExists() const;
    Rc vmVddkFullVMCloseVMDKs();

    std::vector<SnapshotDisk>& disks() { return disks_; }
    const std::string& name() const { return name_; }
    std::int64_t time() const { return time_; }  // seconds since 1970; 0 when the host does not say
    bool isQuiesced() const { return isQuiesced_; }

private:
    Rc takeGiven();
    Rc take(std::int32_t seconds);
    Rc takeHeld(GuestApplications& applications);
    Rc listDisks();

    const viEntry& machine_;
    const clientOptions& options_;
    DiskUtilityThread& utility_;
    const std::string given_;
    std::string name_;
    std::int64_t time_ = 0;
    bool isQuiesced_ = false;
    Reference snapshot_ = nullptr;
    DiskConnection* connection_ = nullptr;
    std::vector<SnapshotDisk> disks_;
};

// What VM_SNAPSHOT_CLEANUP_ONLY and VM_SNAPSHOT_CONSOLIDATE_ONLY want in place of a backup.
bool vmOnlyTidiesSnapshots();
Rc vmTidySnapshots(const viEntry& machine);

}  // namespace zar
