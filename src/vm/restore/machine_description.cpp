#include "vm/restore/machine_description.h"

#include "vm/machine/descriptor.h"

namespace zar {

Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description) {
    std::vector<std::uint8_t> text;
    if (const Rc rc = readObject(api, backup.configuration, text); rc.failed()) return rc;
    if (const Rc rc =
            ovfGetConfiguration({reinterpret_cast<const char*>(text.data()), text.size()}, description);
        rc.failed())
        return rc;
    VmDisks choices;
    const auto isThere = [&](std::int32_t number, bool& exists) {
        exists = backup.disk(static_cast<std::uint32_t>(number));
        return Rc();
    };
    return reconcileDisks(description, backup.vmName, choices, isThere);
}

}  // namespace zar
