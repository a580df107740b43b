// Zeros that are known by their place, so that nobody has to look at each: holes of files have terabytes.
#pragma once

#include <cstdint>

#include "base/text/bytes.h"

namespace zar {

// As many as lie there together, or fewer.
ByteView knownZeros(std::uint64_t size);
bool areKnownZeros(ByteView bytes);

}  // namespace zar
