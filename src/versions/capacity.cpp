#include "versions/capacity.h"

#include <algorithm>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/names/path_map.h"
#include "platform/volumes/mount_table.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

using enum LmProperty;

}

Rc sourceVolumeOf(std::u16string_view folder, SourceVolume& volume) {
    const LinuxPath path(folder);
    if (path.error()) return TransWin32Err(path.error());
    const std::vector<MountedFileSystem> mounts = mountsOf(path.view() == "/" ? "" : path.view());
    if (mounts.empty()) return rc::notFound;
    volume.mountPoint = pathMap().toWindows(mounts.front().directory + "/");
    while (volume.mountPoint.ends_with(u'\\')) volume.mountPoint.pop_back();
    if (volume.mountPoint.empty()) volume.mountPoint = folder.substr(0, 2);  // the drive is a part of it
    ULARGE_INTEGER total{}, free{};
    if (!GetDiskFreeSpaceExW((volume.mountPoint + u'\\').c_str(), nullptr, &total, &free))
        return TransWin32Err(GetLastError());
    volume.capacity = total.QuadPart;
    volume.used = total.QuadPart - free.QuadPart;
    return {};
}

void addToCapacityInfoList(std::u16string_view fsName, std::uint64_t frontEndSize, std::uint64_t backupCount,
                           std::vector<capInfoEntry>& list) {
    const auto found =
        std::ranges::find_if(list, [&](const capInfoEntry& entry) { return entry.fsName == fsName; });
    if (found == list.end()) {
        list.push_back({std::u16string(fsName), frontEndSize, backupCount});
        return;
    }
    found->frontEndSize = std::max(found->frontEndSize, frontEndSize);
    found->backupCount += backupCount;
}

LocalCapacity capacityOf(const std::vector<CDataContainer>& containers) {
    std::vector<capInfoEntry> volumes;
    for (const CDataContainer& container : containers) {
        if (!container.isInUse() || !container.has(LM_ACTIVE_SNAPSHOT, u"Active")) continue;
        const std::u16string& bytes = container.getProperty(LM_FRONTEND_CAPACITY);
        if (container.has(LM_COPY_TYPE, u"0") || bytes.empty()) {
            ZAR_TRACE(TR_GENERAL, "no figures of %s\n", container.getDcId());
            continue;
        }
        const std::u16string& volume = container.getProperty(LM_SOURCE_VOLUME);
        addToCapacityInfoList(volume.empty() ? container.getProperty(LM_BACKUP_OBJNAME) : volume,
                              numberIn(bytes) >> 20, numberIn(container.getProperty(LM_NUM_LOCAL_VERSIONS)),
                              volumes);
    }
    LocalCapacity total;
    for (const capInfoEntry& volume : volumes) {
        ++total.volumes;
        total.frontEnd += volume.frontEndSize;
        total.versions += volume.backupCount;
        total.stored += volume.frontEndSize * volume.backupCount;
    }
    return total;
}

}  // namespace zar
