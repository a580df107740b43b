#include "platform/security/posix_acl.h"

#include <cerrno>

#include "platform/little_endian.h"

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
