// Names of what was backed up before a link came in its place.
#pragma once

#include <string>
#include <string_view>

namespace zar {

// Like changedPath (command_line.h), without a look at links.
std::u16string formerPath(std::string_view typed);

}  // namespace zar
