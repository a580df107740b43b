// Zeros that are known by their place, so that nobody has to look at each: holes of files have terabytes.
#pragma once

#include <cstdint>
#include <functional>

#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

// As many as lie there together, or fewer.
ByteView knownZeros(std::uint64_t size);
bool areKnownZeros(ByteView bytes);
// Gives so many of them out, some at a time.
Rc putZeros(std::uint64_t size, const std::function<Rc(ByteView)>& output);

}  // namespace zar
