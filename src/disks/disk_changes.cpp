// What the mapper changes around the restore of a snapshot: identities of disks, what clusters keep of
// them, flags and mounts of volumes.
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "disks/codes.h"
#include "disks/disk_mapper.h"
#include "disks/virtual_disks.h"
#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/text/text.h"
#include "platform/volumes/device_control.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenTries = 500ms;  // while somebody else has a disk
constexpr int mostTries = 100;        // of one call
constexpr int lockTries = 10;
constexpr std::uint32_t inMaintenance = 4;

// A disk that is in use is waited for, as long as the call has tries left.
DWORD whenFree(int& tries, auto work) {
    while (true) {
        const DWORD error = work();
        if (error != ERROR_SHARING_VIOLATION || tries == mostTries) return error;
        ++tries;
        if (psThreadDelay(betweenTries).failed()) return error;
    }
}

// Clusters need a moment for each disk.
void letClusterSettle(std::size_t disks) {
    if (disks > 0) (void)psThreadDelay(betweenTries * static_cast<int>(disks));
}

}  // namespace

// --- Disks ---

Rc PsDiskMapper::dmConfigureDisks(const dmDiskList& disks) {
    Rc result;
    for (const dmDiskInfo& disk : disks) {
        DiskLayout layout;
        DWORD error = theDisks().layout(disk.diskNumber, layout);
        if (!error && layout.style == PartitionStyle::none) continue;
        layout.signature = disk.signature;
        if (layout.style == PartitionStyle::gpt) {
            const bool braced =
                disk.gptId.size() == 38 && disk.gptId.front() == u'{' && disk.gptId.back() == u'}';
            if (!braced) continue;  // no identifier: the disk stays as it is
            layout.guid = toUtf8(std::u16string_view(disk.gptId).substr(1, 36));
        }
        if (!error) error = theDisks().setLayout(disk.diskNumber, layout);
        if (error == ERROR_INVALID_PARAMETER) continue;
        if (error) result = diskRcOf(error);
        ZAR_TRACE(TR_DISKMAP, "dmConfigureDisks(): %s, error %u\n", disk.diskName, error);
    }
    return result;
}

Rc PsDiskMapper::dmResetSnapFlag(const dmDiskList& disks) {
    int tries = 0;
    std::size_t ofCluster = 0;
    for (const dmDiskInfo& disk : disks) {
        if (disk.clusterResource.empty()) continue;
        ++ofCluster;
        if (whenFree(tries, [&] { return theDisks().resetSnapshotInfo(disk.diskNumber); }) != 0)
            return lastError_ = rc::mapperCallFailed;
    }
    letClusterSettle(ofCluster);
    return lastError_ = Rc();
}

Rc PsDiskMapper::dmSetClusterDisksInfo(const dmDiskList& disks) {
    int tries = 0;
    std::size_t ofCluster = 0;
    lastError_ = Rc();
    for (const dmDiskInfo& disk : disks) {
        if (disk.clusterResource.empty()) continue;
        ++ofCluster;
        const DWORD error = whenFree(tries, [&]() -> DWORD {
            DiskClusterInfo info;
            if (const DWORD unread = theDisks().clusterInfo(disk.diskNumber, info)) return unread;
            info.flagsMask = info.flags & inMaintenance;
            info.notify = 1;
            return theDisks().setClusterInfo(disk.diskNumber, info);
        });
        if (error) lastError_ = diskRcOf(error);
    }
    letClusterSettle(ofCluster);
    return lastError_;
}

// --- Volumes ---

Rc PsDiskMapper::dmUpdateVolProp(std::uint32_t properties) {
    if (properties == 0) return {};
    const dmVolConfig* volume = nullptr;
    if (const Rc rc = dmGetVolConfig(volume); rc.failed()) return rc;
    if (!virtualDisks().findVolume(volume->deviceName)) return rc::volumeUnknown;
    return vdsUpdateVolProp(volume->deviceName, properties);
}

Rc PsDiskMapper::dmVerifySnapshotVolume(std::u16string_view volumeName, bool& isSnapshot) {
    constexpr std::uint32_t ofSnapshot = volumeFlag::readOnly | volumeFlag::hidden | volumeFlag::shadowCopy;
    isSnapshot = false;
    if (volumeName.empty()) return record(rc::diskRangeInvalid, nlMsgTextW(3411, u"dmVerifySnapshotVolume"));
    const std::u16string device = getKernelDeviceForVolume(volumeName);
    if (device.find(u"VolumeShadowCopy") != device.npos || device.find(u"volumeshadowcopy") != device.npos)
        isSnapshot = true;
    else if (virtualDisks().findVolume(device))
        isSnapshot = virtualDisks().flags(device) & ofSnapshot;
    return {};
}

Rc PsDiskMapper::dmMount() {
    if (const DWORD error = root_.empty() ? 0 : theDisks().mountAgain(root_)) return diskRcOf(error);
    return GetLogicalDrives() != 0 ? Rc() : rc::mapperCallFailed;
}

Rc PsDiskMapper::dmUnmount() {
    const dmVolConfig* volume = nullptr;
    if (const Rc rc = dmGetVolConfig(volume); rc.failed()) return rc;
    const DWORD error = theDisks().dismount(root_);
    ZAR_TRACE(TR_DISKMAP, "dmUnmount(): %s, error %u\n", volume->fileSystemName, error);
    return diskRcOf(error);
}

Rc PsDiskMapper::dmDoInstantRestore() {
    const dmVolConfig* volume = nullptr;
    if (const Rc rc = dmGetVolConfig(volume); rc.failed()) return rc;
    const std::u16string device = u"\\\\.\\" + root_.substr(0, 2);
    const HANDLE opened = CreateFileW(device.c_str(), GENERIC_READ | GENERIC_WRITE,
                                      FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr);
    if (opened == INVALID_HANDLE_VALUE) return rc::mapperCallFailed;
    bool locked = false;
    for (int tries = 0; tries < lockTries && !locked; ++tries) {
        if (tries > 0 && psThreadDelay(1s).failed()) break;
        locked = DeviceIoControl(opened, FSCTL_LOCK_VOLUME, nullptr, 0, nullptr, 0, nullptr, nullptr);
    }
    if (locked) {
        dmDiskList disks = volume->disks;
        (void)dmGetDiskInfo(disks);
        (void)dmConfigureDisks(disks);
        (void)dmMount();
    }
    CloseHandle(opened);
    return locked ? Rc() : rc::mapperCallFailed;
}

}  // namespace zar
