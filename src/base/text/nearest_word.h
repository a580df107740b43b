// What somebody meant who has mistyped a word.
#pragma once

#include <span>
#include <string>
#include <string_view>

namespace zar {

// The one of `known` that is a slip of the finger or two away, whatever its case; empty when there is none.
std::string_view nearestWord(std::string_view typed, std::span<const std::string_view> known);

}  // namespace zar
