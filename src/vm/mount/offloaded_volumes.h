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

#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "vm/machine/machine_entry.h"
#include "vm/mount/file_level_restore.h"

namespace zar {

class OffloadedVolumes {
public:
    OffloadedVolumes() = default;
    // Whoever mounts in place of this computer.
    explicit OffloadedVolumes(std::unique_ptr<IvmFileLevelRestoreInterface> host) : run_(std::move(host)) {}

    // `settings`: what was typed, for the agent. What mount_backend.h says.
    Rc vmVddkStartOffloadMount(vmEntry& machine, std::vector<std::u16string> settings);
    Rc vmVddkEndOffloadMount();

    const vmFileLevelRestoreDataSet& dataSet() const { return run_.dataSet(); }
    const std::string& errorText() const { return run_.errorText(); }

    // Folders of the machine whose volumes were seen before and can't be shown now: they can't be read
    // either. The file has a line for each volume that was seen.
    const std::vector<std::string>& missing() const { return missing_; }
    static std::string fileOfSeen();

private:
    void noteMissing(std::string_view machine);

    vmFileLevelRestore run_;
    std::vector<std::string> missing_;
};

}  // namespace zar
