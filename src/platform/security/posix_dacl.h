// How a mode and its ACLs are written as a Windows access control list, and what an
// access control list from Windows means here.
//
// The list of a Linux object begins with an entry for S-1-22-3-MODE, which marks it
// and holds all 12 bits. Then the entries of the ACL follow in the kernel's order:
// owner, named users, group, named groups, the mask as S-1-22-4-RIGHTS, everyone; and
// those that a directory hands down, with the flags for that.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "platform/files/object_ref.h"
#include "platform/files/posix_facts.h"
#include "platform/security/access_list.h"

namespace zar {

// A list as the kernel keeps it in an extended attribute.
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

struct Protection {
    PosixFacts facts;
    PosixAcl access;     // empty when the mode says it all
    PosixAcl inherited;  // of directories

    friend bool operator==(const Protection&, const Protection&) = default;
};

std::vector<BYTE> daclOf(const Protection& protection);

// What a mode says, as a list. Where a list names somebody as well, the mode's rights for the group are its
// mask, and the group has its own.
PosixAcl aclOfMode(std::uint32_t mode);
void complete(PosixAcl& named, std::uint32_t mode, std::uint16_t group);
// Whether a folder keeps out everybody, or whom its group or its list tells apart from the others. `access`
// is empty when the mode says it all.
bool keepsSomeOut(const PosixAcl& access, std::uint32_t mode);

// The mark; nothing for any other SID.
Sid sidOfMode(std::uint32_t mode);
std::optional<std::uint32_t> modeOf(const Sid& sid);

// Mode and ACLs that the list asks for; owner and group are those of `now`. Nothing
// when it is not a list of a Linux object.
std::optional<Protection> exactMeaning(std::span<const AccessEntry> list, const Protection& now);

// As near as Linux comes to a list from Windows. `owner` and `group` are the
// descriptor's, which may be accounts that do not exist here.
Protection nearestMeaning(std::span<const AccessEntry> list, const Sid& owner, const Sid& group,
                          const Protection& now);

}  // namespace zar
