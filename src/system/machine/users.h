// Users of this machine: who runs the engine, and acting as somebody else.
#pragma once

#include <string>
#include <string_view>

#include "base/secret.h"
#include "platform/types.h"
#include "system/codes.h"

namespace zar {

// A user's token, got with name and password.
class LogOn : NoCopy {
public:
    ~LogOn();

    // "user" or "domain\user"; answers 0 or the Win32 error. The password leaves no copy.
    DWORD begin(std::u16string_view user, const Secret& password);
    HANDLE token() const { return token_; }

private:
    HANDLE token_ = nullptr;
};

// Takes "domain\user". rc::loginWrong for a wrong name or password and for accounts of this computer,
// rc::authenticationFailure when the log-on fails for another reason.
Rc psValidateWindowsUser(std::u16string_view user, const Secret& password);

// The calling thread reaches files as another user from psImpersonateUser until
// psRevertUser or the end of the object, which the same thread must see.
class Impersonation : NoCopy {
public:
    ~Impersonation();

private:
    friend Rc psImpersonateUser(Impersonation&, std::u16string_view, const Secret&);
    friend Rc psRevertUser(Impersonation&);
    bool active_ = false;
};
// "user" or "domain\user". After a failure the thread is who it was.
Rc psImpersonateUser(Impersonation& as, std::u16string_view user, const Secret& password);
Rc psRevertUser(Impersonation& as);

bool psIsUserInAdminGroup();  // the calling thread's user

// "domain\name" of the calling thread's user; -1.
Rc psGetOwnerEx(std::u16string& name);

// "S-1-5-..." of the same; empty when it can't be had.
std::u16string getCurrentUserSid();

// Whether somebody sits there who can answer questions.
bool psCanPromptUser();

}  // namespace zar
