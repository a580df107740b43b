// Who else can have written what somebody reads and believes.
#pragma once

#include <string>

namespace zar {

// Of a file: somebody else owns it, may write to it, or put another one in its place, before it is read as
// well. For root also that it lies on a disk that somebody may have made elsewhere. A few words, "/home/eve
// belongs to eve", or none.
std::string whoElseWroteText(const std::string& file);

}  // namespace zar
