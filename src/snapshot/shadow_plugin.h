// The provider plug-in of the engine's own: snapshots by platform/snapshots/. It is loaded like any
// other, as "zerez.dll".
#pragma once

#include <span>

#include "platform/processes/libraries.h"

namespace zar {

std::span<const LibraryFunction> shadowPlugin();

}  // namespace zar
