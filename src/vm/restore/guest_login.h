// Who brings single files back into a running machine proves that the machine would let them in.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/rc.h"
#include "base/secret.h"
#include "vm/machine/machine_entry.h"

namespace zar {

class SessionObject;

struct GuestLogin {
    std::u16string_view hostName, user;
    const Secret& password;
};
struct GuestFound {
    GuestFamily family = GuestFamily::unknown;
    std::u16string vmName, uuid;
};
// Who can ask a guest whether a login is right (src/vm/guest/). Without anybody all are refused.
using GuestCheck = std::function<Rc(const vmEntry& machine, const GuestLogin& login)>;

// rc::invalidParameter for a login with a part missing, rc::otherPlatform for an unknown guest,
// rc::machineMissing, rc::guestUncheckable when nobody could check it, or what the check says.
Rc vmAuthenticateVm(SessionObject& session, const GuestLogin& login, const GuestCheck& check,
                    GuestFound& found);

// The running machine that answers to a name or address. None of two.
Rc VmFindVmByHostname(std::u16string_view hostName, std::u16string_view address, const VmList& machines,
                      const vmEntry*& found);

}  // namespace zar
