// The login that files go into a machine with, as 'zarc set password -type=guest' has stored it.
#pragma once

#include <string_view>

#include "base/rc.h"
#include "session/sign_on/password_file.h"

namespace zar {

// That of this machine, else the one for all; rc::noPassword when there is none.
Rc findGuestLogin(std::u16string_view machine, StoredLogin& login);

}  // namespace zar
