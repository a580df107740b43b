// A machine that runs from its backup moves to disks of its own meanwhile, or goes again. Then nothing shows
// its backup any more.
//
//     Rc rc = MachineMove(list, news, record).run(Cleanup::tidy);
#pragma once

#include <functional>
#include <string>

#include "base/files/lock_file.h"
#include "settings/client_options.h"
#include "vm/instant/instant_records.h"
#include "vm/model/machine_records.h"
#include "vm/mount/target_mounter.h"

namespace zar {

// Tidy: what a move has left behind goes, and one that was interrupted goes on; one that was only to be
// looked at ends. Full: the machine goes, with all that it has written, unless its disks are its own by now.
enum class Cleanup : bool { tidy, full };
// What somebody who interrupts a move wants: nothing after all, that it does not go on, or the machine away.
enum class StopWish { none, move, machine };

struct InstantNews {
    std::function<void(const std::string&)> say, progress = {};
    std::function<bool()> isInterrupted = {};  // before the machine runs: then nothing stays
    std::function<StopWish()> stops = {};      // afterwards
    std::function<bool()> mayRemove = {};      // one that was to stay, or that nobody has asked to remove
};

// One of its targets. The server keeps the backup until it is let go.
MountTarget targetOf(const InstantRestoreDataSet& record, const vmFileLevelRestoreDiskData& target);

class MachineMove {
public:
    MachineMove(InstantRestoreList& list, const InstantNews& news, const InstantRestoreDataSet& record)
        : list_(list), news_(news), record_(record) {}

    Rc run(Cleanup cleanup);
    // For another one of its name, unless it needs its backup.
    Rc makeWay();
    // Also after a cleanup, which leaves one with disks of its own.
    bool isThere() const { return vm_ != nullptr; }

private:
    Rc find();
    Rc waitForGuest();
    Rc move();
    void noteTask(const std::string& key, std::uint32_t percent);
    void tellMove(const host::TaskInfo* task);
    Rc obey(StopWish wish);
    Rc notMoved() const;
    Rc remove();
    Rc end();

    InstantRestoreList& list_;
    const InstantNews& news_;
    InstantRestoreDataSet record_;
    psLockFile turn_;
    Reference vm_ = nullptr;  // none: it is gone
    bool runs_ = false, needsBackup_ = false;
};

}  // namespace zar
