// What every program answers to "--version".
#pragma once

#include <algorithm>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>

#include "base/product.h"

namespace zar {

// True when that was asked, and has been answered.
inline bool tellsVersion(std::string_view program, std::span<const std::string> arguments) {
    const auto asks = [](const std::string& word) { return word == "--version" || word == "-version"; };
    if (std::ranges::none_of(arguments, asks)) return false;
    std::printf("%s %s\n", std::string(program).c_str(), std::string(productVersion).c_str());
    return true;
}

}  // namespace zar
