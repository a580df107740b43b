// The virtual disk service, which knows volumes by their kernel device and keeps flags of them. This
// machine's stand-in has one provider with one pack, and in it a volume for each drive; the flags last as
// long as the process.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/codes.h"

namespace zar {

namespace volumeFlag {
inline constexpr std::uint32_t readOnly = 0x8, hidden = 0x10, noDriveLetter = 0x20000, shadowCopy = 0x100000;
inline constexpr std::uint32_t ofSnapshots = readOnly | hidden | noDriveLetter | shadowCopy;
}  // namespace volumeFlag

// --- Dynamic disks ---

enum class VdsDiskStatus { online = 1, offline = 4, missing = 6 };
struct VdsDisk {
    std::string name;
    VdsDiskStatus status = VdsDiskStatus::offline;
    std::string signature = {};                                   // or the GUID
    bool isDynamic = true, isReadOnly = false, collides = false;  // with another's signature
};

namespace packFlag {
inline constexpr std::uint32_t foreign = 1, noQuorum = 2, corrupted = 8;
}
struct VdsPack {
    std::string id, name;
    bool isOnline = false;
    std::uint32_t flags = 0;
    std::vector<VdsDisk> disks = {};
    bool hasRaid = false;  // a volume on mirrored disks, or with parity
};

class VirtualDiskService {
public:
    virtual ~VirtualDiskService() = default;
    virtual bool findVolume(std::u16string_view kernelDevice);
    virtual std::uint32_t flags(std::u16string_view kernelDevice);
    virtual Rc setFlags(std::u16string_view kernelDevice, std::uint32_t flags);
    virtual Rc clearFlags(std::u16string_view kernelDevice, std::uint32_t flags);

    // Linux has no packs: nobody is asked to change one.
    virtual std::vector<VdsPack> packs() { return {}; }
    virtual Rc setStatus(const VdsDisk&, VdsDiskStatus) { return rc::refused; }
    virtual Rc makeWritable(const VdsDisk&) { return rc::refused; }
    virtual Rc createPack(std::string& /*id*/) { return rc::refused; }
    virtual Rc migrateDisks(const VdsPack& /*from*/, const std::string& /*to*/) { return rc::refused; }
    virtual Rc removeMissing(const VdsPack&, const VdsDisk&) { return rc::refused; }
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
