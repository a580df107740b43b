// Texts in what QEMU and its agents say and are told.
#pragma once

#include <string>
#include <string_view>

namespace zar {

std::string quotedJson(std::string_view text);
// `json` begins behind the quotation mark; what follows the second one does not matter.
std::string unquotedJson(std::string_view json);

}  // namespace zar
