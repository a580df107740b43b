// Options that are accepted, because options files of other systems have them, and do nothing here.
#pragma once

#include <string_view>

#include "settings/option_ids.h"

namespace zar {

// What people should know or do instead, as a sentence; empty for an option that has an effect.
std::string_view optWhyIdle(OptionId id);

}  // namespace zar
