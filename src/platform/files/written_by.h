// Who else can have written what somebody reads and believes.
#pragma once

#include <string>

namespace zar {

// Of a file: somebody else owns it, may write to it, or put another one in its place, before it is read as
// well. For root also that it lies on a disk that somebody may have made elsewhere, or has taken away since
// the caller saw it there. A few words, "/home/eve belongs to eve", or none. People know the file by its
// second name.
std::string whoElseWroteText(const std::string& file, const std::string& shown);

// The same of one that is found in an open folder, or of that folder: no other one takes its place.
std::string whoElseWritesText(const std::string& opened, const std::string& shown);

}  // namespace zar
