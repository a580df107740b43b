// Renames that an access list stands against.
#pragma once

#include <string_view>

#include "base/rc.h"

namespace zar {

// With `replace` an existing target gives way, but only to a finished rename: after a
// failure it is untouched. Where the file's access list denies the rename, the user is
// granted access for that moment. 106 when that is refused, 164 for other failures.
enum class ExistingTarget { keep, replace };
Rc psFileRenameEx(std::u16string_view from, std::u16string_view to, ExistingTarget target);

// Makes the local administrators the file's owner.
bool TakeOwnership(std::u16string_view name);

}  // namespace zar
