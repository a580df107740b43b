// Places that only their owner may read, for copies of what others must not see.
#pragma once

#include <string_view>

#include "base/rc.h"

namespace zar {

// One that is there stays as it is, and `wasThere` tells. Missing directories above it are made as usual.
Rc psCreatePrivateDir(std::u16string_view path, bool* wasThere = nullptr);

}  // namespace zar
