// The volumes of a machine as they are at one moment, mounted on this computer while their files are backed
// up. The machine runs on.
//
//     OffloadedVolumes volumes;
//     Rc rc = volumes.vmVddkStartOffloadMount(machine, settings);   // fills its MountedVolumes
//     ...
//     rc = volumes.vmVddkEndOffloadMount();
//
// The list of what is seen here has them, so that the next backup of machines ends what a killed one has
// left.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files/lock_file.h"
#include "platform/security/people.h"
#include "vm/machine/machine_entry.h"
#include "vm/mount/file_level_restore.h"

namespace zar {

class MountMemory;
struct clientOptions;

class OffloadedVolumes {
public:
    OffloadedVolumes() = default;
    // Whoever mounts in place of this computer.
    explicit OffloadedVolumes(std::unique_ptr<IvmFileLevelRestoreInterface> host) : run_(std::move(host)) {}

    ~OffloadedVolumes() { endTurn(); }
    OffloadedVolumes(const OffloadedVolumes&) = delete;
    OffloadedVolumes& operator=(const OffloadedVolumes&) = delete;

    // What killed backups have left mounted.
    static void endLeft(const clientOptions& options);

    // `settings`: what was typed, for the agent. What mount_backend.h says.
    Rc vmVddkStartOffloadMount(vmEntry& machine, std::vector<std::u16string> settings);
    Rc vmVddkEndOffloadMount();

    const vmFileLevelRestoreDataSet& dataSet() const { return run_.dataSet(); }
    const std::string& errorText() const { return isInUse_ ? inUse : run_.errorText(); }

    // Folders of the machine whose volumes were seen before and can't be shown now: they can't be read
    // either. The file has a line for each volume that was seen.
    const std::vector<std::string>& missing() const { return missing_; }
    static std::string fileOfSeen();
    // What lies in another one of its folders can't be seen either, until the end: "/Volume1".
    void keep(const std::string& place);

private:
    static const std::string inUse;

    void noteMissing(std::string_view machine, MountMemory& seen);
    // Of those who back up the files of one machine. False while somebody else has it.
    bool takeTurn(const std::string& mountPoint, psLockFile::Wait wait);
    void endTurn();

    vmFileLevelRestore run_;
    psLockFile turn_;
    std::u16string turnFile_;
    bool isInUse_ = false;
    std::vector<std::string> missing_;
    std::optional<OtherPeople> people_;  // the machine's
};

}  // namespace zar
