// Which folder or file it is, whatever it is called by now.
#pragma once

#include <string>

namespace zar {

// Its number, and when it was made: nobody can give both to another one. Empty where the disk does not tell.
std::string birthMarkOf(const std::string& path);

}  // namespace zar
