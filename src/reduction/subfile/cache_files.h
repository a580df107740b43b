// Files of the subfile cache. They hold data of files that others may not read: only their owner
// reads them.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/files/files.h"
#include "base/rc.h"
#include "platform/files/files.h"

namespace zar {

// `disposition`: CREATE_NEW or CREATE_ALWAYS.
Rc createCacheFile(FileHandle& file, std::u16string_view path, DWORD disposition);

// One that is missing is removed. rc::cacheFileStays when it can't be.
Rc removeCacheFile(std::u16string_view path);

}  // namespace zar
