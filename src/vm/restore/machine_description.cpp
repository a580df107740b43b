#include "vm/restore/machine_description.h"

#include "base/messages/global_rc.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/lookups.h"

namespace zar {

Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description) {
    std::vector<std::uint8_t> text;
    if (const Rc rc = readObject(api, backup.configuration, text); rc.failed()) return rc;
    if (const Rc rc =
            ovfGetConfiguration({reinterpret_cast<const char*>(text.data()), text.size()}, description);
        rc.failed())
        return rc;
    description.devices.eachDisk([&](visdkVirtualDevice& disk) {
        if (const DiskRestoreData* const saved =
                backup.disk(static_cast<std::uint32_t>(diskNumberOf(disk.label()))))
            disk.diskStatus = saved->diskObjInfo.status;
    });
    VmDisks choices;
    const auto isThere = [&](std::int32_t number, bool& exists) {
        exists = backup.disk(static_cast<std::uint32_t>(number));
        return Rc();
    };
    const Rc rc = reconcileDisks(description, backup.vmName, choices, isThere);
    description.devices.removeDisks([](const visdkVirtualDevice& disk) {
        if (disk.diskStatus) raiseGlobalRC(somethingLeftOut);
        return disk.diskStatus != 0;
    });
    return rc;
}

}  // namespace zar
