/*
 * Reports what stands against a backup of a machine and hands back, unchanged, the code that the
 * machine's entry already holds.
 */
#include "vm/backup/pre_checks.h"

#include <optional>

#include "base/trace/trace_flags.h"
#include "session/conversation/server_events.h"
#include "session/session.h"
#include "vm/machine/codes.h"
#include "vm/model/host_functions.h"

namespace zar {

Rc vmVddkBackupPreChecks(SessionObject* session, const vmEntry& machine) {
    const viEntry& vi = machine.vi;
    const Rc rc = machine.vmFinalRCInternal;
    constexpr std::uint8_t everybody = eventTo::output | eventTo::machineLog | eventTo::server;
    std::optional<SessionLock> lock;
    if (session) lock.emplace(*session);
    // Disks that need consolidating are reported but refuse nothing: rc stays as it was, whether
    // or not the flag has them consolidated here and however that ends.
    if (vi.consolidationNeeded) {
        (void)cuLogEvent(everybody, session, 2718, vi.vmName.view());
        if (testFlag(TEST_VM_SNAPSHOT_AUTO_CONSOLIDATE) && vi.vmMoRefP)
            (void)visdk()->visdkConsolidateVmDisks(vimP(), vi.vmMoRefP);
    }
    const struct {
        Rc why;
        MessageNumber event;
    } refusals[] = {{rc::vmFaultTolerant, 2715},
                    {rc::vmPlaceholder, 2398},
                    {rc::vmNotConnected, 2713},
                    {rc::vmSnapshotsDisabled, 2310}};
    // A code that is not in the table is still returned, only without an event.
    for (const auto& [why, event] : refusals)
        if (rc == why)
            (void)cuLogEvent(eventTo::server, session, event, vi.vmName.view(), vi.connectionState.view());
    return rc;
}

}  // namespace zar
