// Dynamic disks, which Windows puts together to packs. Those that came from another machine have to be made
// known here, before their volumes can be seen: the virtual disk service does it, and here is decided with
// which packs and disks.
//
//     WindowsVDSInterface disks(virtualDisks(), "/run/zarmount/web-7/");
//     Rc rc = disks.bringOnline();
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "disks/virtual_disks.h"

namespace zar {

class WindowsVDSInterface {
public:
    // Only disks whose names begin like that are touched, and packs that have no others.
    WindowsVDSInterface(VirtualDiskService& service, std::string ours)
        : service_(service), ours_(std::move(ours)) {}

    // All of it: packs that are damaged, packs from elsewhere, and then each disk.
    Rc bringOnline();

    // rc::duplicateDisk for a disk that looks like one that was there before.
    Rc FindCorruptedPacksAndSetDisksOnline();
    // Into a pack of this machine, or a new one. rc::raidVolume for mirrors and the like, where a test flag
    // forbids them.
    Rc FindForeignPacksAndMigrateDisks();
    Rc RemoveMissingDisks();

    Rc ChangeDiskStatus(const VdsDisk& disk, VdsDiskStatus wanted);
    Rc SetDiskReadWrite(const VdsDisk& disk);

    const std::string& objectName() const {
        return objectName_;
    }  // of the disk that the last failure is about

private:
    Rc online(const VdsDisk& disk);
    Rc failed(const VdsDisk& disk, Rc rc);
    bool isOurs(const VdsDisk& disk) const { return disk.name.starts_with(ours_); }
    std::vector<VdsPack> ourPacks(std::uint32_t flags);
    bool looksLikeAnother(const VdsDisk& disk);

    VirtualDiskService& service_;
    const std::string ours_;
    std::string objectName_;
};

}  // namespace zar
