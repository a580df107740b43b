// What the engine knows of the cluster, as text: for people, and for those who look for a fault.
#pragma once

#include <string>

#include "base/rc.h"

namespace zar {

// Nodes, groups with their disks, and the disk that decides who goes on.
std::u16string describeCluster();

// How the engine sees the cluster: what detection found, options, and the map of its disks.
std::u16string psShowClusterInfo();

}  // namespace zar
