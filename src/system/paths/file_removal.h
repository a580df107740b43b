// Removing files and trees. What is not there is removed already: that is success.
// Links go, what they lead to stays.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/codes.h"

namespace zar {

// Read-only files as well. `size` receives the size that the file had.
Rc psFileRemove(std::u16string_view file, std::uint64_t* size = nullptr);

// The files of a directory that match; rc::ioFailure when none does. A file that stays
// is no failure.
Rc psFileRemoveEx(std::u16string_view directory, std::u16string_view pattern);

// An empty directory. Tries for a second, for somebody may be leaving it just now;
// then rc::accessDenied or rc::ioFailure.
Rc psFileRemoveDir(std::u16string_view directory);

// With all that is in it; ends at the first failure. Of a link, the link alone.
Rc psFileRemoveDirEx(std::u16string_view directory);

}  // namespace zar
