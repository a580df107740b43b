// What of a guest's files may come out of it.
#pragma once

#include <cstdint>
#include <string_view>

namespace zar {

// Of a tree that is copied out of a guest.
inline constexpr int deepestGuestFolder = 100;
inline constexpr std::uint64_t mostGuestBytes = std::uint64_t{1} << 30;

// Whether a name that a guest tells may become one here: a single component, and no way out.
bool isPlainGuestName(std::string_view name);

}  // namespace zar
