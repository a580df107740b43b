// Who may do what with an object of a Windows machine or directory, as its people write it:
//
//     D:AI(A;CI;RPLCLORC;;;AU)(D;;SD;;;WD)
#pragma once

#include <string>

#include "platform/security/security.h"

namespace zar {

// The access list of a descriptor; empty for one without, "?" for bytes that nobody can read.
std::string accessListText(SecurityBytes descriptor);

}  // namespace zar
