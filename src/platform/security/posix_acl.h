// Access control lists as the kernel keeps them in extended attributes.
#pragma once

#include <compare>
#include <cstdint>
#include <vector>

#include "platform/files/object_ref.h"

namespace zar {

struct PosixAclEntry {
    enum Kind : std::uint16_t { owner = 1, user = 2, group = 4, namedGroup = 8, mask = 16, other = 32 };

    Kind kind = other;
    std::uint16_t allowed = 0;  // 4 read, 2 write, 1 execute
    std::uint32_t id = 0;       // of a named user or group

    friend auto operator<=>(const PosixAclEntry&, const PosixAclEntry&) = default;
};
using PosixAcl = std::vector<PosixAclEntry>;

enum class AclUse { access, inherited };  // inherited: what new objects in a directory get

// An object without a list has an empty one. Both answer 0 or an errno.
int readAcl(const ObjectRef& object, AclUse use, PosixAcl& acl);
int writeAcl(const ObjectRef& object, AclUse use, const PosixAcl& acl);  // sorts nothing; empty removes

}  // namespace zar
