// A user's token, got with name and password.
#pragma once

#include <string>
#include <string_view>

#include "base/secret.h"
#include "platform/types.h"

namespace zar {

class LogOn {
public:
    LogOn() = default;
    ~LogOn();
    LogOn(const LogOn&) = delete;
    LogOn& operator=(const LogOn&) = delete;

    // "user" or "domain\user"; answers 0 or the Win32 error. The password leaves no copy.
    DWORD begin(std::u16string_view user, const Secret& password);
    HANDLE token() const { return token_; }

private:
    HANDLE token_ = nullptr;
};

}  // namespace zar
