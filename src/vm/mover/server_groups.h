// The objects of a machine's backup at the server, which live and go as one. All lie in the file space
// of the machine, "\VMFULL-web":
//
//     \FULL  \web                              leader of a backup; \INCR of a periodic incremental one
//     \  \web                                  a directory, member of it
//     \FULL\web  \SNAPSHOT_002000000_TIME      leader of what the backup holds, member of the first
//     \web\SNAPSHOT_…  \Hard Disk 1            a directory, member of the snapshot
//     \web\SNAPSHOT_…\Hard Disk 1  \JOB…       leader of the disk's objects, member of the snapshot
//
// Until it is closed a leader has a temporary name, and nobody sees what belongs to it. A group that
// becomes a member of another is closed as it joins, in one step: a backup that breaks off anywhere leaves
// nothing behind but open groups, which VmVddkCleanupGroups removes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/lock_file.h"
#include "base/rc.h"
#include "vm/mover/data_mover.h"

namespace zar {

inline constexpr std::u16string_view fullLeaderHl = u"\\FULL", incrLeaderHl = u"\\INCR";

// "\VMFULL-web"
std::u16string vmFileSpaceOf(std::u16string_view vmName);
// Machines that are backed up as one have others: "\VCDVAPP_HOME::ha-datacenter::Shop" for what they are
// together, and "\VCDVM_HOME::ha-datacenter::Shop::web" for each.
inline constexpr std::u16string_view vappPrefix = u"\\VCDVAPP_", vappMemberPrefix = u"\\VCDVM_";

bool isVmFileSpace(std::u16string_view fs);       // of either kind
std::u16string vmNameOf(std::u16string_view fs);  // of the machine or the group; empty for others

VmObjectName vmLeaderName(std::u16string_view fs, std::u16string_view leaderHl, std::u16string_view vmName);

// Which snapshot of which machine: what the names of its objects are made of.
struct VmSnapshotName {
    std::u16string vmName;
    std::uint32_t number = 0;
    std::u16string time;  // "20260102030405"

    std::u16string ll() const;                                   // "\SNAPSHOT_%09d_%s"
    std::u16string hl() const { return u'\\' + vmName + ll(); }  // of its objects
    std::u16string hlOfDisk(std::u16string_view disk) const { return hl() + u'\\' + std::u16string(disk); }
};
std::u16string vmJobLl(std::uint32_t job);  // "\JOB%09d"
// The number behind "SNAPSHOT_"; false for other names.
bool vmSnapshotNumber(std::u16string_view ll, std::uint32_t& number);

struct NewVmGroup {
    const VmSnapshotName& snapshot;
    std::u16string_view fs, mgmtClass;
    ByteView objInfo;  // of the leader
};
struct VmGroupIds {
    std::uint64_t leader = 0, snapshot = 0;
};
// They stay open until the backup is good. `groupName` gets the names of the snapshot's leader.
Rc VmCreateFullGroup(vmAPISendData& api, const NewVmGroup& group, VmGroupIds& ids,
                     VmObjectName* groupName = nullptr);
Rc VmCreateIncrGroup(vmAPISendData& api, const NewVmGroup& group, std::uint64_t fullLeader, VmGroupIds& ids);
Rc VmCloseFullGroup(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                    std::uint64_t leader);
Rc VmCloseIncrGroup(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                    std::uint64_t fullLeader, std::uint64_t incrLeader);

// A disk's directory, and the group of its objects: `jobOffset` is mostly the disk's number.
struct NewDiskGroup {
    const VmSnapshotName& snapshot;
    std::u16string_view fs, mgmtClass, diskName;
    ByteView objInfo;
    std::uint32_t jobOffset = 0;
    std::uint64_t closeLeader = 0, snapshotLeader = 0;
};
Rc VmCreateDiskGroup(vmAPISendData& api, const NewDiskGroup& group, std::uint64_t& jobLeader);

// Any other leader. It is open until it is closed.
Rc CreateGroupObject(vmAPISendData& api, const VmObjectName& name, std::u16string_view mgmtClass,
                     ByteView objInfo, std::uint64_t& leader);
Rc CloseGroup(vmAPISendData& api, const VmObjectName& name, std::uint64_t leader);

// What applications in the guest have to say for their own restore.
Rc VmCreateAcmGroup(vmAPISendData& api, const VmObjectName& name, std::u16string_view mgmtClass,
                    std::uint64_t& leader);
Rc VmCloseAcmGroup(vmAPISendData& api, const VmObjectName& name, std::uint64_t acmLeader,
                   std::uint64_t targetLeader);

// Held while a machine is backed up, by this process: nobody else removes what it builds.
class VmBackupTurn {
public:
    // rc::fileInUse while another process has it.
    Rc take(std::u16string_view vmName);
    bool isTaken() const { return isTaken_; }  // nobody else works with the machine

private:
    psLockFile lock_;
    bool isTaken_ = false;
};

// Removes what backups of the machine have left open; not while another process backs it up. Whoever
// calls it has the machine's turn, or takes it here.
Rc VmVddkCleanupGroups(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                       const VmBackupTurn* turn = nullptr);
// By name: leaders of any kind.
Rc VmDeleteOpenGroups(vmAPISendData& api, std::uint8_t queryType, const VmObjectName& name);
// A file space that does not exist has none.
Rc VmFindOpenGroups(vmAPISendData& api, std::uint8_t queryType, const VmObjectName& name,
                    std::vector<std::uint64_t>& ids);

// --- What there is ---

// The objects and groups in a group. None is no failure.
Rc vmMembersOf(vmAPISendData& api, std::u16string_view fs, std::uint64_t leader,
               std::vector<vmQueryEntry>& members);

struct VmLastBackup {
    std::uint64_t full = 0, incr = 0;        // leaders; 0: there is none
    std::uint32_t fullJob = 0, incrJob = 0;  // the second as an offset from the first
    std::u16string fullClass, incrClass, snapshotName;
    std::vector<std::uint8_t> objInfo;
    std::uint64_t ovf = 0;  // of the last incremental one
};
Rc VmVddkGetLastBackupInfo(vmAPISendData& api, std::u16string_view vmName, std::u16string_view fs,
                           VmLastBackup& last);
// Of the one backup that an incremental-forever chain has. rc::notUsable when the server has something else.
Rc VmVddkGetLastDiskObjInfo(vmAPISendData& api, std::u16string_view fs, std::u16string_view vmName,
                            std::vector<vmQueryEntry>& disks);
// Of the newest backup with such a leader.
Rc vmQueryVMObjInfoSnapshot(vmAPISendData& api, const VmObjectName& leader,
                            std::vector<std::uint8_t>& objInfo, std::uint64_t& sizeEstimate);

}  // namespace zar
