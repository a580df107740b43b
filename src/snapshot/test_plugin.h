// What a test's snapshot plug-in says of itself when it is looked for.
#pragma once

#include <cstring>

#include "system/plugins/plugins.h"

namespace zar {

inline void describePlugin(void* out, const PiSnapProviderInfo& provider) {
    auto* const bytes = static_cast<char*>(out);
    bytes[2608] = static_cast<char>(PluginType::snapshot);
    PiSnapProviderInfo* info = nullptr;
    std::memcpy(&info, bytes + 2616, sizeof info);
    *info = provider;
}

}  // namespace zar
