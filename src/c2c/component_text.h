// A component whose files another machine sends, as a text: all but the files, which are operands of the
// request.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "backup/groups/component_files.h"

namespace zar {

std::string componentText(const ObjEnumRequest& request);  // of its first one
std::optional<ObjEnumRequest> readComponent(std::string_view text);

}  // namespace zar
