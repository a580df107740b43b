#include "vm/guest/guest_credentials.h"

#include "base/text/strings.h"
#include "session/sign_on/password_utilities.h"

namespace zar {

Rc GetGuestCredentials(std::u16string_view vmName, StoredLogin& login, std::u16string* entry) {
    std::u16string own(vmName);
    StrUpr(own);
    for (const std::u16string_view one : {std::u16string_view(own), everyGuest}) {
        const Rc rc = pswdFGetOtherPswd(StoredKind::vmGuest, one, login);
        if (entry) *entry = one;
        if (rc.ok() && !login.userId.empty() && !login.password.empty()) return {};
    }
    return Rc(-1);
}

}  // namespace zar
