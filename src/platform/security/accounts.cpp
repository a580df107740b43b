/*
 * Answers the Windows calls for accounts, log-on, tokens and privileges from the Linux account
 * databases and the ids of the process. A log-on ends in a Token of user, group and further
 * groups, and ImpersonateLoggedOnUser or FilesOfUser gives these to the kernel for the calling
 * thread. An impersonation is also remembered in a variable of that thread, which questions
 * without a token ask before the process. ownIdentity has to be filled before the first such
 * change, as it is what the thread returns to.
 */
#include "platform/security/accounts.h"

#include <crypt.h>
#include <grp.h>
#include <pwd.h>
#include <shadow.h>
#include <string.h>
#include <sys/fsuid.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <ctime>

#include "platform/current.h"
#include "platform/errors.h"
#include "platform/processes/console.h"
#include "platform/security/account_names.h"
#include "platform/security/token.h"
#include "platform/system_info.h"
#include "platform/text/buffers.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"

namespace zar {
namespace {

enum Use : DWORD { user = 1, group = 2, wellKnown = 5 };

// One of the C library's look-ups that fill a record and a buffer of unknown size.
template <class Record, class Look>
bool look(Record& record, std::vector<char>& buffer, Look lookUp) {
    Record* found = nullptr;
    buffer.resize(1024);
    while (lookUp(&record, buffer.data(), buffer.size(), &found) == ERANGE) buffer.resize(buffer.size() * 2);
    return found != nullptr;
}

// The strings of record point into buffer. They hold until the next find and no longer than this
// object, and a copy would still point into the buffer of the first.
struct User {
    passwd record;
    std::vector<char> buffer;
    bool find(const std::string& name) {
        return look(record, buffer, [&](auto... to) { return getpwnam_r(name.c_str(), to...); });
    }
    bool find(uid_t id) {
        return look(record, buffer, [&](auto... to) { return getpwuid_r(id, to...); });
    }
};

struct Group {
    struct group record;
    std::vector<char> buffer;
    bool find(const std::string& name) {
        return look(record, buffer, [&](auto... to) { return getgrnam_r(name.c_str(), to...); });
    }
    bool find(gid_t id) {
        return look(record, buffer, [&](auto... to) { return getgrgid_r(id, to...); });
    }
};

struct WellKnown {
    const Sid& sid;
    std::u16string_view domain;
    std::u16string_view name;
};
const WellKnown wellKnownAccounts[] = {{everyone(), u"", u"Everyone"},
                                       {localSystem(), u"NT AUTHORITY", u"SYSTEM"},
                                       {administrators(), u"BUILTIN", u"Administrators"}};

// The name as the account database spells it: names with a domain that is not this
// computer keep it, for the services that know other domains expect it so.
std::string linuxName(std::u16string_view domain, std::u16string_view name) {
    // Both ".\ann" and a plain "ann" give "ann", while "OTHER\ann" goes to the database whole.
    if (domain.empty() || domain == u"." || folded(domain) == computerName()) return toUtf8(name);
    return toUtf8(domain) + "\\" + toUtf8(name);
}

// Splits at the first backslash: "a\b\c" gives "a" and "b\c". Both parts are views, so the text
// given must outlive them.
std::pair<std::u16string_view, std::u16string_view> splitName(std::u16string_view name) {
    const std::size_t slash = name.find(u'\\');
    if (slash == std::u16string_view::npos) return {{}, name};
    return {name.substr(0, slash), name.substr(slash + 1)};
}

// Accounts of other domains carry theirs in the name.
Account describe(Sid sid, const char* linuxName, Use use) {
    const std::u16string name = toUtf16(linuxName);
    const auto [domain, bare] = splitName(name);
    return {std::move(sid), domain.empty() ? computerName() : std::u16string(domain), std::u16string(bare),
            use};
}

void refuse(DWORD error) {
    SetLastError(error);
}

// What the calling thread acts as instead of the process.
thread_local std::shared_ptr<Token> impersonated;

// The process as it is while no thread acts as somebody else.
const Token& ownIdentity() {
    // Taken once, at the first call. The groups that it reads are those of the calling thread, so
    // a first call after takeFileIdentity would keep somebody else's for good.
    static const Token identity = Token::ofProcess();
    return identity;
}

// Fills in user and group and leaves the groups of process as they were. The answer may be a
// reference to process itself, which therefore has to live as long.
const Token& effectiveToken(Token& process) {
    if (impersonated) return *impersonated;
    process.user = geteuid();
    process.group = getegid();
    return process;
}

// The kernel checks file access by these, for each thread apart. The C library's own
// calls would change every thread of the process.
bool takeFileIdentity(const Token& token) {
    if (syscall(SYS_setgroups, token.groups.size(), token.groups.data()) != 0) return false;
    setfsgid(token.group);
    setfsuid(token.user);
    // setfsuid reports no failure but gives back the previous user. Asked for -1, which is no
    // valid user, it changes nothing and so tells whether the line before took effect.
    return static_cast<uid_t>(setfsuid(static_cast<uid_t>(-1))) == token.user;
}

DWORD checkPassword(const std::string& name, const std::string& password) {
    spwd record;
    std::vector<char> buffer;
    // look passes on just whether a record came, so errno has to tell a forbidden file from an
    // unknown name. It is cleared lest an old EACCES be taken for this one.
    errno = 0;
    if (!look(record, buffer, [&](auto... to) { return getspnam_r(name.c_str(), to...); }))
        return errno == EACCES || geteuid() != 0 ? ERROR_PRIVILEGE_NOT_HELD : ERROR_LOGON_FAILURE;
    const std::string_view stored = record.sp_pwdp ? record.sp_pwdp : "";
    if (stored.empty()) return ERROR_ACCOUNT_RESTRICTION;  // no log-on without a password
    if (stored[0] == '!' || stored[0] == '*') return ERROR_ACCOUNT_DISABLED;
    const long today = static_cast<long>(time(nullptr) / 86400);
    crypt_data work = {};
    const char* result = crypt_r(password.c_str(), record.sp_pwdp, &work);
    // Compared before the wipe, for result points into work. A null result, or the "*0" that can
    // stand for failure, does not match: stored begins with no star here.
    const bool right = result && stored == result;
    explicit_bzero(&work, sizeof work);
    if (!right) return ERROR_LOGON_FAILURE;
    // Expiry is told just to those who knew the password. Both sides are days since 1970, and a
    // negative sp_expire means no end: with 20000 the account is closed from day 20000 on.
    return record.sp_expire >= 0 && record.sp_expire <= today ? ERROR_ACCOUNT_DISABLED : 0;
}

struct Privilege {
    std::u16string_view name;
    DWORD number;
    bool everybody;
};
// The numbers go out through LookupPrivilegeValueW and come back in AdjustTokenPrivileges, which
// has nothing else to find the row by, so no two rows may share one.
constexpr Privilege privileges[] = {
    {u"SeSecurityPrivilege", 8, false},
    {u"SeTakeOwnershipPrivilege", 9, false},
    {u"SeBackupPrivilege", 17, true},
    {u"SeRestorePrivilege", 18, true},
    {u"SeShutdownPrivilege", 19, false},
    {u"SeDebugPrivilege", 20, false},
    {u"SeChangeNotifyPrivilege", 23, true},
    {u"SeManageVolumePrivilege", 28, false},
    {u"SeCreateSymbolicLinkPrivilege", 35, true},
};

const Privilege* privilegeNamed(std::u16string_view name) {
    const auto* const found =
        std::find_if(std::begin(privileges), std::end(privileges),
                     [wanted = folded(name)](const Privilege& row) { return folded(row.name) == wanted; });
    return found == std::end(privileges) ? nullptr : found;
}

// Nothing is switched on; this tells what the process may do anyhow. Impersonation does not
// matter, since it leaves geteuid as it is.
DWORD enabling(const Privilege& privilege) {
    return privilege.everybody || geteuid() == 0 ? ERROR_SUCCESS : ERROR_NOT_ALL_ASSIGNED;
}

}  // namespace

Token Token::ofProcess() {
    Token token;
    token.user = geteuid();
    token.group = getegid();
    token.groups.resize(static_cast<std::size_t>(std::max(0, getgroups(0, nullptr))));
    const int count = getgroups(static_cast<int>(token.groups.size()), token.groups.data());
    token.groups.resize(static_cast<std::size_t>(std::max(0, count)));
    return token;
}

std::shared_ptr<Token> Token::ofUser(const std::string& linuxName) {
    User found;
    if (!found.find(linuxName)) return nullptr;
    auto token = std::make_shared<Token>();
    token->user = found.record.pw_uid;
    token->group = found.record.pw_gid;
    // When 32 places are too few, getgrouplist puts the needed number into count and the next
    // round has room: with 40 groups, the second one succeeds. The list includes the user's main
    // group.
    int count = 32;
    do {
        token->groups.resize(static_cast<std::size_t>(count));
    } while (getgrouplist(linuxName.c_str(), token->group, token->groups.data(), &count) < 0);
    token->groups.resize(static_cast<std::size_t>(count));
    return token;
}

FilesOfUser::FilesOfUser(uid_t user, gid_t group) : changes_(user != 0 && geteuid() == 0) {
    if (!changes_) return;
    static_cast<void>(ownIdentity());  // before it changes
    User found;
    std::shared_ptr<Token> token = found.find(user) ? Token::ofUser(found.record.pw_name) : nullptr;
    if (!token) token = std::make_shared<Token>();
    token->user = user;
    // A found account brings at least its main group, so the group given counts just for a number
    // without an account, which gets no further groups.
    if (token->groups.empty()) token->group = group;
    isUser_ = takeFileIdentity(*token);
}

FilesOfUser::~FilesOfUser() {
    // Goes back to whomever the thread was acting as, so this can stand inside an impersonation.
    if (changes_) takeFileIdentity(impersonated ? *impersonated : ownIdentity());
}

std::string nameOfUser(std::uint32_t number) {
    User found;
    return found.find(uid_t{number}) ? found.record.pw_name : "";
}

std::string nameOfGroup(std::uint32_t number) {
    Group found;
    return found.find(gid_t{number}) ? found.record.gr_name : "";
}

std::optional<std::uint32_t> userNamed(const std::string& name) {
    User found;
    return found.find(name) ? std::optional<std::uint32_t>(found.record.pw_uid) : std::nullopt;
}

std::optional<std::uint32_t> groupNamed(const std::string& name) {
    Group found;
    return found.find(name) ? std::optional<std::uint32_t>(found.record.gr_gid) : std::nullopt;
}

std::string homeOfUser(const std::string& name) {
    User found;
    return found.find(name) && found.record.pw_dir ? found.record.pw_dir : "";
}

std::optional<Account> accountByName(std::u16string_view name) {
    const auto [domain, bare] = splitName(name);
    // The built-in names come first and also match without their domain: "system" and "NT
    // AUTHORITY\SYSTEM" are the same, while "OTHER\SYSTEM" goes on to the databases.
    for (const WellKnown& known : wellKnownAccounts)
        if (folded(known.name) == folded(bare) && (domain.empty() || folded(domain) == folded(known.domain)))
            return Account{known.sid, std::u16string(known.domain), std::u16string(known.name), wellKnown};
    const std::string wanted = linuxName(domain, bare);
    // A name that both a user and a group have means the user.
    if (User found; found.find(wanted))
        return describe(sidOfUser(found.record.pw_uid), found.record.pw_name, user);
    if (Group found; found.find(wanted))
        return describe(sidOfGroup(found.record.gr_gid), found.record.gr_name, group);
    refuse(ERROR_NONE_MAPPED);
    return std::nullopt;
}

std::optional<Account> accountBySid(const Sid& sid) {
    for (const WellKnown& known : wellKnownAccounts)
        if (known.sid == sid)
            return Account{sid, std::u16string(known.domain), std::u16string(known.name), wellKnown};
    if (const auto uid = uidOf(sid))
        if (User found; found.find(*uid)) return describe(sid, found.record.pw_name, user);
    if (const auto gid = gidOf(sid))
        if (Group found; found.find(*gid)) return describe(sid, found.record.gr_name, group);
    refuse(ERROR_NONE_MAPPED);
    return std::nullopt;
}

Sid tokenUser(HANDLE handle) {
    if (!handle) {
        Token process;
        return sidOfUser(effectiveToken(process).user);
    }
    const auto* token = objectOf<Token>(handle);
    return token ? sidOfUser(token->user) : Sid();
}

std::vector<Sid> tokenGroups(HANDLE handle) {
    const Token process = Token::ofProcess();
    const Token* token = handle ? objectOf<Token>(handle) : impersonated ? impersonated.get() : &process;
    if (!token) return {};
    std::vector<Sid> groups = {everyone(), sidOfGroup(token->group)};
    // The main group may be among the others as well and would come twice: group 1000 with {1000,
    // 27} gives Everyone, 1000 and 27.
    for (const gid_t id : token->groups)
        if (id != token->group) groups.push_back(sidOfGroup(id));
    if (token->user == 0) groups.push_back(administrators());
    return groups;
}

}  // namespace zar

using zar::failWith;

BOOL LogonUserW(const WCHAR* user, const WCHAR* domain, const WCHAR* password, DWORD, DWORD, HANDLE* token) {
    if (!user || !password) return failWith(ERROR_INVALID_PARAMETER);
    const std::u16string_view place = domain ? std::u16string_view(domain) : std::u16string_view();
    const std::string name = zar::linuxName(place, user);
    DWORD error;
    // A check that is in place gets the names as they came and replaces the password file. It does
    // not replace the account: without a Linux user of that name the log-on fails below.
    if (auto* check = zar::current<zar::LogonCheck>()) {
        error = check->check(user, place, password);
    } else {
        std::string secret = zar::toUtf8(password);
        error = zar::checkPassword(name, secret);
        // Wiped before the error is looked at, so this copy of the password goes whatever the
        // answer.
        explicit_bzero(secret.data(), secret.size());
    }
    if (error) return failWith(error);
    std::shared_ptr<zar::Token> made = zar::Token::ofUser(name);
    if (!made) return failWith(ERROR_LOGON_FAILURE);
    *token = zar::openHandle(std::move(made));
    return *token != nullptr;
}

BOOL ImpersonateLoggedOnUser(HANDLE token) {
    // A share of the token, so the caller may close the handle while the thread acts by it.
    auto object = std::dynamic_pointer_cast<zar::Token>(zar::shareObject(token));
    if (!object) return failWith(ERROR_INVALID_HANDLE);
    const zar::Token& self = zar::ownIdentity();
    // From one user to another the way leads through the process's own identity. If the change
    // below is refused, the thread is left as the process.
    if (!RevertToSelf()) return FALSE;
    if (object->user != self.user && !zar::takeFileIdentity(*object)) {
        zar::takeFileIdentity(self);
        return failWith(ERROR_PRIVILEGE_NOT_HELD);
    }
    zar::impersonated = std::move(object);
    return TRUE;
}

BOOL RevertToSelf() {
    // A new thread has the identity of its creator without knowing it.
    const auto now = static_cast<uid_t>(setfsuid(static_cast<uid_t>(-1)));
    // A thread that already has the process's user skips setgroups, which a process without rights
    // would be refused.
    if (now != geteuid() && !zar::takeFileIdentity(zar::ownIdentity()))
        return failWith(ERROR_PRIVILEGE_NOT_HELD);
    zar::impersonated = nullptr;
    return TRUE;
}

// A user number without an account is its own name.
static zar::Account ownAccount() {
    const zar::Sid sid = zar::tokenUser();
    if (auto account = zar::accountBySid(sid)) return *account;
    return {sid, zar::computerName(), zar::toUtf16(std::to_string(zar::uidOf(sid).value_or(0))), zar::user};
}

BOOL GetUserNameW(WCHAR* buffer, DWORD* size) {
    const BOOL fits = zar::giveCounted(ownAccount().name, buffer, *size, ERROR_INSUFFICIENT_BUFFER);
    // This call counts the terminator in the size that it hands out: "ann" gives 4. GetUserNameExW
    // leaves it out.
    if (fits) ++*size;
    return fits;
}

BOOL GetUserNameExW(int format, WCHAR* buffer, DWORD* size) {
    if (format != NameSamCompatible) return failWith(ERROR_NONE_MAPPED);
    const zar::Account account = ownAccount();
    return zar::giveCounted(account.domain + u"\\" + account.name, buffer, *size, ERROR_MORE_DATA);
}

BOOL LookupAccountNameW(const WCHAR*, const WCHAR* name, BYTE* sid, DWORD* sidSize, WCHAR* domain,
                        DWORD* domainSize, DWORD* use) {
    const auto account = zar::accountByName(name);
    if (!account) return FALSE;
    const std::vector<BYTE> bytes = account->sid.bytes();
    const auto size = static_cast<DWORD>(bytes.size());
    // Both buffers are judged before the sizes are overwritten. On failure these tell what is
    // needed, so a caller can ask twice: "Administrators" takes 16 bytes for the SID and 8
    // characters for "BUILTIN" with its end.
    const bool fits = sid && *sidSize >= size && domain && *domainSize > account->domain.size();
    *sidSize = size;
    if (!fits) {
        *domainSize = static_cast<DWORD>(account->domain.size() + 1);
        return failWith(ERROR_INSUFFICIENT_BUFFER);
    }
    std::copy(bytes.begin(), bytes.end(), sid);
    *domainSize = zar::giveText(account->domain, domain, *domainSize);
    *use = account->use;
    return TRUE;
}

BOOL OpenProcessToken(HANDLE, DWORD, HANDLE* token) {
    *token = zar::openHandle(std::make_shared<zar::Token>(zar::Token::ofProcess()));
    return *token != nullptr;
}

BOOL LookupPrivilegeValueW(const WCHAR*, const WCHAR* name, LUID* value) {
    const zar::Privilege* privilege = zar::privilegeNamed(name);
    if (!privilege) return failWith(ERROR_NO_SUCH_PRIVILEGE);
    *value = {privilege->number, 0};
    return TRUE;
}

BOOL AdjustTokenPrivileges(HANDLE token, BOOL disableAll, const TOKEN_PRIVILEGES* wanted) {
    if (!zar::objectOf<zar::Token>(token)) return FALSE;
    DWORD error = ERROR_SUCCESS;
    if (!disableAll && wanted && wanted->PrivilegeCount == 1 &&
        wanted->Privileges[0].Attributes & SE_PRIVILEGE_ENABLED) {
        // A number that is not in the table stays refused. Asking for 17 gives 0 to everybody, 20
        // just to root. A request to disable does not come here and succeeds.
        error = ERROR_NOT_ALL_ASSIGNED;
        for (const zar::Privilege& row : zar::privileges)
            if (row.number == wanted->Privileges[0].Luid.LowPart) error = zar::enabling(row);
    }
    // Set on success too, for callers read it after TRUE.
    SetLastError(error);
    return TRUE;
}

DWORD setProcessSecurityPrivilege(std::u16string_view name) {
    const zar::Privilege* privilege = zar::privilegeNamed(name);
    return privilege ? zar::enabling(*privilege) : ERROR_NO_SUCH_PRIVILEGE;
}

BOOL RunningAsAdministrator() {
    return geteuid() == 0;
}

BOOL RunningAsLocalSystemAcct() {
    // The system's own services have no terminal.
    return geteuid() == 0 && !zar::hasConsole();
}
