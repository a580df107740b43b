// Archives that come out of a guest.
#pragma once

#include <string_view>

#include "base/rc.h"

namespace zar {

// Files and folders, each by its plain name below the destination; links and devices are passed over. A name
// that would lead elsewhere counts as a failure, and the rest comes all the same. rc::limitReached for more
// than any guest has to say.
Rc UnZipFile(std::u16string_view archive, std::u16string_view destination);

}  // namespace zar
