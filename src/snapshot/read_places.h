// The places that a run reads, as the records of snapshots have them: in one text.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "disks/snapshot_volumes.h"

namespace zar {

inline constexpr std::u16string_view ofFolderAlone = u"\\*";  // behind a folder without those in it

// Their Linux paths. None when one of them has none.
std::vector<std::string> linuxPathsOf(std::u16string_view places);
// What people know the volumes by that such places lie on: "/srv, /home".
std::string shownVolumes(std::u16string_view places);
std::string shownVolume(const krvSnapVolumeList_t& volume);

}  // namespace zar
