// How a client keeps a machine's backup for a machine that runs from it: it asks for a part of the group's
// leader, which has no data. Where the part begins is a number that the client chose, and its length tells
// what is meant. Who only looks into it says with a second part which number he is known by: so others can
// let it go for him when he was killed.
#pragma once

#include <cstdint>

namespace zar::groupUse {

inline constexpr std::uint64_t held = 512, letGo = 1024, reader = 1536;

}  // namespace zar::groupUse
