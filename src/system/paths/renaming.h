// Renames that replace what stands in the way.
#pragma once

#include <string_view>

#include "base/rc.h"

namespace zar {

// With `replace` an existing target gives way, even a read-only one, but only to a finished rename: after a
// failure it is untouched. rc::accessDenied when the user may not change one of the directories (a file's own
// access list has no say in this), rc::ioFailure for other failures.
enum class ExistingTarget { keep, replace };
Rc psFileRenameEx(std::u16string_view from, std::u16string_view to, ExistingTarget target);

}  // namespace zar
