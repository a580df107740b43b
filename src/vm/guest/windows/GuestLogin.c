// Whether a login is one of this machine's administrators: "GuestLogin USER", with the password and a zero
// byte as its input. USER may stand behind a domain: SALES\anna.
//
//     0 it is        1 wrong user or password        3 somebody else's        2 it can't be told
#include <stdio.h>
#include <wchar.h>
#include <windows.h>

static int isAdministrator(HANDLE login) {
    static union {
        TOKEN_GROUPS groups;
        BYTE bytes[65536];
    } told;
    BYTE administrators[SECURITY_MAX_SID_SIZE];
    DWORD size = sizeof administrators;
    if (!CreateWellKnownSid(WinBuiltinAdministratorsSid, NULL, administrators, &size) ||
        !GetTokenInformation(login, TokenGroups, &told, sizeof told, &size))
        return -1;
    // Until they are asked, administrators have this group without its rights.
    for (DWORD i = 0; i < told.groups.GroupCount; ++i)
        if (EqualSid(told.groups.Groups[i].Sid, administrators)) return 1;
    return 0;
}

int wmain(int count, wchar_t** words) {
    char input[1024] = "";
    wchar_t password[1024] = L"";
    if (count != 2) return 2;
    const size_t length = fread(input, 1, sizeof input - 1, stdin);
    const int isText =
        length && MultiByteToWideChar(CP_UTF8, MB_ERR_INVALID_CHARS, input, -1, password, 1024);
    SecureZeroMemory(input, sizeof input);
    if (!isText) return 2;

    const wchar_t *user = words[1], *domain = wcschr(user, L'@') ? NULL : L".";
    wchar_t* const backslash = wcschr(words[1], L'\\');
    if (backslash) {
        *backslash = 0;
        domain = words[1];
        user = backslash + 1;
    }
    HANDLE login = NULL;
    const BOOL isRight =
        LogonUserW(user, domain, password, LOGON32_LOGON_NETWORK, LOGON32_PROVIDER_DEFAULT, &login);
    const DWORD error = GetLastError();
    SecureZeroMemory(password, sizeof password);
    if (!isRight) {
        fprintf(stderr, "GuestLogin: refused (%lu)\n", error);
        return 1;
    }
    const int answer = isAdministrator(login);
    CloseHandle(login);
    return answer == 1 ? 0 : answer == 0 ? 3 : 2;
}
