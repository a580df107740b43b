#include "system/paths/mount_points.h"

#include <algorithm>
#include <array>

#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace_diagnostics.h"
#include "base/win32_rc.h"
#include "platform/volumes/volumes.h"
#include "system/volumes/file_systems.h"

namespace zar {
namespace {

constexpr std::size_t longestPath = 6001;

// Ends with its owner.
class MountSearch {
public:
    ~MountSearch() {
        if (isOpen()) FindVolumeMountPointClose(handle_);
    }
    bool isOpen() const { return handle_ != INVALID_HANDLE_VALUE; }
    // False at the end and after an error, which stays the thread's last one.
    bool next(const std::u16string& volumeRoot, std::u16string& name) {
        std::array<WCHAR, longestPath> buffer{};
        if (isOpen()) {
            if (!FindNextVolumeMountPointW(handle_, buffer.data(), buffer.size())) return false;
        } else {
            handle_ = FindFirstVolumeMountPointW(volumeRoot.c_str(), buffer.data(), buffer.size());
            if (!isOpen()) return false;
        }
        name = fieldText(buffer);
        return true;
    }

private:
    HANDLE handle_ = INVALID_HANDLE_VALUE;
};

struct VolumeKind {
    std::u16string type;
    DWORD flags = 0;
};
VolumeKind kindOf(const std::u16string& root) {
    std::array<WCHAR, 64> type{};
    VolumeKind kind;
    if (GetVolumeInformationW(root.c_str(), nullptr, 0, nullptr, nullptr, &kind.flags, type.data(),
                              type.size()))
        kind.type = fieldText(type);
    return kind;
}

bool mayHoldMounts(const std::u16string& root) {
    if (kindOf(root).type.find(u"ReFS") != npos) return false;
    std::u16string device;
    return GetDosDevTrueName(root, device).failed() || device.find(u"\\Device\\Ramdisk") == npos;
}

}  // namespace

bool IsNewMountLoop(const std::vector<VolMountPoint>& list, std::u16string_view path,
                    std::u16string_view volume, std::u16string_view rootVolume) {
    return StriCmp(volume, rootVolume) == 0 || std::ranges::any_of(list, [&](const VolMountPoint& entry) {
               return path.starts_with(entry.path) && StriCmp(volume, entry.volume) == 0;
           });
}

void QueryVolMountPoints(std::vector<VolMountPoint>& list, std::u16string_view volumeRoot,
                         std::u16string_view rootVolume) {
    const std::u16string root(volumeRoot);
    if (!mayHoldMounts(root)) return;
    MountSearch search;
    for (std::u16string name;;) {
        if (!search.next(root, name)) {
            const DWORD error = GetLastError();
            if (error == ERROR_NO_MORE_FILES) return;
            nlPrintf(1996, root, error, psGetErrorText(error));
            if (error != ERROR_ACCESS_DENIED || !search.isOpen()) return;
            continue;  // with the next one
        }
        const std::u16string path = root + name;
        std::array<WCHAR, 128> volume{};
        if (!GetVolumeNameForVolumeMountPointW(path.c_str(), volume.data(), volume.size())) {
            traceErrorMsg(TR_FS, "%s: GetVolumeNameForVolumeMountPoint() returned false, Win32 RC = %u\n",
                          path, GetLastError());
            return;
        }
        if (IsNewMountLoop(list, path, fieldText(volume), rootVolume)) {
            ZAR_TRACE(TR_FS, "mount point %s leads back into a volume above it\n", path);
            continue;
        }
        list.insert(list.begin(), {path, std::u16string(fieldText(volume))});
        if (kindOf(path).flags & FILE_SUPPORTS_REPARSE_POINTS) QueryVolMountPoints(list, path, rootVolume);
    }
}

}  // namespace zar
