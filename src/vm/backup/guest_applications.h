// Databases in a machine stand still for the moment of its backup, and write down what they need to come back
// by themselves. Who can bring that about (vm/guest) is told to the engine. Without anybody, and where it
// answers rc::guestUnprotected, the guest's agent holds the machine as it does for all others.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/rc.h"
#include "vm/model/machine_folder.h"
#include "vm/model/machine_records.h"
#include "vm/mover/backup_context.h"

namespace zar {

// Those of one machine, for one backup. Its end leaves the guest as it was.
class GuestApplications {
public:
    virtual ~GuestApplications() = default;

    virtual Rc Freeze() = 0;
    virtual Rc Thaw() = 0;  // also after a Freeze that failed
    // After a good backup their logs are cut, unless the options keep them, and what they have written down
    // goes to the server with it. After a failed one nothing of that happens.
    virtual Rc Complete(bool isGood, bool keepSqlLog, SessionObject* session, vmBackupData_t* backup) = 0;
    virtual Rc CleanUp(bool beforeBackup) = 0;

    virtual std::uint64_t detected() const = 0;  // bits that the server keeps
    virtual std::uint64_t isolated() const = 0;  // of them, whose databases can come back by themselves
    virtual std::u16string GetAppProtectionText() const = 0;
};

struct ApplicationProtection {
    virtual ~ApplicationProtection() = default;
    // `excludedDisks`: UUIDs. rc::guestUnprotected for a guest in which nothing is to be done.
    virtual Rc begin(const viEntry& machine, const MachineFolder& folder,
                     const std::vector<std::string>& excludedDisks,
                     std::unique_ptr<GuestApplications>& guest) = 0;
};

}  // namespace zar
