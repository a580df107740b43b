// Looking for a name in every spelling, while the machine does not tell case.
#pragma once

#include <string>
#include <string_view>

namespace zar {

// The path as it is spelled on disk, where the given spelling does not exist but
// another one does. The first `fixed` bytes are taken as they are. Names that no
// directory holds stay as given; empty when there is nothing to change.
std::string findIgnoringCase(std::string_view linuxPath, std::size_t fixed);

}  // namespace zar
