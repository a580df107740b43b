// Files that programs can write to right now, though nobody hears of it: through memory, or the kernel
// through a loop device. Closing them tells, which may take years.
#pragma once

#include <functional>
#include <string>

#include <sys/stat.h>

namespace zar {

// By the path that its program knows, which may mean something else here.
void writableFiles(const std::function<void(const std::string& path, const struct stat& facts)>& take);

}  // namespace zar
