#include "vm/guest/guest_credentials.h"

#include "base/text/strings.h"
#include "session/sign_on/password_utilities.h"

namespace zar {

Rc GetGuestCredentials(std::u16string_view vmName, StoredLogin& login, std::u16string& entry) {
    entry = vmName;
    StrUpr(entry);
    for (;; entry = everyGuest) {
        const Rc rc = pswdFGetOtherPswd(StoredKind::vmGuest, entry, login);
        if (rc.ok() && !login.userId.empty() && !login.password.empty()) return {};
        if (entry == everyGuest) return Rc(-1);
    }
}

}  // namespace zar
