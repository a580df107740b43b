// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc grewCompressed{155};  // the object, which is to be sent uncompressed
inline constexpr Rc readOnlyFileSystem{158};
inline constexpr Rc skippedByUser{159};
inline constexpr Rc folderNotMade{951};
inline constexpr Rc noBackupOf{960};      // the operand as a whole
inline constexpr Rc imageRestored{4439};  // no failure
inline constexpr Rc writtenSince{7150};   // a file here: after its restore was interrupted
}  // namespace zar::rc
// clang-format on
