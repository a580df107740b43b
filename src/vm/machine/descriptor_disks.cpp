#include <algorithm>

#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "platform/text/text.h"
#include "vm/machine/descriptor.h"
#include "vm/machine/lookups.h"

namespace zar {
namespace {

constexpr std::uint8_t snapshotManagerDisk = 8;

}  // namespace

Rc reconcileDisks(visdkVmDeviceOptions& options, std::u16string_view machine, VmDisks& choices,
                  const IsDiskBackupExists& isThere) {
    FirstFailure failure;
    options.devices.eachDisk([&](visdkVirtualDevice& disk) {
        const std::u16string label = toUtf16(disk.label());
        if (label.empty()) return;
        auto choice = std::ranges::find_if(choices, [&](const VmDisk& one) {
            return StriCmp(one.normalizedLabel, label) == 0 || StriCmp(one.wideLabel, label) == 0;
        });
        const bool isKnown = choice != choices.end();
        if (!isKnown) {
            choices.emplace_back();
            choice = choices.end() - 1;
            choice->label = disk.label();
            choice->wideLabel = choice->normalizedLabel = label;
        }
        if (disk.diskStatus) nlPrintf(14949, machine, label);
        if (disk.kind == DeviceKind::rawDisk && !disk.diskStatus && options.jqtVm)
            disk.diskStatus = snapshotManagerDisk;
        if (choice->status == VmDisk::excludedByUser) nlPrintf(14950, machine, label);
        choice->status = static_cast<std::uint8_t>(choice->status | disk.diskStatus);
        disk.diskStatus = choice->status;
        disk.backupExists = false;
        if (isThere) failure.note(isThere(diskNumberOf(disk.label()), disk.backupExists));
    });
    return failure.result();
}

}  // namespace zar
