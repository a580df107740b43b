#include "disks/virtual_disks.h"

#include <map>
#include <mutex>
#include <string>

#include "base/current.h"
#include "disks/codes.h"
#include "platform/names/path_map.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

struct Flags {
    std::mutex mutex;
    std::map<std::u16string, std::uint32_t, std::less<>> ofVolumes;
};
Flags& keptFlags() {
    static auto* const flags = new Flags;
    return *flags;
}

std::u16string kernelDeviceOf(const std::u16string& device) {
    WCHAR name[1024];
    return QueryDosDeviceW(device.c_str(), name, 1024) ? std::u16string(name) : std::u16string();
}

}  // namespace

VirtualDiskService& virtualDisks() {
    static VirtualDiskService own;
    VirtualDiskService* const present = current<VirtualDiskService>();
    return present ? *present : own;
}

bool VirtualDiskService::findVolume(std::u16string_view kernelDevice) {
    for (const Volume* drive : pathMap().drives())
        if (kernelDeviceOf(drive->name) == kernelDevice) return true;
    return false;
}

std::uint32_t VirtualDiskService::flags(std::u16string_view kernelDevice) {
    const std::lock_guard lock(keptFlags().mutex);
    const auto found = keptFlags().ofVolumes.find(kernelDevice);
    return found == keptFlags().ofVolumes.end() ? 0 : found->second;
}

Rc VirtualDiskService::setFlags(std::u16string_view kernelDevice, std::uint32_t flags) {
    const std::lock_guard lock(keptFlags().mutex);
    keptFlags().ofVolumes[std::u16string(kernelDevice)] |= flags;
    return {};
}

Rc VirtualDiskService::clearFlags(std::u16string_view kernelDevice, std::uint32_t flags) {
    const std::lock_guard lock(keptFlags().mutex);
    keptFlags().ofVolumes[std::u16string(kernelDevice)] &= ~flags;
    return {};
}

bool vdsIsSanPolicyOnline() {
    return true;
}

std::u16string getKernelDeviceForVolume(std::u16string_view name) {
    constexpr std::u16string_view global = u"\\\\?\\GLOBALROOT", volume = u"\\\\?\\Volume";
    if (name.ends_with(u'\\')) name.remove_suffix(1);
    if (name.starts_with(global)) return std::u16string(name.substr(global.size()));
    if (name.starts_with(volume)) name.remove_prefix(4);
    return kernelDeviceOf(std::u16string(name));
}

Rc vdsUpdateVolProp(std::u16string_view kernelDevice, std::uint32_t properties) {
    constexpr std::uint32_t set = 1, clear = 2, ofSnapshots = 0x10;
    if (kernelDevice.empty()) return rc::diskRangeInvalid;
    const std::uint32_t mask = properties & clear         ? volumeFlag::readOnly
                               : properties & ofSnapshots ? volumeFlag::ofSnapshots
                                                          : 0;
    VirtualDiskService& service = virtualDisks();
    if (properties & (set | ofSnapshots))
        if (service.setFlags(kernelDevice, mask).failed()) return rc::mapperCallFailed;
    if (properties & (clear | ofSnapshots))
        if (service.clearFlags(kernelDevice, mask).failed()) return rc::mapperCallFailed;
    return {};
}

}  // namespace zar
