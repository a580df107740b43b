// Security descriptors of Linux objects; security.h says what they carry.
#pragma once

#include <vector>

#include "platform/files/object_ref.h"
#include "platform/security/security.h"

namespace zar {

inline constexpr DWORD everyPart = OWNER_SECURITY_INFORMATION | GROUP_SECURITY_INFORMATION |
                                   DACL_SECURITY_INFORMATION | SACL_SECURITY_INFORMATION;

// Both answer 0 or a Win32 code.
DWORD readSecurity(const ObjectRef& object, DWORD parts, std::vector<BYTE>& descriptor);
DWORD writeSecurity(const ObjectRef& object, DWORD parts, SecurityBytes descriptor);

// The same for an object that this thread has just made for its owner alone. On FAT
// and its like everything belongs to whom the mount says: there it changes nothing.
DWORD protectNew(const ObjectRef& object, SecurityBytes descriptor);

}  // namespace zar
