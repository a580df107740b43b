#include "vm/guest/machine_scan.h"

#include <algorithm>
#include <utility>

#include "backup/object_news.h"
#include "backup/transactions/abort_handling.h"
#include "backup/transactions/consumer_context.h"
#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "vm/guest/last_scans.h"
#include "vm/mover/backup_queries.h"

namespace zar {

baSpec machineScanRequest(MachineScan scan) {
    baSpec request = baInitSpec(fmNewFileSpec(u"", u"", scan.machine->vmName.view()), RequestType::vmScan);
    scan.lastScan = lastScanOf(scan.machine->uuid.view()).date;
    request.extras.get<MachineScan>() = std::move(scan);
    return request;
}

int vmCompareLastScanDate(const baSpec& a, const baSpec& b) {
    const auto dateOf = [](const baSpec& spec) {
        const MachineScan* const scan = spec.extras.find<MachineScan>();
        return scan ? scan->lastScan : dsDate();
    };
    const auto order = dateOf(a) <=> dateOf(b);
    return order < 0 ? -1 : order > 0 ? 1 : 0;
}

bool ScanLimits::mayBegin(const baSpec&, Running running) {
    constexpr std::size_t usual = 5;
    const auto wanted = testFlagNumber(TEST_VMSCAN_MAX_PARALLEL);
    if (running.size() >= (wanted > 0 ? static_cast<std::size_t>(wanted) : usual)) return false;
    if (!testFlag(TEST_VMSCAN_STAGGER_DISPATCH)) return true;
    // One after the other, so many seconds apart.
    const auto now = std::chrono::steady_clock::now();
    const std::int32_t seconds = testFlagNumber(TEST_VMSCAN_STAGGER_DISPATCH);
    return now >= next_ && (next_ = now + std::chrono::seconds(seconds > 0 ? seconds : 5), true);
}

std::u16string vmScanRcMsg(Rc rc) {
    constexpr struct {
        int code;
        MessageNumber message;
    } texts[] = {{0, 2667},    {922, 2669},  {4383, 2670}, {4390, 2671}, {4391, 2672},
                 {4392, 2673}, {4400, 2674}, {5722, 2675}, {6506, 1716}, {6515, 2676},
                 {6516, 2677}, {6542, 2678}, {6543, 2679}, {6544, 2680}, {6545, 2681},
                 {6546, 2682}, {6547, 2683}, {6548, 2684}, {6549, 2685}, {6510, 2686}};
    const auto* const found =
        std::ranges::find_if(texts, [&](const auto& row) { return rc == Rc(row.code); });
    return nlMsgTextW(found == std::end(texts) ? MessageNumber(2668) : found->message);
}

Rc vmVddkScanVM(const MachineScan& scan, const std::shared_ptr<SessionObject>& session,
                const AcmTools& tools) {
    const viEntry& machine = *scan.machine;
    std::unique_ptr<vmAPISendData> api;
    if (const Rc rc = vmVddkQueryVMInit(session, api); rc.failed()) {
        if (scan.outcome) *scan.outcome = {{}, vmScanRcMsg(rc), rc};
        return rc;
    }
    const MachineFolder folder(session->options()->vmBackDir, machine.vmName.view(), machine.uuid.view());
    Rc rc;
    LastScan last;
    {
        ACM acm(machine, folder, tools);
        rc = acm.InitVMScan(scan.credentials.get());
        const std::u16string message = vmScanRcMsg(rc), guid = rc.ok() ? acm.GetGuestGuid() : u"",
                             applications = rc.ok() ? acm.GetAppsDetected() : u"";
        if (scan.outcome) *scan.outcome = {applications, message, rc};
        last.applications = toUtf8(applications);
        const Rc told = api->sendAddPlatformRelationship({.node = scan.node,
                                                          .vcName = scan.center,
                                                          .dcName = machine.datacenter.view(),
                                                          .value1 = scan.groupType,
                                                          .platform = machine.vmName.view(),
                                                          .details = machine.uuid.view(),
                                                          .machineGuid = guid,
                                                          .applications = applications,
                                                          .value2 = static_cast<std::uint16_t>(rc.number()),
                                                          .message = message,
                                                          .modified = dateGetCurrent()});
        if (told.failed())
            ZAR_TRACE(TR_VMSCAN,
                      "vmVddkScanVM(): Error %d sending platform relationship update for  vm '%s'; rc = %d\n",
                      told, machine.vmName.view(), rc);
    }
    (void)folder.remove();
    last.date = dateGetCurrent();
    (void)noteScan(machine.uuid.view(), last);  // else it comes early once more
    (void)vmVddkQueryVMTerm(std::move(api));
    return rc;
}

Rc MachineScans::send(txnConCtx& ctx, txnSpec& spec) {
    const MachineScan* const scan = spec.funcSpec->request.extras.find<MachineScan>();
    const Rc rc = scan ? vmVddkScanVM(*scan, ctx.session, tools_) : rc::systemError;
    if (rc.failed()) {
        tlReportFailedObjects(ctx, spec, rc);
    } else {
        TxnItem& item = spec.items.front();
        (void)ctx.tasklet->ccBackStatusCallbackRoutine(BackupNews::committed,
                                                       eventOf(item, spec.funcSpec.get()));
        item.state.finish();
    }
    return {};
}

}  // namespace zar
