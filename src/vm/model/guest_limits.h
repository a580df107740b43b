// How much a guest may make this computer take: whoever answers for ever is not listened to for ever.
#pragma once

#include <cstdint>

namespace zar {

// Of one file, and of a tree that is copied out of it.
inline constexpr std::uint64_t mostGuestBytes = std::uint64_t{1} << 30;

}  // namespace zar
