#include "platform/security/posix_dacl.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "platform/files/files.h"
#include "platform/little_endian.h"

namespace zar {
namespace {

constexpr std::uint64_t linuxAuthority = 22;
constexpr std::uint32_t modePart = 3;
constexpr std::uint32_t maskPart = 4;

constexpr DWORD readRights = 0x120089;
constexpr DWORD writeRights = 0x120116;
constexpr DWORD executeRights = 0x1200A0;

const Sid& creatorOwner() {
    static const Sid sid(3, {0});
    return sid;
}
const Sid& creatorGroup() {
    static const Sid sid(3, {1});
    return sid;
}

DWORD rightsOf(unsigned allowed) {
    return (allowed & 4 ? readRights : 0) | (allowed & 2 ? writeRights : 0) |
           (allowed & 1 ? executeRights : 0);
}

std::uint16_t allowedBy(DWORD mask) {
    const bool all = mask & GENERIC_ALL;
    return static_cast<std::uint16_t>((all || mask & (GENERIC_READ | FILE_READ_DATA) ? 4 : 0) |
                                      (all || mask & (GENERIC_WRITE | FILE_WRITE_DATA) ? 2 : 0) |
                                      (all || mask & (GENERIC_EXECUTE | FILE_EXECUTE) ? 1 : 0));
}

void append(std::vector<AccessEntry>& list, const PosixAcl& acl, BYTE flags, const Sid& owner,
            const Sid& group) {
    for (const PosixAclEntry& entry : acl) {
        AccessEntry out{AccessEntry::allow, flags, rightsOf(entry.allowed), {}, {}};
        switch (entry.kind) {
            case PosixAclEntry::owner:
                out.sid = owner;
                break;
            case PosixAclEntry::user:
                out.sid = sidOfUser(entry.id);
                break;
            case PosixAclEntry::group:
                out.sid = group;
                break;
            case PosixAclEntry::namedGroup:
                out.sid = sidOfGroup(entry.id);
                break;
            case PosixAclEntry::mask:
                out.mask = 0;
                out.sid = Sid(linuxAuthority, {maskPart, entry.allowed});
                break;
            case PosixAclEntry::other:
                out.sid = everyone();
                break;
        }
        list.push_back(std::move(out));
    }
}

// The entries of one of the two lists. False when one of them is not ours.
bool readBack(std::span<const AccessEntry> list, BYTE flags, PosixAcl& acl) {
    bool owner = false, group = false;
    for (const AccessEntry& entry : list) {
        if (entry.flags != flags) continue;
        PosixAclEntry out{PosixAclEntry::other, allowedBy(entry.mask), 0};
        if (const auto mask = linuxNumber(entry.sid, maskPart)) {
            out = {PosixAclEntry::mask, static_cast<std::uint16_t>(*mask & 7), 0};
        } else if (const auto uid = uidOf(entry.sid); uid || entry.sid == creatorOwner()) {
            out.kind = owner ? PosixAclEntry::user : PosixAclEntry::owner;
            if (owner) out.id = uid.value_or(0);
            owner = true;
        } else if (const auto gid = gidOf(entry.sid); gid || entry.sid == creatorGroup()) {
            out.kind = group ? PosixAclEntry::namedGroup : PosixAclEntry::group;
            if (group) out.id = gid.value_or(0);
            group = true;
        } else if (entry.sid != everyone()) {
            return false;
        }
        acl.push_back(out);
    }
    return true;
}

bool isForAll(const Sid& sid) {
    static const Sid authenticated(5, {11}), users(5, {32, 545});
    return sid == everyone() || sid == authenticated || sid == users;
}

// What a list grants to somebody: the first entry that names a right decides it.
std::uint16_t granted(std::span<const AccessEntry> list, auto&& names) {
    std::uint16_t allowed = 0, denied = 0;
    for (const AccessEntry& entry : list) {
        if (entry.flags & AccessEntry::inheritOnly || !names(entry.sid)) continue;
        const std::uint16_t bits = allowedBy(entry.mask);
        if (entry.type == AccessEntry::allow) allowed |= bits & ~denied;
        if (entry.type == AccessEntry::deny) denied |= bits & ~allowed;
    }
    return allowed;
}

// A version (2) and entries of kind, rights and id; all little-endian.
constexpr std::size_t headerSize = 4;
constexpr std::size_t entrySize = 8;
constexpr std::uint32_t noId = 0xFFFFFFFF;

const char* nameOf(AclUse use) {
    return use == AclUse::access ? "system.posix_acl_access" : "system.posix_acl_default";
}

}  // namespace

PosixAcl aclOfMode(std::uint32_t mode) {
    const auto bits = [&](int shift) { return static_cast<std::uint16_t>(mode >> shift & 7); };
    return {{PosixAclEntry::owner, bits(6), 0},
            {PosixAclEntry::group, bits(3), 0},
            {PosixAclEntry::other, bits(0), 0}};
}

void complete(PosixAcl& named, std::uint32_t mode, std::uint16_t group) {
    PosixAcl others = aclOfMode(mode);
    others[1].allowed = group;
    others.push_back({PosixAclEntry::mask, static_cast<std::uint16_t>(mode >> 3 & 7), 0});
    named.insert(named.end(), others.begin(), others.end());
    std::ranges::sort(named, {}, [](const auto& entry) { return std::pair(entry.kind, entry.id); });
}

bool keepsSomeOut(const PosixAcl& access, std::uint32_t mode) {
    return std::ranges::any_of(access.empty() ? aclOfMode(mode) : access, [](const PosixAclEntry& entry) {
        return entry.kind != PosixAclEntry::owner && !(entry.allowed & 1);
    });
}

Sid sidOfMode(std::uint32_t mode) {
    return {linuxAuthority, {modePart, mode & 07777}};
}

std::optional<std::uint32_t> modeOf(const Sid& sid) {
    return linuxNumber(sid, modePart);
}

std::vector<BYTE> daclOf(const Protection& protection) {
    const PosixFacts& facts = protection.facts;
    std::vector<AccessEntry> list;
    list.push_back({AccessEntry::allow, 0, 0, sidOfMode(facts.mode), {}});
    append(list, protection.access.empty() ? aclOfMode(facts.mode) : protection.access, 0,
           sidOfUser(facts.owner), sidOfGroup(facts.group));
    append(list, protection.inherited, AccessEntry::forChildrenOnly, creatorOwner(), creatorGroup());
    return makeAccessList(list);
}

std::optional<Protection> exactMeaning(std::span<const AccessEntry> list, const Protection& now) {
    const auto mode = list.empty() ? std::nullopt : modeOf(list.front().sid);
    if (!mode || *mode > 07777) return std::nullopt;
    Protection meant = now;
    meant.facts.mode = (now.facts.mode & S_IFMT) | *mode;
    meant.access.clear();
    meant.inherited.clear();
    if (!readBack(list.subspan(1), 0, meant.access) ||
        !readBack(list.subspan(1), AccessEntry::forChildrenOnly, meant.inherited))
        return std::nullopt;
    if (meant.access == aclOfMode(*mode)) meant.access.clear();
    if (!S_ISDIR(now.facts.mode)) meant.inherited.clear();
    return meant;
}

Protection nearestMeaning(std::span<const AccessEntry> list, const Sid& owner, const Sid& group,
                          const Protection& now) {
    // Windows lets people execute every document; here only what is a program already.
    const bool executable = S_ISDIR(now.facts.mode) || now.facts.mode & 0111;
    const auto usable = [&](std::uint16_t bits) {
        return static_cast<std::uint16_t>(bits & (executable ? 7 : 6));
    };

    const bool root = now.facts.owner == 0;
    const Sid ownSid = sidOfUser(now.facts.owner), ownGroup = sidOfGroup(now.facts.group);
    const std::uint16_t forOwner = usable(granted(list, [&](const Sid& sid) {
        return sid == owner || sid == ownSid || isForAll(sid) ||
               (root && (sid == administrators() || sid == localSystem()));
    }));
    const std::uint16_t forGroup = usable(
        granted(list, [&](const Sid& sid) { return sid == group || sid == ownGroup || isForAll(sid); }));
    const std::uint16_t forAll = usable(granted(list, isForAll));

    PosixAcl named;
    std::uint16_t mask = forGroup;
    for (const AccessEntry& entry : list) {
        const auto uid = uidOf(entry.sid), gid = gidOf(entry.sid);
        if ((!uid && !gid) || entry.sid == ownSid || entry.sid == ownGroup ||
            entry.flags & AccessEntry::inheritOnly)
            continue;
        const std::uint16_t allowed =
            usable(granted(list, [&](const Sid& sid) { return sid == entry.sid || isForAll(sid); }));
        const PosixAclEntry out{uid ? PosixAclEntry::user : PosixAclEntry::namedGroup, allowed,
                                uid ? *uid : *gid};
        if (std::find(named.begin(), named.end(), out) == named.end()) named.push_back(out);
        mask |= allowed;
    }

    Protection meant{now.facts, std::move(named), {}};
    meant.facts.mode = (now.facts.mode & S_IFMT) | static_cast<unsigned>(forOwner << 6 | mask << 3 | forAll);
    if (!meant.access.empty()) complete(meant.access, meant.facts.mode, forGroup);
    return meant;
}

int readAcl(const ObjectRef& object, AclUse use, PosixAcl& acl) {
    acl.clear();
    std::vector<std::uint8_t> bytes(1024);
    ssize_t size = object.attribute(nameOf(use), bytes.data(), bytes.size());
    while (size < 0 && errno == ERANGE && bytes.size() < 65536) {
        bytes.resize(bytes.size() * 4);
        size = object.attribute(nameOf(use), bytes.data(), bytes.size());
    }
    if (size < 0) return errno == ENODATA || errno == ENOTSUP ? 0 : errno;
    for (std::size_t at = headerSize; at + entrySize <= static_cast<std::size_t>(size); at += entrySize) {
        const BYTE* const entry = &bytes[at];
        const auto kind = static_cast<PosixAclEntry::Kind>(littleEndian<std::uint16_t>(entry));
        const bool named = kind == PosixAclEntry::user || kind == PosixAclEntry::namedGroup;
        acl.push_back({kind, littleEndian<std::uint16_t>(entry + 2), named ? littleEndian(entry + 4) : 0});
    }
    return 0;
}

int writeAcl(const ObjectRef& object, AclUse use, const PosixAcl& acl) {
    if (acl.empty())
        return object.removeAttribute(nameOf(use)) == 0 || errno == ENODATA || errno == ENOTSUP ? 0 : errno;
    std::vector<std::uint8_t> bytes;
    appendLittleEndian(bytes, 2, headerSize);
    for (const PosixAclEntry& entry : acl) {
        const bool named = entry.kind == PosixAclEntry::user || entry.kind == PosixAclEntry::namedGroup;
        appendLittleEndian(bytes, entry.kind, 2);
        appendLittleEndian(bytes, entry.allowed, 2);
        appendLittleEndian(bytes, named ? entry.id : noId, 4);
    }
    return object.setAttribute(nameOf(use), bytes.data(), bytes.size()) == 0 ? 0 : errno;
}

}  // namespace zar
