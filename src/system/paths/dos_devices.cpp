// The devices behind drive letters.
#include <array>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "platform/registry/registry.h"
#include "platform/volumes/volumes.h"
#include "system/codes.h"
#include "system/machine/cluster.h"
#include "system/volumes/file_systems.h"

namespace zar {
namespace {

// "X:", or "Volume{...}" for a mounted volume.
Rc deviceNameOf(std::u16string_view path, std::u16string& device) {
    // Three forms of path come in. "\\?\Volume{...}\" only loses its prefix. Up to three
    // characters, such as "C:\", or a path that the cluster checks accept, give the first letter
    // and a colon. For other paths Windows is asked which volume is mounted there.
    constexpr std::u16string_view verbatim = u"\\\\?\\";
    std::array<WCHAR, 128> name{};
    if (path.starts_with(verbatim)) {
        device = path.substr(verbatim.size());
    } else if (path.size() <= 3 || clusterSharedVolume(path) || clusterFolder(path)) {
        device = path.substr(0, 1);
        device += u':';
    } else {
        std::u16string root(path);
        // GetVolumeNameForVolumeMountPoint takes a path only with a backslash at its end.
        if (!root.ends_with(u'\\')) root += u'\\';
        if (!GetVolumeNameForVolumeMountPointW(root.c_str(), name.data(), name.size())) {
            const DWORD error = GetLastError();
            // Only the trace depends on the error: these two are kept out of it, and the answer is
            // rc::systemError all the same.
            if (error != ERROR_PATH_NOT_FOUND && error != ERROR_INVALID_PARAMETER)
                traceErrorMsg(TR_FS, "%s: GetVolumeNameForVolumeMountPoint: Win32 RC=%u\n", path, error);
            return rc::systemError;
        }
        device = fieldText(name).substr(verbatim.size());
    }
    // QueryDosDevice wants the name without a backslash at its end, while volume names come with
    // one.
    if (device.ends_with(u'\\')) device.pop_back();
    return {};
}

bool dropPrefix(std::u16string& text, std::u16string_view prefix) {
    if (!text.starts_with(prefix)) return false;
    text.erase(0, prefix.size());
    return true;
}

}  // namespace

Rc GetDosDevTrueName(std::u16string_view path, std::u16string& trueName) {
    if (path.empty()) return rc::invalidParameter;
    std::u16string device;
    if (const Rc rc = deviceNameOf(path, device); rc.failed()) return rc;
    std::array<WCHAR, 6000> target{};
    if (!QueryDosDeviceW(device.c_str(), target.data(), target.size())) {
        traceErrorMsg(TR_FS, "GetDosDevTrueName(%s): QueryDosDevice failed Win32 RC=%u\n", path,
                      GetLastError());
        return rc::systemError;
    }
    trueName = fieldText(target);
    if (trueName.starts_with(u"\\??\\BackOfficeStorage")) return rc::fileSystemUnusable;
    if (dropPrefix(trueName, u"\\??\\")) return {};  // a substituted drive
    return dropPrefix(trueName, u"\\DosDevices\\") ? rc::driveAlias : rc::success;
}

bool psIsDriveHiddenByPolicy(const fsStatInfo_t& info) {
    // Keeps the drive number within 0 to 25, so that the byte index below stays within the four
    // bytes of the value.
    if (info.driveLetter < u'A' || info.driveLetter > u'Z') return false;
    RegValueNode value;
    constexpr std::u16string_view policy =
        u"Software\\Microsoft\\Windows\\CurrentVersion\\Policies\\Explorer\\NoDrives";
    if (!RegGetSingleValue(HKEY_CURRENT_USER, policy, value) || value.type != REG_DWORD ||
        value.data.size() != sizeof(DWORD))
        return false;
    const unsigned drive = info.driveLetter - u'A';
    // One bit a drive, A being the lowest: K is drive 10, so bit 2 of byte 1 decides.
    return value.data[drive / 8] >> drive % 8 & 1;  // the number is stored little-endian
}

}  // namespace zar
