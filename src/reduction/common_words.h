// What source code and texts of all kinds have in common, for who packs small ones (zstd): they refer to it
// instead of saying it again.
#pragma once

#include "base/text/bytes.h"

namespace zar {

// A dictionary in zstd's form. Stored blocks refer to it: it never changes.
ByteView commonWords();

}  // namespace zar
