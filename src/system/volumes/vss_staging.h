// Where shadow copies put their documents unless VSSALTSTAGINGDIR names a place.
#pragma once

#include <string>
#include <string_view>

#include "system/codes.h"

namespace zar {

// rc::noStagingDirectory when none can be had.
Rc psGetDefaultVssStagingPath(std::u16string& path);

// Chooses a directory below the installation, makes it and remembers it.
Rc psCreateDefaultVssStaging(std::u16string& path);

bool psVelkSysExist();                              // the tree of former versions is there
bool IsVssStagPathValid(std::u16string_view path);  // is there, or was made now
// Its disk is not mounted: what is made in the empty place would be lost with the disk's return.
bool isVssStagingAway(std::u16string_view path);

}  // namespace zar
