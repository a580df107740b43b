// Where volume and path part, for names that are no plain drive path.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "object/file_spec.h"

namespace zar {

// "\\?\C:\dir" and "\\?\UNC\host\share" without what makes them long paths.
std::u16string withoutLongPathPrefix(std::u16string_view path);

// How much of the path names a device, "\\?\Volume{...}" or "\\?\GLOBALROOT\Device\X";
// 0 for other paths.
std::size_t deviceNameLength(std::u16string_view path);

// How much of the path names a DFS root or link; 0 when it lies in none.
struct DfsPrefix {
    std::size_t length = 0;
    DfsForm form = DfsForm::none;
};
DfsPrefix psResolveDfsPath(std::u16string_view path);

// A volume mounted in a directory, which all nodes of a cluster share. Its file space is
// "\\pc1\c$\ClusterStorage\Volume1". One that moves from node to node goes by the cluster's name,
// "\\harbour\c$\srv\books".
struct VolumeMount {
    std::u16string share;    // "c$\ClusterStorage\Volume1"
    std::size_t length = 0;  // of its drive path
    bool moves = false;
};
std::optional<VolumeMount> mountedVolumeOf(std::u16string_view drivePath);

}  // namespace zar
