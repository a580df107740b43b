// Paths that virtual disks and machines' configurations name. They come from systems that don't tell "a"
// from "A", and from computers whose folders are elsewhere.
#pragma once

#include <string>
#include <string_view>

namespace zar {

// The path that a text means in the directory of another file, without "." and "..".
std::u16string pathBeside(std::u16string_view file, std::u16string_view text);

// The path as it is spelled here: the exact name, or the first that differs in case only. Empty when
// there is none.
std::u16string spelledHere(std::u16string_view path);

}  // namespace zar
