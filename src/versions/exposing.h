// Local versions that programs on this machine can look into.
#pragma once

#include <string>
#include <string_view>

#include "base/rc.h"
#include "versions/data_container.h"

namespace zar {

// Shows a version at a directory that is new or empty, until unexposeSnapshot() or the end of
// the machine's run. rc::busy while it is seen elsewhere, rc::alreadyExists when something is in the
// directory. `missing`: what of the version can't be shown any more, and so nothing is.
Rc exposeSnapshot(const CDataContainer& version, std::u16string_view directory, std::u16string& missing);
Rc unexposeSnapshot(std::u16string_view directory);

}  // namespace zar
