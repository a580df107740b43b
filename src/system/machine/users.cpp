#include "system/machine/users.h"

#include <algorithm>
#include <array>

#include "base/codes.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "base/win32_rc.h"
#include "platform/errors.h"
#include "platform/processes/handles.h"
#include "platform/security/accounts.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {

LogOn::~LogOn() {
    if (token_) CloseHandle(token_);
}

DWORD LogOn::begin(std::u16string_view user, const Secret& password) {
    const std::size_t backslash = user.find(u'\\');
    const bool qualified = backslash != std::u16string_view::npos;
    const std::u16string domain(qualified ? user.substr(0, backslash) : std::u16string_view());
    const std::u16string name(qualified ? user.substr(backslash + 1) : user);
    std::u16string text = toUtf16(password.reveal());
    HANDLE token = nullptr;
    const bool known = LogonUserW(name.c_str(), domain.c_str(), text.c_str(), LOGON32_LOGON_INTERACTIVE,
                                  LOGON32_PROVIDER_DEFAULT, &token);
    const DWORD error = known ? ERROR_SUCCESS : GetLastError();
    wipe(text.data(), text.size() * sizeof(char16_t));
    if (token_) CloseHandle(token_);
    token_ = token;
    return error;
}

Rc psValidateWindowsUser(std::u16string_view user, const Secret& password) {
    Rc rc;
    const TraceScope scope("psValidateWindowsUser", &rc);
    const std::size_t backslash = user.find(u'\\');
    if (backslash == std::u16string_view::npos || backslash == 0) {
        ZAR_TRACE(TR_GENERAL, "logon failure: domain not specified, please login with domain user\n");
        return rc = rc::loginWrong;
    }
    const std::optional<Account> account = accountByName(user);
    if (!account || StriCmp(account->domain, computerName()) == 0) {
        ZAR_TRACE(TR_GENERAL, "'%s' is %s\n", user, account ? "an account of this computer" : "not known");
        return rc = rc::loginWrong;
    }
    const DWORD error = LogOn().begin(user, password);
    if (error != ERROR_SUCCESS)
        ZAR_TRACE(TR_GENERAL, "LogonUser failed with windows system error = %u\n", error);
    if (error == ERROR_LOGON_FAILURE) return rc = rc::loginWrong;
    return rc = error == ERROR_SUCCESS ? Rc() : rc::authenticationFailure;
}

Impersonation::~Impersonation() {
    (void)psRevertUser(*this);
}

Rc psImpersonateUser(Impersonation& as, std::u16string_view user, const Secret& password) {
    ZAR_TRACE(TR_GENERAL, "psImpersonateUser(): Enter. User: %s\n", user);
    LogOn logOn;
    if (const DWORD error = logOn.begin(user, password))
        return TransWin32RC(error, u"psImpersonateUser(): LogonUser()");
    if (!ImpersonateLoggedOnUser(logOn.token()))
        return TransWin32RC(GetLastError(), u"psImpersonateUser(): ImpersonateLoggedOnUser()");
    as.active_ = true;
    return {};
}

Rc psRevertUser(Impersonation& as) {
    if (!as.active_) return {};
    if (!RevertToSelf()) return TransWin32RC(GetLastError(), u"psRevertUser(): RevertToSelf()");
    as.active_ = false;
    return {};
}

bool psIsUserInAdminGroup() {
    const std::vector<Sid> groups = tokenGroups();
    return std::ranges::find(groups, administrators()) != groups.end();
}

Rc psGetOwnerEx(std::u16string& name) {
    std::array<WCHAR, 256> buffer{};
    DWORD size = buffer.size();
    if (!GetUserNameExW(NameSamCompatible, buffer.data(), &size)) {
        ZAR_TRACE(TR_PASSWORD, "psGetOwnerEx(): GetUserNameEx() failed, rc = %u\n", GetLastError());
        return rc::refused;
    }
    name = buffer.data();
    return {};
}

std::u16string getCurrentUserSid() {
    return tokenUser().text();
}

bool psCanPromptUser() {
    const Options options = optGetCurrentOptions();
    if (options->appType == ProgramType::odbcDriver) return false;
    return testFlag(TEST_ENABLESCRIPTINPUT) || !options->runAsService;
}

}  // namespace zar
