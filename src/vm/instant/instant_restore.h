// A machine runs from its backup: each of its new disks is empty and lies upon a disk of the backup, which
// the mount agent shows. What it writes goes to its own disks. Then what they lack moves there while it runs,
// or it stays as it is until somebody has seen enough.
//
//     FullVMInstantRestore run(session, news);
//     Rc rc = run.startInstantRestore({u"web"});           // ends when the machine needs its backup no more
//     rc = run.startVerification({.machine = u"web"});     // ends when it runs
//     rc = run.startVMCleanup(u"web", Cleanup::full);
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "vm/instant/instant_records.h"
#include "vm/machine/device_options.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/machine_records.h"
#include "vm/mount/record_file.h"
#include "vm/mount/target_mounter.h"
#include "vm/restore/backup_contents.h"

namespace zar {

class SessionObject;

struct InstantRequest {
    std::u16string machine;  // whose backup
    std::optional<dsDate> notLater = {};
    std::vector<std::u16string> settings = {};  // what leads the agent to the backups
    bool mayReplace = false, starts = true;
};

enum class Cleanup : bool { tidy, full };
// What somebody who interrupts a move wants: nothing after all, that it does not go on, or the machine away.
enum class StopWish { none, move, machine };

class FullVMInstantRestore {
public:
    struct News {
        std::function<void(const std::string&)> say, progress;
        std::function<bool()> isInterrupted;  // before the machine runs: then nothing stays
        std::function<StopWish()> stops;      // afterwards
    };
    // Who only cleans up needs no session: the server may be gone for good.
    FullVMInstantRestore(std::shared_ptr<SessionObject> session, News news);

    // What fails before the machine has started leaves nothing. Afterwards it lives, whatever happens.
    Rc startInstantRestore(const InstantRequest& request);
    Rc startVerification(const InstantRequest& request);

    // Tidy: what a move has left behind goes, and one that was interrupted goes on. Full: the machine goes,
    // with all that it has written, unless its disks are its own by now.
    Rc startVMCleanup(const std::u16string& machine, Cleanup cleanup);

private:
    struct Machine {
        Reference vm = nullptr;
        bool runs = false, needsBackup = false;
    };

    Rc start(const InstantRequest& request, std::uint32_t type);
    Rc checkRoom(std::uint64_t room, vmAPISendData& api, const BackupContents& backup) const;
    Rc chooseDatastores(vmAPISendData& api, const visdkVmDeviceOptions& description,
                        const BackupContents& backup);
    Rc makeMachine(const InstantRequest& request, visdkVmDeviceOptions& description,
                   const std::vector<std::uint8_t>& variables);
    Rc interrupted() const;
    Rc layUpon(Reference vm, const std::string& target);
    Rc obey(StopWish wish, const InstantRestoreDataSet& record, Reference vm) const;
    static Rc remove(const InstantRestoreDataSet& record, Reference vm);
    static Rc forgetOld(const InstantRestoreDataSet& record, Reference vm);
    Rc waitForGuest(const InstantRestoreDataSet& record, Reference vm);
    Rc move(Reference vm, const InstantRestoreDataSet& record);
    Rc end(const InstantRestoreDataSet& record, Reference vm);
    Rc find(const InstantRestoreDataSet& record, std::optional<Machine>& machine);
    Rc readList();
    Rc save(const InstantRestoreDataSet& record);
    Rc forget(const InstantRestoreDataSet& record);

    const std::shared_ptr<SessionObject> session_;
    const News news_;
    MachineRun hosts_;
    RecordFile<InstantRestoreDataSet> list_;
    InstantRestoreDataSet record_;
};

// The file that lists them.
std::u16string instantRestoreList();

// Those of this computer that still need one, by their UUIDs, with the date of each backup.
std::map<std::string, std::string> machinesOnBackups();

// After a restart of this computer, or when the mount agent was killed: what they read from is there again.
Rc showBackupsAgain(const std::function<void(const std::string&)>& say);

}  // namespace zar
