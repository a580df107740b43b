// Whether a name fits a file system that counts bytes, which is no question of its letters.
#pragma once

#include <string_view>

#include "base/rc.h"

namespace zar {

// rc::nameTooLongAsUtf8 when nothing of 8 bytes can be added to it.
Rc psCheckUtf8NameLength(std::u16string_view name);

}  // namespace zar
