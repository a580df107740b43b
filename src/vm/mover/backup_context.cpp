/*
 * Fills in what a backup knows of its machine from a viEntry; the proxy node and hypervisor type
 * come from the backup itself, so `isHyperV` must be set before.
 */
#include "vm/mover/backup_context.h"

#include "base/text/strings.h"

namespace zar {

void useMachine(vmBackupData_t& backup, const viEntry& entry) {
    VmFsInfo& machine = backup.machine;
    machine.uuid = entry.uuid.view();
    machine.datacenter = entry.datacenter.view();
    // The guest's id stands in when its full name is empty.
    machine.guestFullName = entry.guestFullName.empty() ? entry.guestId.view() : entry.guestFullName.view();
    machine.host = entry.hostSystem.view();
    machine.proxyNodeName = backup.session->attr.names.authorizingNode();
    machine.isTemplate = entry.isTemplate != 0;
    machine.hypervisorType = backup.isHyperV;
    backup.machineSize = entry.totalDiskSize;
    backup.displayName = entry.DisplayName.view();
    backup.ipAddress = entry.ipAddress.view();
    // Any other state, also an empty one, counts as not running.
    backup.toolsRunning = StriCmp(entry.toolsRunningState.view(), "guestToolsRunning") == 0;
    backup.poweredOn = entry.vmPowerState == 1;
}

}  // namespace zar
