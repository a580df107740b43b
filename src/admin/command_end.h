// How the server's commands end: a word of theirs beside the return codes.
#pragma once

#include <cstdint>

namespace zar {

enum CommandEnd : std::int32_t { incomplete = 4, nothingFound = 8, refused = 12 };

}  // namespace zar
