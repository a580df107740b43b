// How people name what a class says of the way to the server.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

#include "base/text/strings.h"

namespace zar {

// Each is called by its place, from 1 on, in CopyGroup::copyMode and CopyGroup::serialization.
inline constexpr std::array<std::string_view, 2> copyModes{"MODIFIED", "ABSOLUTE"};
inline constexpr std::array<std::string_view, 4> serializations{"STATIC", "SHRSTATIC", "SHRDYNAMIC",
                                                                "DYNAMIC"};

// False for another word.
template <class Number>
bool readWord(const auto& words, std::string_view typed, Number& number) {
    for (std::size_t i = 0; i < words.size(); ++i)
        if (StriCmp(words[i], typed) == 0) {
            number = static_cast<Number>(i + 1);
            return true;
        }
    return false;
}

}  // namespace zar
