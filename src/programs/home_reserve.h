// What a night has to say mostly goes to a file in the home. Some room is kept there, so that it can be said
// when the disk is full.
#pragma once

#include <string>

namespace zar {

void keepHomeReserve(const std::string& home);  // as long as the disk has room for it
// Some of it, for the disk may stay full for several nights. True when there was any: what could not be
// written may fit now.
bool giveHomeReserve(const std::string& home);

}  // namespace zar
