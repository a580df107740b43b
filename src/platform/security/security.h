// Security descriptors over POSIX owners, modes and access control lists.
//
// A descriptor of a Linux object carries its owner, group, mode (with set-id and
// sticky bits) and ACLs exactly; setting it again gives the very same object, and
// reading it again the very same bytes. A descriptor from Windows is applied as
// far as Linux can follow and kept beside the file; it is answered again while
// owner, group, mode and ACLs are still those it was stored with.
//
// Descriptors are self-relative and come as spans; every reader checks every
// offset, so bytes from outside may be handed in as they are.
#pragma once

#include <span>
#include <vector>

#include "platform/files/posix_facts.h"
#include "platform/security/accounts.h"
#include "platform/types.h"

using SECURITY_INFORMATION = DWORD;
inline constexpr DWORD OWNER_SECURITY_INFORMATION = 1;
inline constexpr DWORD GROUP_SECURITY_INFORMATION = 2;
inline constexpr DWORD DACL_SECURITY_INFORMATION = 4;
inline constexpr DWORD SACL_SECURITY_INFORMATION = 8;

inline constexpr WORD SE_DACL_PRESENT = 0x0004;
inline constexpr WORD SE_SACL_PRESENT = 0x0010;
inline constexpr WORD SE_DACL_PROTECTED = 0x1000;
inline constexpr WORD SE_SELF_RELATIVE = 0x8000;

enum SE_OBJECT_TYPE { SE_FILE_OBJECT = 1 };

namespace zar {
using SecurityBytes = std::span<const BYTE>;
}

// A buffer that is too small gives ERROR_INSUFFICIENT_BUFFER and the needed length.
BOOL GetKernelObjectSecurity(HANDLE file, SECURITY_INFORMATION parts, std::span<BYTE> buffer, DWORD* needed);
BOOL SetKernelObjectSecurity(HANDLE file, SECURITY_INFORMATION parts, zar::SecurityBytes descriptor);
BOOL GetFileSecurityW(const WCHAR* name, SECURITY_INFORMATION parts, std::span<BYTE> buffer, DWORD* needed);
BOOL SetFileSecurityW(const WCHAR* name, SECURITY_INFORMATION parts, zar::SecurityBytes descriptor);

// These answer the code instead of setting the last error. SIDs and lists that are
// empty count as absent.
DWORD SetSecurityInfo(HANDLE file, SE_OBJECT_TYPE type, SECURITY_INFORMATION parts, const zar::Sid& owner,
                      const zar::Sid& group, zar::SecurityBytes dacl, zar::SecurityBytes sacl);
DWORD SetNamedSecurityInfoW(const WCHAR* name, SE_OBJECT_TYPE type, SECURITY_INFORMATION parts,
                            const zar::Sid& owner, const zar::Sid& group, zar::SecurityBytes dacl,
                            zar::SecurityBytes sacl);

// Taking a descriptor apart. False with ERROR_INVALID_SECURITY_DESCR when it is damaged; a part that it
// does not hold comes back empty.
BOOL IsValidSecurityDescriptor(zar::SecurityBytes descriptor);
DWORD GetSecurityDescriptorLength(zar::SecurityBytes descriptor);
WORD GetSecurityDescriptorControl(zar::SecurityBytes descriptor);
BOOL GetSecurityDescriptorOwner(zar::SecurityBytes descriptor, zar::Sid* sid);
BOOL GetSecurityDescriptorGroup(zar::SecurityBytes descriptor, zar::Sid* sid);
BOOL GetSecurityDescriptorDacl(zar::SecurityBytes descriptor, BOOL* present, zar::SecurityBytes* acl);
BOOL GetSecurityDescriptorSacl(zar::SecurityBytes descriptor, BOOL* present, zar::SecurityBytes* acl);

// Building lists
enum ACCESS_MODE { GRANT_ACCESS = 1, SET_ACCESS = 2, DENY_ACCESS = 3, REVOKE_ACCESS = 4 };
struct EXPLICIT_ACCESS_W {
    DWORD grfAccessPermissions = 0;
    ACCESS_MODE grfAccessMode = SET_ACCESS;
    DWORD grfInheritance = 0;
    zar::Sid sid;  // not valid: nobody has that name
};
void BuildExplicitAccessWithNameW(EXPLICIT_ACCESS_W* access, const WCHAR* account, DWORD permissions,
                                  ACCESS_MODE mode, DWORD inheritance);
DWORD SetEntriesInAclW(std::span<const EXPLICIT_ACCESS_W> entries, zar::SecurityBytes oldAcl,
                       std::vector<BYTE>* newAcl);

namespace zar {

struct SecurityParts {
    Sid owner, group;  // not valid: absent
    SecurityBytes dacl, sacl;
    WORD control = 0;  // flags beside those that the parts imply
};
std::vector<BYTE> makeSecurityDescriptor(const SecurityParts& parts);

// The descriptor (owner, group and DACL) of an object without ACLs.
std::vector<BYTE> securityOf(const PosixFacts& facts);

// For a new file that its owner alone, the caller, may read and write.
std::vector<BYTE> ownerOnlySecurity();
std::vector<BYTE> ownerOnlyDirectorySecurity();

}  // namespace zar
