// The backup of one machine, from its first check to its commit. It is the newest one at once or not at all;
// whatever ends it early, the server and the host are as they were.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "settings/current_options.h"
#include "vm/backup/codes.h"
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
    bool takesOverName = false;  // of another machine, whose backups the server has
    std::u16string fsName = {};  // empty: its own
    MachineOutcome* outcome = nullptr;
};

// Looks at the last backup before another one rests on it. Without one in place nobody looks.
struct LastBackupCheck {
    virtual ~LastBackupCheck() = default;
    // rc::partsMissing when the server lacks a part of it, which is told to who watches.
    virtual Rc VmVerifyStartAllDisks(vmBackupData_t& backup) = 0;
    // Before the present way goes on from periodic backups: those that need each other become a full one.
    virtual Rc vmGenerateSyntheticFull(vmBackupData_t&, bool& isNew) {
        isNew = false;
        return {};
    }
};

// Before a backup goes on from the last one: whether that is whole. If not, VMVERIFYIFACTION says whether it
// becomes a full one or fails.
Rc vmCheckLastBackup(vmBackupData_t& backup);
// With VMVERIFYIFACTION PREVIEW that is all that happens.
Rc vmOnlyLook(vmBackupData_t& backup);

// Without an earlier backup an incremental one becomes a full one. 6584: somebody else works with the
// machine, the run tries it again later.
Rc vmVddkBackupVM(const MachineToSave& request);

}  // namespace zar
