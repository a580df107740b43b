#include "vm/mount/offloaded_volumes.h"

#include <algorithm>

#include "base/messages/messages.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "options/statements/domain_names.h"
#include "platform/names/path_map.h"
#include "platform/text/text.h"
#include "vm/backup/offload_mount.h"

namespace zar {
namespace {

// A machine with one root is one drive here, as this computer is. Others are known by their letters, or by
// their order.
void listVolumes(const vmFileLevelRestoreDataSet& seen, vmEntry& machine) {
    MountedVolumes& mounted = machine.extras.get<MountedVolumes>();
    const auto add = [&](std::u16string drive, const std::string& place) {
        std::u16string name = formatText(u"\\\\%s\\%s$", machine.krvNodeName, drive);
        StrLwr(name);
        const std::u16string access = windowsPathOf(place);
        optAddUniqueName(mounted.vmDomainList, name);
        mounted.vmFSListP.push_back({std::move(drive), access, std::move(name)});
    };
    const auto isRoot = [](const vmFileLevelRestoreVolumeData& volume) {
        return volume.VolumeMountStatus == volumeStatus::mounted && volume.OriginalMountPoint == "/";
    };
    if (std::ranges::any_of(seen.Volumes, isRoot)) return add(u"C", seen.MountPoint);
    unsigned number = 0;
    for (const vmFileLevelRestoreVolumeData& volume : seen.Volumes) {
        const bool hasLetter = volume.OriginalMountPoint.size() == 1;
        if (volume.VolumeMountStatus == volumeStatus::mounted)
            add(hasLetter ? toUtf16(volume.OriginalMountPoint) : formatText(u"%u", number), volume.MountDir);
        ++number;
    }
}

}  // namespace

Rc OffloadedVolumes::vmVddkStartOffloadMount(vmEntry& machine, std::vector<std::u16string> settings) {
    nlPrintf(12087, machine.vi.vmName.view());
    settings.push_back(toUtf16(asItIsNow) + std::u16string(machine.vi.uuid.view()));
    BackupContents now;
    now.vmName = machine.vi.vmName.view();
    now.date = dateGetCurrent();
    const Rc rc = run_.startFileLevelRestore(
        now,
        {.m_strMountPoint = typedPathOf(machine.vmMountpointDirString), .settings = std::move(settings)});
    if (rc.ok()) listVolumes(run_.dataSet(), machine);
    return rc;
}

}  // namespace zar
