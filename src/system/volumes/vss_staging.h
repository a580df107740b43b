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

}  // namespace zar
