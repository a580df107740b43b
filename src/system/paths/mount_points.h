// Volumes mounted in directories of others.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zar {

struct VolMountPoint {
    std::u16string path;    // ends in a backslash
    std::u16string volume;  // "\\?\Volume{...}\"
};
// Adds what is mounted below a volume, and below that; a volume inside itself is left
// out. Problems are reported, never returned.
void QueryVolMountPoints(std::vector<VolMountPoint>& list, std::u16string_view volumeRoot,
                         std::u16string_view rootVolume);

// True when the volume mounted at the path is the root volume, or lies below an entry of
// the list that is the same volume: following it would never end.
bool IsNewMountLoop(const std::vector<VolMountPoint>& list, std::u16string_view path,
                    std::u16string_view volume, std::u16string_view rootVolume);

}  // namespace zar
