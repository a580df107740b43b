// The engine's end of what plug-ins call (shared_util.h). Behind the table of operations plug-ins find, at
// fixed places, which traces and test flags are on and how the engine's files are called.
#pragma once

#include <array>
#include <memory>

#include "system/plugins/shared_util.h"

namespace zar {

// Made for one engine; plug-ins use it until they are ended.
std::unique_ptr<SharedUtil> newClientUtil();

}  // namespace zar
