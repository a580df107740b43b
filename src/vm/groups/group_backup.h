// The backup of several machines as one, around those of the machines themselves. Until its end nobody sees
// it, and the last one counts.
//
//     GroupBackup backup(session, group);
//     rc = backup.BackupVAppInfo();                  // from now on the group stands still
//     ...                                            // each machine, into backup.addMember(name)
//     rc = backup.PerformVAppCompletion();
//
//     \VCDVAPP_…  \VAPP             \::Shop          leader of the backup
//     \VCDVAPP_…  \::Shop::web      \web             a machine of it, as a leader that is closed at once
//     \VCDVAPP_…  \::Shop::web      \SNAPSHOT_…      ... and which of its backups belongs to this one
//     \VCDVAPP_…  \TIME             \Shop.xml        what the group is
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "vm/backup/machine_backup.h"
#include "vm/groups/machine_group.h"
#include "vm/mover/data_mover.h"

namespace zar {

class SessionObject;

struct VappMachine {
    std::u16string name, fileSpace;
    std::shared_ptr<MachineOutcome> outcome = std::make_shared<MachineOutcome>();
};

class GroupBackup {
public:
    GroupBackup(std::shared_ptr<SessionObject> session, MachineGroup& group);
    ~GroupBackup();
    GroupBackup(const GroupBackup&) = delete;
    GroupBackup& operator=(const GroupBackup&) = delete;

    // rc::enciphered where objects are to be enciphered, rc::classUnusable for a class that can't be used,
    // rc::groupNotStill.
    Rc BackupVAppInfo();
    const std::deque<VappMachine>& members() const { return members_; }
    std::size_t completed() const { return completed_; }

    // Machines that could not be backed up are missing in it. Without any it is no backup.
    Rc PerformVAppCompletion();
    const std::u16string& mgmtClass() const { return mgmtClass_; }  // of all that belongs to it

private:
    Rc addOrUpdateVappFilespace();
    Rc GetVAppMC();
    Rc createVAppTopLevelObjects();
    Rc GetMCOfObj(const VmObjectName& name, std::u16string& mgmtClass);
    Rc createLeader(const VmObjectName& name, ByteView info, std::uint64_t& leader);
    Rc createMember(const VmObjectName& name, ByteView info);
    Rc BackupVAppInfoProperties();
    Rc noteMember(const VappMachine& member);
    Rc verifyForTest();
    Rc updateAndCloseVApp();
    std::vector<std::uint8_t> record() const;
    VmObjectName leaderName() const;
    VmObjectName memberName(const VappMachine& member, std::u16string_view ll) const;
    const std::shared_ptr<SessionObject> session_;
    MachineGroup& group_;
    vmAPISendData api_;
    std::u16string mgmtClass_, time_;
    bool rebinds_ = false;  // what earlier backups have left follows the class
    std::uint64_t leader_ = 0;
    std::deque<VappMachine> members_;
    std::size_t completed_ = 0;
    std::uint64_t totalSize_ = 0;
    bool allFull_ = true;
};

}  // namespace zar
