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
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "vm/instant/instant_records.h"
#include "vm/instant/machine_move.h"
#include "vm/machine/device_options.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/machine_records.h"
#include "vm/mount/target_mounter.h"
#include "vm/restore/backup_contents.h"

namespace zar {

class SessionObject;

struct InstantRequest {
    std::u16string machine;  // whose backup
    std::optional<dsDate> notLater = {};
    std::vector<std::u16string> settings = {};  // what leads the agent to the backups
    bool mayReplace = false, starts = true;
    std::u16string disks = {};  // ":-vmdk=Hard Disk 2"; empty: all of them
};

class FullVMInstantRestore {
public:
    // Who only cleans up needs no session: the server may be gone for good.
    FullVMInstantRestore(std::shared_ptr<SessionObject> session, InstantNews news);

    // What fails before the machine has started leaves nothing. Afterwards it lives, whatever happens.
    Rc startInstantRestore(const InstantRequest& request);
    Rc startVerification(const InstantRequest& request);

    Rc startVMCleanup(const std::u16string& machine, Cleanup cleanup);
    // By an ordinary restore: what has shown its backup goes, unless that is still needed.
    void wasReplaced(const std::u16string& machine);

private:
    Rc startAndTell(const InstantRequest& request, std::uint32_t type);
    Rc start(const InstantRequest& request, std::uint32_t type);
    Rc findRecord(const std::u16string& machine, InstantRestoreDataSet& record);
    Rc checkKind(vmAPISendData& api, const BackupContents& backup) const;
    Rc endKilledStart();
    Rc checkRoom(std::uint64_t room, vmAPISendData& api, const BackupContents& backup) const;
    Rc chooseDatastores(vmAPISendData& api, const visdkVmDeviceOptions& description,
                        const BackupContents& backup);
    Rc makeMachine(const InstantRequest& request, visdkVmDeviceOptions& description,
                   const std::vector<std::uint8_t>& variables);
    Rc interrupted() const;
    Rc layUpon(Reference vm, const std::string& target);

    const std::shared_ptr<SessionObject> session_;
    const InstantNews news_;
    MachineRun hosts_;
    InstantRestoreList list_;
    InstantRestoreDataSet record_;
};

// To the server's log, once it is done.
void tellCleanup(SessionObject& session, const std::u16string& machine, Rc result);

// After a restart of this computer, or when the mount agent was killed: what they read from is there again.
Rc showBackupsAgain(const std::function<void(const std::string&)>& say);

}  // namespace zar
