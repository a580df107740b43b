// What a volume holds, as its first blocks tell.
#pragma once

#include <string>

namespace zar {

struct FileSystemFacts {
    // "ext4" (for its ancestors, too), "xfs", "swap", "crypto", "raid" for a part of one; "unknown"; empty
    // when nothing is there.
    std::string type;
    std::string uuid, label;  // as UUID= and LABEL= have them
};

// All empty for a file that can't be read.
FileSystemFacts readFileSystemFacts(const std::string& file);

}  // namespace zar
