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

#include "session/session.h"
#include "vm/instant/instant_records.h"
#include "vm/machine/machine_hosts.h"
#include "vm/model/machine_records.h"
#include "vm/mount/mount_agent.h"
#include "vm/mount/record_file.h"
#include "vm/restore/backup_contents.h"

namespace zar {

inline constexpr Rc noInstantRecord{6520}, moveFailed{6538}, stillNeedsBackup{6537};

struct InstantRequest {
    std::u16string machine;  // whose backup
    std::optional<dsDate> notLater = {};
    std::vector<std::u16string> settings = {};  // what leads the agent to the backups
    bool mayReplace = false, starts = true;
};

enum class Cleanup : bool { tidy, full };

class FullVMInstantRestore {
public:
    struct News {
        std::function<void(const std::string&)> say;
        std::function<bool(int percent)> moves;  // false: nobody waits any longer, and it goes on by itself
    };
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
    Rc layUpon(Reference vm, const std::string& target);
    Rc move(Reference vm);
    Rc find(const InstantRestoreDataSet& record, std::optional<Machine>& machine);
    Rc save(const InstantRestoreDataSet& record);
    Rc forget(const InstantRestoreDataSet& record);

    const std::shared_ptr<SessionObject> session_;
    const News news_;
    MachineRun hosts_;
    RecordFile<InstantRestoreDataSet> list_;
    InstantRestoreDataSet record_;
};

}  // namespace zar
