// Places that only their owner may read, for copies of what others must not see.
#pragma once

#include <string_view>

#include "base/files/files.h"
#include "base/rc.h"

namespace zar {

// One that is there stays as it is, and `wasThere` tells. Missing directories above it are made as usual.
Rc psCreatePrivateDir(std::u16string_view path, bool* wasThere = nullptr);
// In place of one that is there.
Rc psCreatePrivateFile(FileHandle& file, std::u16string_view path);
// What others may do with a file ends.
void psMakePrivate(std::u16string_view path);

}  // namespace zar
