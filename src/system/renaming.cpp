#include "system/renaming.h"

#include <span>
#include <string>
#include <vector>

#include "base/long_path.h"
#include "base/trace.h"
#include "platform/accounts.h"
#include "platform/security.h"

namespace zar {
namespace {

std::vector<BYTE> accessListOf(const std::u16string& name, DWORD& error) {
    std::vector<BYTE> descriptor;
    DWORD needed = 0;
    while (!GetFileSecurityW(name.c_str(), DACL_SECURITY_INFORMATION, descriptor, &needed)) {
        error = GetLastError();
        if (error != ERROR_INSUFFICIENT_BUFFER || needed <= descriptor.size()) return {};
        descriptor.resize(needed);
    }
    error = ERROR_SUCCESS;
    return descriptor;
}

bool setAccessList(const std::u16string& name, std::span<const BYTE> descriptor) {
    if (SetFileSecurityW(name.c_str(), DACL_SECURITY_INFORMATION, descriptor)) return true;
    ZAR_TRACE(TR_FILEOPS, "psFileRenameEx: SetFileSecurity error, rc=%u\n", GetLastError());
    return false;
}

// A list that lets the user of this process do everything, and nobody else anything.
std::vector<BYTE> ownAccessList() {
    constexpr DWORD allSpecificRights = 0xFFFF;
    WCHAR user[256];
    DWORD size = 256;
    if (!GetUserNameW(user, &size)) return {};
    EXPLICIT_ACCESS_W access;
    BuildExplicitAccessWithNameW(&access, user, allSpecificRights, SET_ACCESS, 0);
    std::vector<BYTE> list;
    if (SetEntriesInAclW({&access, 1}, {}, &list) != ERROR_SUCCESS) return {};
    SecurityParts parts;
    parts.dacl = list;
    return makeSecurityDescriptor(parts);
}

// A target that only its read-only attribute protects gives way too.
bool move(std::u16string_view from, std::u16string_view to, ExistingTarget target, DWORD& error) {
    const bool replace = target == ExistingTarget::replace;
    const DWORD flags = MOVEFILE_COPY_ALLOWED | (replace ? MOVEFILE_REPLACE_EXISTING : 0);
    if (uc_MoveFileEx(from, to, flags, error)) return true;
    if (!replace || error != ERROR_ACCESS_DENIED) return false;
    DWORD ignored = 0;
    const DWORD attributes = uc_GetFileAttributes(to, ignored);
    if (attributes == INVALID_FILE_ATTRIBUTES || !(attributes & FILE_ATTRIBUTE_READONLY) ||
        !uc_SetFileAttributes(to, attributes & ~FILE_ATTRIBUTE_READONLY, ignored))
        return false;
    if (uc_MoveFileEx(from, to, flags, error)) return true;
    uc_SetFileAttributes(to, attributes, ignored);
    return false;
}

// Moves the file while its access list is another one.
Rc moveWithAccess(const std::u16string& from, const std::u16string& to, ExistingTarget target) {
    DWORD error = 0;
    std::vector<BYTE> before = accessListOf(from, error);
    if (error == ERROR_ACCESS_DENIED && testFlag(TEST_TAKEOWNERSHIP)) {
        if (!TakeOwnership(from)) return rc::accessDenied;
        before = accessListOf(from, error);
        if (error) return rc::accessDenied;
    }
    if (error) return rc::ioFailure;
    const std::vector<BYTE> own = ownAccessList();
    if (own.empty() || !setAccessList(from, own)) return rc::ioFailure;
    const bool moved = move(from, to, target, error);
    if (!moved) ZAR_TRACE(TR_FILEOPS, "psFileRenameEx(): second MoveFile failure, rc=%u\n", error);
    setAccessList(moved ? to : from, before);
    return moved ? rc::success : rc::ioFailure;
}

}  // namespace

Rc psFileRenameEx(std::u16string_view from, std::u16string_view to, ExistingTarget target) {
    DWORD error = 0;
    if (move(from, to, target, error)) return {};
    ZAR_TRACE(TR_FILEOPS, "psFileRenameEx: MoveFile(%s, %s) failed; rc=%u\n", from, to, error);
    if (error != ERROR_ACCESS_DENIED) return rc::ioFailure;
    return moveWithAccess(w32AddLongPathPrefix(from), w32AddLongPathPrefix(to), target);
}

bool TakeOwnership(std::u16string_view name) {
    constexpr std::u16string_view privilege = u"SeTakeOwnershipPrivilege";
    DWORD error = setProcessSecurityPrivilege(privilege);
    if (!error) {
        error = SetNamedSecurityInfoW(w32AddLongPathPrefix(name).c_str(), SE_FILE_OBJECT,
                                      OWNER_SECURITY_INFORMATION, administrators(), {}, {}, {});
        const DWORD reset = resetProcessSecurityPrivilege(privilege);
        if (!error) error = reset;
    }
    if (error) ZAR_TRACE(TR_FILEOPS, "TakeOwnership(%s) failed; rc=%u\n", name, error);
    return !error;
}

}  // namespace zar
