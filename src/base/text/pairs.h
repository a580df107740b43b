// Texts of two units for each letter, the first of them zero, as some records have them.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace zar {

// As many letters as fit into `most` units.
std::u16string strWideToPairs(std::u16string_view text, std::size_t most);
std::u16string strPairsToWide(std::u16string_view pairs);

}  // namespace zar
