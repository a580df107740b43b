#include "system/volumes/raw_volumes.h"

#include <array>
#include <utility>

#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "object/file_names.h"
#include "platform/files/files.h"
#include "platform/registry/registry.h"
#include "platform/volumes/device_control.h"
#include "platform/volumes/volumes.h"
#include "system/paths/unc_names.h"

namespace zar {

Rc psGetDevIoDriveString(const fileSpec_t& spec, std::u16string& device) {
    const bool mounted = spec.space->useVolumeName;
    std::u16string drive;
    LocalName local;
    if (spec.driveLetter || mounted)
        drive = fmGetRealVolume(spec);
    else if (psGetNonUncName(spec.fs, local).ok())
        drive = std::move(local.path);
    if (drive.empty()) return rc::invalidParameter;
    if (!mounted) {
        device = u"\\\\.\\" + drive;
        return {};
    }
    std::array<WCHAR, 128> volume;
    if (!GetVolumeNameForVolumeMountPointW((drive + u'\\').c_str(), volume.data(), volume.size()))
        return TransWin32RC(GetLastError(),
                            u"psGetDevIoDriveString(): from call to GetVolumeNameForVolumeMountPoint()");
    device = fieldText(volume);
    if (device.ends_with(u'\\')) device.pop_back();
    return {};
}

Rc psGetDevIoHandle(std::u16string_view device, DriveList drives, FileHandle& handle) {
    if (drives == DriveList::refresh) GetLogicalDrives();
    return psFileOpen(handle, device, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING,
                      FILE_FLAG_NO_BUFFERING);
}

Rc GetDevIoVolInfo(std::u16string_view device, std::uint64_t& length) {
    FileHandle handle;
    if (const Rc rc = psGetDevIoHandle(device, DriveList::asKnown, handle); rc.failed()) return rc;
    LARGE_INTEGER bytes;
    DWORD returned = 0;
    if (!DeviceIoControl(handle.get(), IOCTL_DISK_GET_LENGTH_INFO, nullptr, 0, &bytes, sizeof bytes,
                         &returned, nullptr)) {
        const DWORD error = GetLastError();
        ZAR_TRACE(TR_FS, "GetDevIoVolInfo(%s): no length, error %u\n", device, error);
        if (error == ERROR_INVALID_FUNCTION) return rc::systemError;
        return TransWin32RC(error, u"GetDevIoVolInfo(): from call to DeviceIoControl()");
    }
    length = static_cast<std::uint64_t>(bytes.QuadPart);
    return {};
}

Rc psGetSystemPartition(std::u16string& device) {
    const auto value = registryText(HKEY_LOCAL_MACHINE, u"System\\Setup", u"SystemPartition");
    if (!value) return rc::refused;
    device = *value;
    return {};
}

bool psIsEfiSystemPartition(std::u16string_view device) {
    // {C12A7328-F81F-11D2-BA4B-00A0C93EC93B}
    constexpr std::array<BYTE, 16> efiSystem = {0x28, 0x73, 0x2A, 0xC1, 0x1F, 0xF8, 0xD2, 0x11,
                                                0xBA, 0x4B, 0x00, 0xA0, 0xC9, 0x3E, 0xC9, 0x3B};
    constexpr DWORD gpt = 1;
    FileHandle handle;
    if (psFileOpen(handle, device, GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, OPEN_EXISTING).failed())
        return false;
    PARTITION_INFORMATION_EX partition;
    DWORD returned = 0;
    return DeviceIoControl(handle.get(), IOCTL_DISK_GET_PARTITION_INFO_EX, nullptr, 0, &partition,
                           sizeof partition, &returned, nullptr) &&
           partition.PartitionStyle == gpt && partition.PartitionType == efiSystem;
}

}  // namespace zar
