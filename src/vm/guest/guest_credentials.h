// The login with which this machine works inside a guest, as 'zarc set password -type=guest' has stored it.
#pragma once

#include <string>
#include <string_view>

#include "session/sign_on/password_file.h"

namespace zar {

inline constexpr std::u16string_view everyGuest = u"ALLVM";

// That of the machine, else the one for all; `entry` gets whose it is. -1 when there is none.
Rc GetGuestCredentials(std::u16string_view vmName, StoredLogin& login, std::u16string* entry = nullptr);

}  // namespace zar
