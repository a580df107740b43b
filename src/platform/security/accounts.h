// Users and groups. A SID stands for a user or group number of this machine and
// turns back into it, so security descriptors can be kept and compared.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"

namespace zar {

class Sid {
public:
    Sid() = default;  // no SID: its text is empty
    Sid(std::uint64_t authority, std::vector<std::uint32_t> parts)
        : authority_(authority), parts_(std::move(parts)) {}

    // The binary form, as security descriptors hold it; nothing when the bytes do not
    // begin with a whole SID. size() tells how many it takes.
    static std::optional<Sid> parse(std::span<const BYTE> bytes);
    std::vector<BYTE> bytes() const;
    std::size_t size() const { return 8 + 4 * parts_.size(); }

    // "S-1-5-32-544"
    std::u16string text() const;
    static std::optional<Sid> fromText(std::u16string_view text);

    bool valid() const { return !parts_.empty(); }
    std::uint64_t authority() const { return authority_; }
    const std::vector<std::uint32_t>& parts() const { return parts_; }

    friend auto operator<=>(const Sid&, const Sid&) = default;

private:
    std::uint64_t authority_ = 0;
    std::vector<std::uint32_t> parts_;
};

const Sid& everyone();        // S-1-1-0
const Sid& localSystem();     // S-1-5-18
const Sid& administrators();  // S-1-5-32-544

// S-1-22-1-uid and S-1-22-2-gid; the other way, nothing for any other SID.
Sid sidOfUser(std::uint32_t uid);
Sid sidOfGroup(std::uint32_t gid);
std::optional<std::uint32_t> uidOf(const Sid& sid);
std::optional<std::uint32_t> gidOf(const Sid& sid);
std::optional<std::uint32_t> linuxNumber(const Sid& sid, std::uint32_t kind);  // behind S-1-22-KIND

// An account by name ("name", "computer\name", "domain\name") or SID.
struct Account {
    Sid sid;
    std::u16string domain;  // this computer's name for local accounts
    std::u16string name;
    DWORD use = 0;  // SID_NAME_USE: 1 user, 2 group, 5 well-known group, 8 unknown
};
std::optional<Account> accountByName(std::u16string_view name);  // last error ERROR_NONE_MAPPED when unknown
std::optional<Account> accountBySid(const Sid& sid);

// The user of a token or, without one, of the calling thread; and its groups. An
// administrator's groups hold administrators().
Sid tokenUser(HANDLE token = nullptr);
std::vector<Sid> tokenGroups(HANDLE token = nullptr);

// Checks a name and password and answers 0 or a Win32 error: ERROR_LOGON_FAILURE is a bad password.
// Without one in place (Present<LogonCheck>) the machine's own password file decides,
// which only an administrator's process can read; others get ERROR_PRIVILEGE_NOT_HELD.
class LogonCheck {
public:
    virtual ~LogonCheck() = default;
    virtual DWORD check(std::u16string_view user, std::u16string_view domain,
                        std::u16string_view password) = 0;
};

}  // namespace zar

inline constexpr DWORD LOGON32_LOGON_INTERACTIVE = 2;
inline constexpr DWORD LOGON32_PROVIDER_DEFAULT = 0;
BOOL LogonUserW(const WCHAR* user, const WCHAR* domain, const WCHAR* password, DWORD type, DWORD provider,
                HANDLE* token);

// The calling thread reaches files as that user until it reverts; threads that run already
// notice nothing, and one that it starts meanwhile reverts by itself first. Fails with
// ERROR_PRIVILEGE_NOT_HELD when the process may not change its identity.
BOOL ImpersonateLoggedOnUser(HANDLE token);
BOOL RevertToSelf();

// `size` counts characters with the terminator: room in, use out; ERROR_INSUFFICIENT_BUFFER when too small.
BOOL GetUserNameW(WCHAR* buffer, DWORD* size);  // of the calling thread
inline constexpr int NameSamCompatible = 2;     // "computer\name"
BOOL GetUserNameExW(int format, WCHAR* buffer, DWORD* size);

BOOL LookupAccountNameW(const WCHAR* system, const WCHAR* name, BYTE* sid, DWORD* sidSize, WCHAR* domain,
                        DWORD* domainSize, DWORD* use);

// Privileges by name: "SeBackupPrivilege". Backup and restore are always there, for
// Linux checks each file itself; what only an administrator may do is refused with
// last error ERROR_NOT_ALL_ASSIGNED to others.
BOOL OpenProcessToken(HANDLE process, DWORD access, HANDLE* token);

struct LUID {
    DWORD LowPart;
    LONG HighPart;
};
inline constexpr DWORD SE_PRIVILEGE_ENABLED = 2;
struct TOKEN_PRIVILEGES {
    DWORD PrivilegeCount;  // 1
    struct {
        LUID Luid;
        DWORD Attributes;
    } Privileges[1];
};
BOOL LookupPrivilegeValueW(const WCHAR* system, const WCHAR* name, LUID* value);  // 1313: no such
// Succeeds even when the privilege is refused; the last error, 0 or ERROR_NOT_ALL_ASSIGNED, tells.
BOOL AdjustTokenPrivileges(HANDLE token, BOOL disableAll, const TOKEN_PRIVILEGES* wanted);

// The utility library's: 0 when the privilege is enabled now, else a Win32 error.
DWORD setProcessSecurityPrivilege(std::u16string_view name);
BOOL RunningAsAdministrator();
BOOL RunningAsLocalSystemAcct();
