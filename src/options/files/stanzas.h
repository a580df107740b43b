// Whole sections of INI files, as other products keep their settings.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "base/rc.h"

namespace zar {

// The lines "key=value", with "%NAME%" replaced by the environment variable NAME. rc::notFound when there are
// none; rc::patternTooLong when there may be more than `most`.
Rc psGetStanza(const std::u16string& file, const std::u16string& section, std::size_t most,
               std::vector<std::u16string>& lines);

}  // namespace zar
