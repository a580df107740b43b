// Under which name the files of a machine lie at the server, beside those of this computer: by what its host
// says that it is. A guest may call itself as it likes, also as this computer or as another machine.
//
//     \\web-4dea22b3-1d43-4f65-9c5a-0d0b8f2c7a11\c$
#pragma once

#include <string>
#include <string_view>

#include "vm/model/machine_records.h"

namespace zar {

std::u16string nodeOfGuest(const viEntry& machine);
bool isNodeOfGuest(std::u16string_view node);

}  // namespace zar
