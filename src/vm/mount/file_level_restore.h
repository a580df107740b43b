// A machine's backup as a folder: nothing is restored, and nothing in the backup changes.
//
//     vmFileLevelRestore run;
//     Rc rc = run.startFileLevelRestore(backup, {.m_strMountPoint = "/mnt/then"});
//     for (const auto& volume : run.dataSet().Volumes) ...
//     rc = run.startCleanup(run.dataSet());                                  // perhaps days later
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/messages/messages.h"
#include "base/rc.h"
#include "vm/mount/local_mounts.h"
#include "vm/mount/mount_list.h"
#include "vm/restore/backup_contents.h"

namespace zar {

class SessionObject;

// "web-20261224183000-7": it tells another computer which backup it shows.
std::string targetNameOf(std::u16string_view machineName, const dsDate& when, std::uint32_t id);

// What the list of what is seen has of every backup, from now on.
vmFileLevelRestoreDataSet describeBackup(const BackupContents& backup);

class vmFileLevelRestore {
public:
    // Whoever mounts: this computer, if nobody else.
    explicit vmFileLevelRestore(std::unique_ptr<IvmFileLevelRestoreInterface> host =
                                    std::make_unique<vmFileLevelRestoreLocalFunctions>())
        : host_(std::move(host)) {}

    // All of it or nothing, but for single volumes that can't be mounted: their status tells. What the host
    // answers (mount_backend.h).
    Rc startFileLevelRestore(const BackupContents& backup, vmFileLevelRestoreParameter parameter);

    // The same in two steps, for who learns only between them where it is to be seen: the disks are there,
    // and each volume is a file. What was connected and is not mounted goes with startCleanup.
    Rc connectTargets(const BackupContents& backup, vmFileLevelRestoreParameter parameter);
    Rc mountAllDisks(const std::string& folder, const std::string& reader);

    // What is mounted, over the network for the account that it was mounted for.
    Rc share(const std::string& account);

    // Takes away what is left of it, whatever has happened meanwhile. rc::mountedVolumeInUse while somebody
    // uses a file: then it can be repeated. Nothing but mounts and empty folders is ever removed.
    Rc startCleanup(const vmFileLevelRestoreDataSet& dataSet);

    IvmFileLevelRestoreInterface& host() const { return *host_; }
    const vmFileLevelRestoreDataSet& dataSet() const { return dataSet_; }
    vmFileLevelRestoreDataSet& dataSet() { return dataSet_; }  // who mounts for others notes it there
    const vmFileLevelRestoreParameter& parameter() const { return parameter_; }
    const std::string& errorText() const { return errorText_; }  // of the last failure; may be empty

private:
    Rc connect();
    Rc mount();
    Rc orNothing(Rc rc);

    const std::unique_ptr<IvmFileLevelRestoreInterface> host_;
    vmFileLevelRestoreDataSet dataSet_;
    vmFileLevelRestoreParameter parameter_;
    std::string errorText_;
};

// By which the server's log tells who has looked into the backup of which machine or runs it from there, and
// until when.
struct MachineEvents {
    MessageNumber begins, ends, fails;
};
inline constexpr MachineEvents mountEvents{14444, 14445, 14446}, cleanupEvents{14447, 14448, 14449};

// Does the work and answers what it answered. Without a session only a failure is logged, on this computer.
Rc vmVddkFileLevelRestoreVM(SessionObject* session, std::u16string_view machine, const MachineEvents& events,
                            const std::function<Rc()>& work);

}  // namespace zar
