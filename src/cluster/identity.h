// Which cluster this machine belongs to: the system's own, or the other product that is supported, which
// tells of itself in a text file ("main.cf").
#pragma once

#include <string>
#include <vector>

#include "platform/types.h"
#include "system/machine/cluster.h"

namespace zar {

ClusterService psGetClusterServiceType();

// What the other product says in its configuration.
struct VcsCluster {
    std::u16string name;    // at most 64 characters
    std::u16string drives;  // "FG": those that its mount resources lie on, each once
    std::vector<std::u16string>
        folders;  // "C:\\srv\\books": where it mounts disks on systems without letters
};
// Below VCS_HOME, where the product has it on this system, else "main.cf" in the current directory. False
// when there is none, it is marked as outdated, or names no cluster.
bool dsGetVcsClusterInfo(VcsCluster& cluster);

}  // namespace zar
