#include "platform/security/posix_acl.h"

#include <cerrno>

namespace zar {
namespace {

// A version (2) and entries of kind, rights and id; all little-endian.
constexpr std::size_t headerSize = 4;
constexpr std::size_t entrySize = 8;
constexpr std::uint32_t noId = 0xFFFFFFFF;

const char* nameOf(AclUse use) {
    return use == AclUse::access ? "system.posix_acl_access" : "system.posix_acl_default";
}

}  // namespace

int readAcl(const ObjectRef& object, AclUse use, PosixAcl& acl) {
    acl.clear();
    std::vector<std::uint8_t> bytes(1024);
    ssize_t size = object.attribute(nameOf(use), bytes.data(), bytes.size());
    while (size < 0 && errno == ERANGE && bytes.size() < 65536) {
        bytes.resize(bytes.size() * 4);
        size = object.attribute(nameOf(use), bytes.data(), bytes.size());
    }
    if (size < 0) return errno == ENODATA || errno == ENOTSUP ? 0 : errno;
    const auto number = [&](std::size_t at, std::size_t length) {
        std::uint32_t value = 0;
        for (std::size_t i = length; i-- > 0;) value = value << 8 | bytes[at + i];
        return value;
    };
    for (std::size_t at = headerSize; at + entrySize <= static_cast<std::size_t>(size); at += entrySize) {
        const auto kind = static_cast<PosixAclEntry::Kind>(number(at, 2));
        const bool named = kind == PosixAclEntry::user || kind == PosixAclEntry::namedGroup;
        acl.push_back({kind, static_cast<std::uint16_t>(number(at + 2, 2)), named ? number(at + 4, 4) : 0});
    }
    return 0;
}

int writeAcl(const ObjectRef& object, AclUse use, const PosixAcl& acl) {
    if (acl.empty())
        return object.removeAttribute(nameOf(use)) == 0 || errno == ENODATA || errno == ENOTSUP ? 0 : errno;
    std::vector<std::uint8_t> bytes;
    const auto append = [&](std::uint32_t value, std::size_t length) {
        for (std::size_t i = 0; i < length; ++i) bytes.push_back(static_cast<std::uint8_t>(value >> 8 * i));
    };
    append(2, headerSize);
    for (const PosixAclEntry& entry : acl) {
        const bool named = entry.kind == PosixAclEntry::user || entry.kind == PosixAclEntry::namedGroup;
        append(entry.kind, 2);
        append(entry.allowed, 2);
        append(named ? entry.id : noId, 4);
    }
    return object.setAttribute(nameOf(use), bytes.data(), bytes.size()) == 0 ? 0 : errno;
}

}  // namespace zar
