#include "vm/files_back/guest_login.h"

#include "base/text/strings.h"
#include "session/sign_on/password_utilities.h"

namespace zar {

Rc findGuestLogin(std::u16string_view machine, StoredLogin& login) {
    std::u16string name(machine);
    StrUpr(name);
    Rc rc = rc::noPassword;
    for (const std::u16string_view entity : {std::u16string_view(name), std::u16string_view(u"ALLVM")})
        if (rc = pswdFGetOtherPswd(StoredKind::vmGuest, entity, login);
            rc.ok() && !login.userId.empty() && !login.password.empty())
            return {};
    return rc.failed() ? rc : rc::noPassword;
}

}  // namespace zar
