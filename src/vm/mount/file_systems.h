// What a volume holds, as its first blocks tell.
#pragma once

#include <cstdint>
#include <string>

namespace zar {

struct FileSystemFacts {
    // "ext4" (for its ancestors, too), "xfs", "swap", "crypto", "raid" for a part of one; "unknown"; empty
    // when nothing is there.
    std::string type;
    std::string uuid, label;  // as UUID= and LABEL= have them
    std::uint64_t disks = 1;  // btrfs may lie on several, which all tell the same of it
};

// All empty for a file that can't be read.
FileSystemFacts readFileSystemFacts(const std::string& file);

// The parts of a mirror do, and a volume and its copy of another day don't.
bool beginAlike(const std::string& file, const std::string& other);

}  // namespace zar
