// Files that programs can write to right now, though nobody hears of it: through memory, or the kernel
// through a loop device. Closing them tells, which may take years.
#pragma once

#include <sys/stat.h>

#include <string>
#include <vector>

namespace zar {

struct WritableFile {
    std::string path;  // that its program knows
    struct stat facts;
    std::string directory;  // the handle of its folder, when the path means something else here
};
// It takes its time: every program is asked.
std::vector<WritableFile> writableFiles();

}  // namespace zar
