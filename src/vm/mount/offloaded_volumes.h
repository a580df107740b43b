// The volumes of a machine as they are at one moment, mounted on this computer while their files are backed
// up. The machine runs on.
//
//     OffloadedVolumes volumes;
//     Rc rc = volumes.vmVddkStartOffloadMount(machine, settings);   // fills its MountedVolumes
//     ...
//     rc = volumes.vmVddkEndOffloadMount();
//
// The list of what is seen here has them, so that 'zarc unexpose' ends what a killed backup has left.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "vm/machine/machine_entry.h"
#include "vm/mount/file_level_restore.h"

namespace zar {

// With the machine's identifier behind it, the mount agent shows no backup, but the machine as it is now.
inline constexpr std::string_view asItIsNow = "-asitisnow=";

class OffloadedVolumes {
public:
    // `settings`: what was typed, for the agent. What mount_backend.h says.
    Rc vmVddkStartOffloadMount(vmEntry& machine, std::vector<std::u16string> settings);
    Rc vmVddkEndOffloadMount() { return run_.startCleanup(run_.dataSet()); }

    const vmFileLevelRestoreDataSet& dataSet() const { return run_.dataSet(); }
    const std::string& errorText() const { return run_.errorText(); }

private:
    vmFileLevelRestore run_;
};

}  // namespace zar
