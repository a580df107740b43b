// The backup of one machine, from its first check to its commit. It is the newest one at once or not at all;
// whatever ends it early, the server and the host are as they were.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "settings/current_options.h"
#include "vm/backup/codes.h"
#include "vm/backup/jqt_machine.h"
#include "vm/backup/utility_thread.h"
#include "vm/model/codes.h"
#include "vm/model/machine_records.h"
#include "vm/mover/backup_context.h"

namespace zar {

class SessionObject;

// The server keeps no machine whose name has one of these.
inline constexpr std::u16string_view notInMachineNames = u":;'\"*?,<>/\\|";

// Who watches: people, by way of the run.
struct MachineNews {
    std::function<Rc(VmMessageKind, const std::u16string& text)> text;
    std::function<Rc(std::uint64_t bytes, double seconds)> progress;  // a failure ends the backup
};

// What has become of it, for who backs up several machines as one.
struct MachineOutcome {
    Rc result{rc::vmBackupFailed};
    std::u16string snapshot;  // the name of its leader: "\SNAPSHOT_002000000_20261224183000"
    std::uint64_t size = 0, sent = 0;
    bool isFull = false;
};

struct MachineToSave {
    const viEntry& machine;
    VmOperation operation = VmOperation::ifIncr;  // what it becomes, see below
    std::shared_ptr<SessionObject> session;       // of the run
    DiskUtilityThread& utility;
    MachineNews news;
    bool takesOverName = false;                  // of another machine, whose backups the server has
    std::u16string fsName = {}, mgmtClass = {};  // empty: its own
    MachineOutcome* outcome = nullptr;
    const JqtMachine* jqt = nullptr;  // when it comes from there
    VmFinalStats* stats = nullptr;
};

// Without an earlier backup an incremental one becomes a full one. rc::snapshotLater: somebody else works
// with the machine, the run tries it again.
Rc vmVddkBackupVM(const MachineToSave& request);

}  // namespace zar
