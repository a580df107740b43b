#include "vm/restore/machine_description.h"

#include "base/messages/global_rc.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "platform/text/text.h"
#include "vm/machine/codes.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/disk_selection.h"
#include "vm/machine/lookups.h"

namespace zar {

namespace {

// The disks that a person names, before anybody looks at what the backup has of them.
Rc chooseDisks(std::u16string_view machine, std::u16string_view words, visdkVmDeviceOptions& description,
               VmDisks& choices) {
    if (words.empty()) return {};
    std::u16string_view name = words;
    const bool includes = DiskWords::cutOff(name).includes();
    description.devices.eachDisk([&](visdkVirtualDevice& disk) {
        VmDisk& choice = choices.emplace_back();
        choice.label = disk.label();
        choice.wideLabel = choice.normalizedLabel = toUtf16(disk.label());
        if (includes) choice.status = VmDisk::excludedByUser;
    });
    while (const auto word = StrTok(words, u":'\"")) {
        const std::size_t equals = word->find(u'=');
        if (equals == npos) continue;
        const std::u16string_view label = word->substr(equals + 1);
        const bool include = !word->starts_with(u'-');
        if (updateVirtualDiskIncludeExclude(machine, choices, label, include).ok()) continue;
        nlPrintf(include ? MessageNumber(14947) : MessageNumber(14946), machine, label);
        return rc::vmDiskNotFound;
    }
    return {};
}

}  // namespace

Rc readDescription(vmAPISendData& api, const BackupContents& backup, visdkVmDeviceOptions& description,
                   std::u16string_view wanted) {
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
    if (const Rc rc = chooseDisks(backup.vmName, wanted, description, choices); rc.failed()) return rc;
    const auto isThere = [&](std::int32_t number, bool& exists) {
        exists = backup.disk(static_cast<std::uint32_t>(number));
        return Rc();
    };
    const Rc rc = reconcileDisks(description, backup.vmName, choices, isThere);
    description.devices.removeDisks([&](const visdkVirtualDevice& disk) {
        const auto* const saved = backup.disk(static_cast<std::uint32_t>(diskNumberOf(disk.label())));
        if (disk.diskStatus && (!saved || saved->diskObjInfo.status)) raiseGlobalRC(somethingLeftOut);
        return disk.diskStatus != 0;
    });
    return rc;
}

}  // namespace zar
