// The volumes of a target in one folder, each where the machine has it: its root is the folder itself. Others
// are called "Volume1", "Volume2", or by the next name that is free, and for a backup by their UUIDs. Nobody
// but root and the reader enters it.
#pragma once

#include <string>
#include <vector>

#include "platform/volumes/file_mount.h"
#include "vm/mount/guest_places.h"
#include "vm/mount/mount_records.h"

namespace zar {

// As the agent tells of them.
std::vector<MountableVolume> readVolumes(const std::string& target);

// Whoever looks around is told that he can't read what Windows has enciphered; a backup takes it as it is.
enum class MountedFor : bool { people, backup };

// `earlier`: volumes of the same machine that are seen elsewhere. They tell a Windows machine's letters where
// its own registry can't.
std::vector<vmFileLevelRestoreVolumeData> mountVolumes(
    const std::string& target, std::vector<MountableVolume> volumes, const std::string& folder,
    const FolderReader& reader, MountedFor whom, std::vector<vmFileLevelRestoreVolumeData> earlier = {});

}  // namespace zar
