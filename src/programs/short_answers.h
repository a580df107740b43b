// What people type for one of the words that a question names.
#pragma once

#include <string_view>

namespace zar {

// The word or its beginning. "abort" is none of "all".
constexpr bool isShortFor(std::string_view typed, std::string_view word) {
    return !typed.empty() && word.starts_with(typed);
}

}  // namespace zar
