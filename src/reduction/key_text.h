// A key as people type it. One terminal sends "ü" as a letter, another one as "u" with dots to be put upon
// it, an old one in Latin-1: the same letter makes the same key everywhere.
#pragma once

#include "base/secret.h"

namespace zar {

inline constexpr std::size_t shortestNewKey = 8;  // letters

Secret composedKey(const Secret& typed);
std::size_t lettersOf(const Secret& key);

}  // namespace zar
