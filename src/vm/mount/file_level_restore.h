// A machine's backup as a folder: nothing is restored, and nothing in the backup changes.
//
//     vmFileLevelRestore run;
//     Rc rc = run.startFileLevelRestore(backup, {.m_strMountPoint = "/mnt/then"});
//     for (const auto& volume : run.dataSet().Volumes) ...
//     rc = run.startCleanup(run.dataSet());                                  // perhaps days later
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/messages/messages.h"
#include "base/rc.h"
#include "platform/current.h"
#include "status/task_status.h"
#include "vm/mount/local_mounts.h"
#include "vm/mount/mount_list.h"
#include "vm/restore/backup_contents.h"

namespace zar {

class SessionObject;

// "web-20261224183000-7": it tells another computer which backup it shows.
std::string targetNameOf(std::u16string_view machineName, const dsDate& when, std::uint32_t id);

// What the list of what is seen has of every backup, from now on.
vmFileLevelRestoreDataSet describeBackup(const BackupContents& backup);

// Whether people wait for the steps. Where a mount is part of something larger, the error log has what fails.
enum class Steps : bool { silent, told };

struct CleanupOf {
    // What leads to the backup: a mount agent that was killed can't tell the server any more that it has
    // ended.
    std::vector<std::u16string> settings = {};
    bool isOld = false;  // it goes for its age alone
};
struct StepFailure;

class vmFileLevelRestore {
public:
    // Whoever mounts: this computer, if nobody else.
    explicit vmFileLevelRestore(std::unique_ptr<IvmFileLevelRestoreInterface> host =
                                    std::make_unique<vmFileLevelRestoreLocalFunctions>(),
                                Steps steps = Steps::silent)
        : host_(std::move(host)), steps_(steps) {}
    explicit vmFileLevelRestore(Steps steps)
        : vmFileLevelRestore(std::make_unique<vmFileLevelRestoreLocalFunctions>(), steps) {}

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
    Rc startCleanup(const vmFileLevelRestoreDataSet& dataSet, CleanupOf what = {});
    // What became of each volume and target then.
    const vmFileLevelRestoreDataSet& ended() const { return ended_; }

    IvmFileLevelRestoreInterface& host() const { return *host_; }
    const vmFileLevelRestoreDataSet& dataSet() const { return dataSet_; }
    vmFileLevelRestoreDataSet& dataSet() { return dataSet_; }  // who mounts for others notes it there
    const vmFileLevelRestoreParameter& parameter() const { return parameter_; }
    const std::string& errorText() const { return errorText_; }  // of the last failure; may be empty

private:
    bool isHere() const { return host_->hostName().empty(); }
    template <class... Args>
    void tell(MessageNumber message, const Args&... inserts) const;
    template <class... Args>
    void tellFailure(MessageNumber message, const Args&... inserts) const;
    void tellFailedStep(std::span<const StepFailure> step, Rc rc) const;
    void tellTargets() const;
    void tellVolumes() const;
    void PrintWindowsMounts() const;

    void describe(const BackupContents& backup);
    Rc save();
    Rc createiSCSITargets(const BackupContents& backup);
    Rc connect(const BackupContents& backup);
    Rc mount();
    Rc orNothing(Rc rc);
    Rc WaitSomeTime(MessageNumber message) const;
    Rc unmount();
    void tellUnmounted() const;
    void tellEnd(Rc rc, bool isOld) const;

    const std::unique_ptr<IvmFileLevelRestoreInterface> host_;
    Steps steps_;
    vmFileLevelRestoreDataSet dataSet_, ended_;
    vmFileLevelRestoreParameter parameter_;
    std::string errorText_;
};

// What the mounts of one command come to, and its machines that run from their backups: the final statistics,
// for people who want them and for the server.
class MachineStatistics {
public:
    // The session may be missing.
    MachineStatistics(std::shared_ptr<SessionObject> session, bool areShown);
    ~MachineStatistics() { status_.ccFinalStats(); }

    void AddRestoreStatistics(std::uint32_t processed, std::uint32_t succeeded, std::uint32_t failed,
                              std::uint64_t bytes = 0);

private:
    QzcTaskStatus status_;
    const Present<MachineStatistics> present_{*this};
};

// By which the server's log tells who has looked into the backup of which machine or runs it from there, and
// until when.
struct MachineEvents {
    MessageNumber begins, ends, fails;
};
inline constexpr MachineEvents mountEvents{14444, 14445, 14446}, cleanupEvents{14447, 14448, 14449};

// Does the work and answers what it answered: one more in the statistics. Without a session only a failure is
// logged, on this computer.
Rc vmVddkFileLevelRestoreVM(SessionObject* session, std::u16string_view machine, const MachineEvents& events,
                            const std::function<Rc()>& work);

}  // namespace zar
