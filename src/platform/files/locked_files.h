// What `chattr` keeps as it is.
#pragma once

#include <string>

namespace zar {

// What keeps even root from writing there, by `chattr +i` or `+a`: the path itself, or the folder that it is
// in. Empty: nothing does.
std::string lockedForEverybody(const std::string& path);

}  // namespace zar
