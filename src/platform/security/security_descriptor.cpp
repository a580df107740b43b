// Self-relative security descriptors as bytes: taking them apart and building them.
//
//   0  revision 1   1  0   2  control, u16
//   4  offsets of owner, group, SACL, DACL, u32 each; 0 for a part that is absent
//
// A list begins with revision, 0, its size (u16), the number of its entries (u16)
// and 0 (u16); an entry with type, flags and its size (u16), then a mask and a SID.
#include <algorithm>
#include <array>

#include "platform/errors.h"
#include "platform/little_endian.h"
#include "platform/security/access_list.h"
#include "platform/security/security.h"

namespace zar {
namespace {

constexpr std::size_t headerSize = 20;
constexpr std::size_t listHeaderSize = 8;
constexpr std::size_t entryHeaderSize = 8;

// The parts by the order of their offsets.
enum Part { owner, group, sacl, dacl };

struct Layout {
    WORD control = 0;
    std::array<SecurityBytes, 4> parts;
};

// The list that the bytes begin with; empty when it is damaged.
SecurityBytes listAt(SecurityBytes bytes) {
    if (bytes.size() < listHeaderSize) return {};
    const std::size_t size = littleEndian<WORD>(&bytes[2]);
    if (size < listHeaderSize || size > bytes.size()) return {};
    return bytes.first(size);
}

bool takeApart(SecurityBytes bytes, Layout& layout) {
    if (bytes.size() < headerSize || bytes[0] != 1) return false;
    layout.control = littleEndian<WORD>(&bytes[2]);
    if (!(layout.control & SE_SELF_RELATIVE)) return false;
    for (const Part part : {owner, group, sacl, dacl}) {
        const std::size_t offset = littleEndian(&bytes[4 + 4 * part]);
        const bool list = part == sacl || part == dacl;
        if (list && !(layout.control & (part == dacl ? SE_DACL_PRESENT : SE_SACL_PRESENT))) continue;
        if (offset == 0) continue;
        if (offset < headerSize || offset >= bytes.size()) return false;
        const SecurityBytes rest = bytes.subspan(offset);
        if (list) {
            layout.parts[part] = listAt(rest);
            if (layout.parts[part].empty() || !readAccessList(layout.parts[part])) return false;
        } else {
            const std::optional<Sid> sid = Sid::parse(rest);
            if (!sid) return false;
            layout.parts[part] = rest.first(sid->size());
        }
    }
    return true;
}

bool getSid(SecurityBytes descriptor, Part part, Sid* sid) {
    Layout layout;
    if (!takeApart(descriptor, layout)) return failWith(ERROR_INVALID_SECURITY_DESCR);
    *sid = layout.parts[part].empty() ? Sid() : *Sid::parse(layout.parts[part]);
    return true;
}

bool getList(SecurityBytes descriptor, Part part, BOOL* present, SecurityBytes* list) {
    Layout layout;
    if (!takeApart(descriptor, layout)) return failWith(ERROR_INVALID_SECURITY_DESCR);
    *present = (layout.control & (part == dacl ? SE_DACL_PRESENT : SE_SACL_PRESENT)) != 0;
    *list = layout.parts[part];
    return true;
}

}  // namespace

std::optional<std::vector<AccessEntry>> readAccessList(SecurityBytes bytes) {
    const SecurityBytes list = listAt(bytes);
    if (list.empty()) return std::nullopt;
    std::vector<AccessEntry> entries;
    std::size_t at = listHeaderSize;
    for (std::size_t left = littleEndian<WORD>(&list[4]); left > 0; --left) {
        if (list.size() - at < entryHeaderSize) return std::nullopt;
        const std::size_t size = littleEndian<WORD>(&list[at + 2]);
        if (size < entryHeaderSize || size > list.size() - at) return std::nullopt;
        AccessEntry entry{list[at], list[at + 1], littleEndian(&list[at + 4]), {}, {}};
        const SecurityBytes rest = list.subspan(at + entryHeaderSize, size - entryHeaderSize);
        if (entry.type <= AccessEntry::audit) {
            const std::optional<Sid> sid = Sid::parse(rest);
            if (!sid) return std::nullopt;
            entry.sid = *sid;
        } else {
            entry.rest.assign(rest.begin(), rest.end());
        }
        entries.push_back(std::move(entry));
        at += size;
    }
    return entries;
}

std::vector<BYTE> makeAccessList(std::span<const AccessEntry> entries) {
    constexpr std::size_t usualEntry = entryHeaderSize + 16;
    std::vector<BYTE> out;
    out.reserve(listHeaderSize + entries.size() * usualEntry);
    appendLittleEndian(out, 2, 4);
    appendLittleEndian(out, entries.size(), 2);
    appendLittleEndian(out, 0, 2);
    for (const AccessEntry& entry : entries) {
        const std::vector<BYTE> sid = entry.sid.valid() ? entry.sid.bytes() : entry.rest;
        out.push_back(entry.type);
        out.push_back(entry.flags);
        appendLittleEndian(out, entryHeaderSize + sid.size(), 2);
        appendLittleEndian(out, entry.mask, 4);
        out.insert(out.end(), sid.begin(), sid.end());
    }
    setLittleEndian<WORD>(&out[2], static_cast<WORD>(out.size()));
    return out;
}

std::vector<BYTE> makeSecurityDescriptor(const SecurityParts& parts) {
    std::vector<BYTE> out;
    out.reserve(headerSize + parts.owner.size() + parts.group.size() + parts.sacl.size() + parts.dacl.size());
    out.resize(headerSize);
    out[0] = 1;
    WORD control = parts.control | SE_SELF_RELATIVE;
    const auto add = [&](Part part, SecurityBytes bytes) {
        if (bytes.empty()) return;
        setLittleEndian(&out[4 + 4 * static_cast<std::size_t>(part)], static_cast<DWORD>(out.size()));
        out.insert(out.end(), bytes.begin(), bytes.end());
    };
    if (parts.owner.valid()) add(owner, parts.owner.bytes());
    if (parts.group.valid()) add(group, parts.group.bytes());
    if (!parts.sacl.empty()) control |= SE_SACL_PRESENT;
    if (!parts.dacl.empty()) control |= SE_DACL_PRESENT;
    add(sacl, parts.sacl);
    add(dacl, parts.dacl);
    out[2] = static_cast<BYTE>(control);
    out[3] = static_cast<BYTE>(control >> 8);
    return out;
}

}  // namespace zar

using namespace zar;

BOOL IsValidSecurityDescriptor(SecurityBytes descriptor) {
    Layout layout;
    return takeApart(descriptor, layout) || failWith(ERROR_INVALID_SECURITY_DESCR);
}

DWORD GetSecurityDescriptorLength(SecurityBytes descriptor) {
    Layout layout;
    if (!takeApart(descriptor, layout)) return 0;
    std::size_t end = headerSize;
    for (const SecurityBytes part : layout.parts)
        if (!part.empty())
            end = std::max(end, static_cast<std::size_t>(part.data() - descriptor.data()) + part.size());
    return static_cast<DWORD>(end);
}

WORD GetSecurityDescriptorControl(SecurityBytes descriptor) {
    return descriptor.size() < headerSize ? WORD{0} : littleEndian<WORD>(&descriptor[2]);
}

BOOL GetSecurityDescriptorOwner(SecurityBytes descriptor, Sid* sid) {
    return getSid(descriptor, owner, sid);
}

BOOL GetSecurityDescriptorGroup(SecurityBytes descriptor, Sid* sid) {
    return getSid(descriptor, group, sid);
}

BOOL GetSecurityDescriptorDacl(SecurityBytes descriptor, BOOL* present, SecurityBytes* acl) {
    return getList(descriptor, dacl, present, acl);
}

BOOL GetSecurityDescriptorSacl(SecurityBytes descriptor, BOOL* present, SecurityBytes* acl) {
    return getList(descriptor, sacl, present, acl);
}

void BuildExplicitAccessWithNameW(EXPLICIT_ACCESS_W* access, const WCHAR* account, DWORD permissions,
                                  ACCESS_MODE mode, DWORD inheritance) {
    const std::optional<Account> found = accountByName(account);
    *access = {permissions, mode, inheritance, found ? found->sid : Sid()};
}

DWORD SetEntriesInAclW(std::span<const EXPLICIT_ACCESS_W> wanted, SecurityBytes oldAcl,
                       std::vector<BYTE>* newAcl) {
    std::vector<AccessEntry> entries;
    if (!oldAcl.empty()) {
        auto old = readAccessList(oldAcl);
        if (!old) return ERROR_INVALID_ACL;
        entries = std::move(*old);
    }
    for (const EXPLICIT_ACCESS_W& access : wanted) {
        if (!access.sid.valid()) return ERROR_NONE_MAPPED;
        const auto theirs = [&](const AccessEntry& entry) {
            return entry.sid == access.sid && entry.type <= AccessEntry::deny;
        };
        if (access.grfAccessMode == SET_ACCESS || access.grfAccessMode == REVOKE_ACCESS)
            std::erase_if(entries, theirs);
        if (access.grfAccessMode == REVOKE_ACCESS) continue;
        const bool deny = access.grfAccessMode == DENY_ACCESS;
        const AccessEntry entry{deny ? AccessEntry::deny : AccessEntry::allow,
                                static_cast<BYTE>(access.grfInheritance),
                                access.grfAccessPermissions,
                                access.sid,
                                {}};
        // Denials come first: the first entry that decides wins.
        entries.insert(deny ? entries.begin() : entries.end(), entry);
    }
    *newAcl = makeAccessList(entries);
    return ERROR_SUCCESS;
}
