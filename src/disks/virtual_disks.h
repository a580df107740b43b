// The virtual disk service, which knows volumes by their kernel device and keeps flags of them. This
// machine's stand-in has one provider with one pack, and in it a volume for each drive; the flags last as
// long as the process.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"

namespace zar {

namespace volumeFlag {
inline constexpr std::uint32_t readOnly = 0x8, hidden = 0x10, noDriveLetter = 0x20000, shadowCopy = 0x100000;
inline constexpr std::uint32_t ofSnapshots = readOnly | hidden | noDriveLetter | shadowCopy;
}  // namespace volumeFlag

class VirtualDiskService {
public:
    virtual ~VirtualDiskService() = default;
    virtual bool findVolume(std::u16string_view kernelDevice);
    virtual std::uint32_t flags(std::u16string_view kernelDevice);
    virtual Rc setFlags(std::u16string_view kernelDevice, std::uint32_t flags);
    virtual Rc clearFlags(std::u16string_view kernelDevice, std::uint32_t flags);
};
VirtualDiskService& virtualDisks();

// Whether new disks come online by themselves. They do here.
bool vdsIsSanPolicyOnline();

// "\Device\HarddiskVolume3" for "\\?\Volume{...}" or a snapshot's device; empty for a name that leads to
// none.
std::u16string getKernelDeviceForVolume(std::u16string_view volumeName);

// The vector's bits: see PsDiskMapper::dmUpdateVolProp.
Rc vdsUpdateVolProp(std::u16string_view kernelDevice, std::uint32_t properties);

}  // namespace zar
