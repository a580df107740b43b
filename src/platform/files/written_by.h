// Who else can have written what root reads and believes.
#pragma once

#include <string>

namespace zar {

// Of a file: somebody else owns it, may write to it, or may put another one in its place, before it is read
// as well; or it lies on a disk that somebody may have made elsewhere. A few words, "/home/eve belongs to
// eve", or none. Who isn't root believes whom he likes.
std::string whoElseWroteText(const std::string& file);

}  // namespace zar
