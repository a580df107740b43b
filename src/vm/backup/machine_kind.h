// Virtual machines as a kind of object that runs back up: a machine is a request, which is sent as one
// object.
//
//     MachineLimits limits(options);            how many at a time, on each host and datastore
//     run.dispatch = &limits;
//     baSpec request = machineRequest(machine, RequestType::vmForeverIncremental);
#pragma once

#include <atomic>
#include <chrono>
#include <memory>

#include "backup/backup_kind.h"
#include "backup/request_dispatcher.h"
#include "restore/restore_kind.h"
#include "settings/current_options.h"
#include "vm/backup/machine_backup.h"
#include "vm/backup/utility_thread.h"
#include "vm/model/machine_records.h"

namespace zar {

// What is known of a machine that is to be backed up. An extra of its request; all tries share it.
struct MachineRequest {
    std::shared_ptr<const viEntry> machine;
    bool takesOverName = false;
    std::u16string fsName = {}, mgmtClass = {};  // of one that is backed up together with others
    std::shared_ptr<MachineOutcome> outcome = {};
    std::shared_ptr<const JqtMachine> jqt = {};

    struct Tries {
        int failed = 0;  // because somebody else worked with the machine
        std::chrono::steady_clock::time_point next{};
        Rc refused;  // it is not worth another one
    };
    std::shared_ptr<Tries> tries = std::make_shared<Tries>();
};
baSpec machineRequest(std::shared_ptr<const viEntry> machine, RequestType type);

class MachineLimits final : public DispatchRules {
public:
    // The server has so many mount points for the node, as far as it says.
    explicit MachineLimits(const clientOptions& options, std::size_t mountPoints = 0);

    bool mayBegin(const baSpec& next, Running running) override;
    Rc putsBack(const baSpec& request, Rc why, const DispatchCounts& counts) override;

private:
    DispatchLimits limits_;
    const std::size_t mountPoints_;
    bool ends_ = false;  // not even one machine gets a mount point
};

class MachineBackups : public BackupKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    bool hasFileSpace() const override { return false; }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        return walkAsOneObject(ctx, spec, AddCode::virtualMachine);
    }
    Rc send(txnConCtx& ctx, txnSpec& spec) override;

private:
    virtual Rc save(const MachineToSave& machine) { return vmVddkBackupVM(machine); }

    DiskUtilityThread utility_;
};

}  // namespace zar
