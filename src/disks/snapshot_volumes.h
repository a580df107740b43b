// The volumes that take part in a snapshot: which one is read, and what holds its copy.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/rc.h"

namespace zar {

// Until the next backup has been compared with it.
inline constexpr std::uint16_t keptForDifferences = 3;
inline constexpr std::uint16_t keptAsVersion = 2;  // on this machine, as a backup

struct krvSnapVolumeList_t {
    std::uint16_t kind = 0;         // 1: prepared for the snapshot of a backup
    std::u16string sourceName;      // the source volume
    std::u16string volumeName;      // of the file space; for a filer its own volume
    std::u16string origSourceName;  // as it was when the list was copied for a request
    std::u16string auxName;         // the folders that will be read, one a line; none: all
    std::uint64_t auxValue = 0;
    std::u16string targetName;  // the volume, device or path that holds the copy
    std::u16string origTargetName;
    std::uint64_t cacheSize = 0;
    std::uint32_t value32 = 0;
    std::uint16_t value16 = 0;     // the copy is to be kept: 1, or for whom
    std::u16string snapshotName;   // before it is taken: one that exists is to do
    std::u16string snapshotId;     // of its set
    std::u16string vmpVolumeName;  // mounted at the source, when that is a mount point
    std::uint8_t providerType = 0;
    std::uint16_t obeysExcludes = 0;  // what the options leave out is not read
    std::uint16_t value16c = 0;
    std::uint64_t snapshotTime = 0;  // goes with snapshotName
};
using SnapVolumeList = std::vector<krvSnapVolumeList_t>;

// Whether a list has the node's pair of source and target. A conflict: it has only one of the two.
enum class SnapPair { none, same, conflict };
SnapPair findSnapElement(const SnapVolumeList& list, const krvSnapVolumeList_t& node);

// A node as a request gets it: it remembers the names that it came with, not whose provider it was.
krvSnapVolumeList_t copySnapNode(const krvSnapVolumeList_t& node);

enum class SnapMerge { replace, merge };
// Puts copies into a list. Merging leaves out pairs that are there; rc::volumeSelectedAlready for a
// conflict, and the list is as it was.
Rc CopySnapList(const SnapVolumeList& source, SnapVolumeList& out, SnapMerge merge);

}  // namespace zar
