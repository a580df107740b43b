// What a volume holds, as its first blocks tell.
#pragma once

#include <string>

namespace zar {

struct FileSystemFacts {
    std::string type;         // "ext4" (for its ancestors, too), "xfs", "swap", "crypto"; empty: unknown
    std::string uuid, label;  // as UUID= and LABEL= have them
};

// All empty for a file that can't be read.
FileSystemFacts readFileSystemFacts(const std::string& file);

}  // namespace zar
