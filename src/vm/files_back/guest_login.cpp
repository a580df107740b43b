/*
 * Fetches the stored guest login of a machine, turning each failure into rc::noPassword.
 */
#include "vm/files_back/guest_login.h"

#include "vm/guest/guest_credentials.h"

namespace zar {

Rc findGuestLogin(std::u16string_view machine, StoredLogin& login) {
    std::u16string whose;
    return GetGuestCredentials(machine, login, whose).ok() ? rc::success : rc::noPassword;
}

}  // namespace zar
