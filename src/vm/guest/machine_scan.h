// Which applications a virtual machine has, as the server wants to know it: a request of its own for runs.
// What was found, or why nothing was, is kept there.
//
//     baSpec request = machineScanRequest({.machine = machine, .center = u"vc", .credentials = ring});
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "backup/backup_kind.h"
#include "backup/request_dispatcher.h"
#include "base/text/ds_date.h"
#include "restore/restore_kind.h"
#include "session/sign_on/credentials.h"
#include "vm/guest/acm.h"
#include "vm/mover/data_mover.h"

namespace zar {

// What came of it, for people.
struct ScanOutcome {
    std::u16string applications = {}, message = {};
    Rc rc = {};
};

struct MachineScan {
    std::shared_ptr<const viEntry> machine;
    // To whom the machine belongs.
    std::u16string node = {}, center = {};
    std::uint16_t groupType = 0;
    std::shared_ptr<const CredentialObject> credentials = {};
    std::shared_ptr<ScanOutcome> outcome = {};
    dsDate lastScan = {};  // filled in by the request
};
baSpec machineScanRequest(MachineScan scan);
// -1, 0 or 1.
int vmCompareLastScanDate(const baSpec& a, const baSpec& b);

// How many guests are looked into at once. Those that have waited longest come first.
class ScanLimits final : public DispatchRules {
public:
    bool mayBegin(const baSpec& next, Running running) override;
    bool goesBefore(const baSpec& one, const baSpec& other) override {
        return vmCompareLastScanDate(one, other) < 0;
    }

private:
    std::chrono::steady_clock::time_point next_{};
};

// The scan's own code, whether or not the server has heard of it.
Rc vmVddkScanVM(const MachineScan& scan, const std::shared_ptr<SessionObject>& session,
                const AcmTools& tools);
std::u16string vmScanRcMsg(Rc rc);

class MachineScans final : public BackupKind {
public:
    void join(BackupKinds& backups, RestoreKinds&) { backups.kinds[RequestType::vmScan] = this; }

    bool hasFileSpace() const override { return false; }
    Rc walk(baProducerCtx& ctx, baSpec& spec) override {
        return walkAsOneObject(ctx, spec, AddCode::virtualMachine);
    }
    Rc send(txnConCtx& ctx, txnSpec& spec) override;

private:
    GuestMarks marks_;
    const AcmTools tools_{marks_};
};

}  // namespace zar
