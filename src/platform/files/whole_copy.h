// A copy of a file with everything that belongs to it: holes, owner, mode, times, attributes and
// access lists. Where the file system can, both share their data.
#pragma once

#include "platform/files/descriptor.h"

namespace zar {

// The copy has its name when it is whole; a name that is taken stays. Answers 0 or an errno. An
// owner that may not be given is left out.
int copyWithAll(const char* from, const char* to);
int copyWithAll(const Descriptor& from, const char* to);

}  // namespace zar
