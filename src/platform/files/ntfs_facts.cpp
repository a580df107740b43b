/*
 * Gathers the attributes, times, security descriptor and named streams that ntfs-3g shows as
 * extended attributes. Fixed-size values go through one helper that takes nothing but the exact
 * size, the others through one that asks for the size first. A missing system attribute ends it
 * with nothing, while a stream that can't be read only clears isWhole.
 */
#include "platform/files/ntfs_facts.h"

#include <sys/xattr.h>

#include <cstring>

#include "platform/files/files.h"
#include "platform/names/path_map.h"

namespace zar {
namespace {

bool read(const std::string& path, const char* name, auto& value) {
    return lgetxattr(path.c_str(), name, &value, sizeof value) == sizeof value;
}

// A value that grows or shrinks between the two calls makes the second fail or give another size,
// so half a value never passes.
bool readAll(const std::string& path, const char* name, auto& bytes) {
    const ssize_t size = lgetxattr(path.c_str(), name, nullptr, 0);
    if (size < 0) return false;
    bytes.resize(static_cast<std::size_t>(size));
    return lgetxattr(path.c_str(), name, bytes.data(), bytes.size()) == size;
}

}  // namespace

std::optional<NtfsFacts> readNtfsFacts(const std::string& path) {
    NtfsFacts facts;
    std::uint64_t times[4] = {};  // made, written, read, changed
    if (!read(path, "system.ntfs_attrib", facts.attributes) || !read(path, "system.ntfs_times", times) ||
        !readAll(path, "system.ntfs_acl", facts.security))
        return std::nullopt;
    facts.created = times[0];
    facts.written = times[1];
    facts.accessed = times[2];
    const ssize_t size = llistxattr(path.c_str(), nullptr, 0);
    std::string names(size > 0 ? static_cast<std::size_t>(size) : 0, '\0');
    facts.isWhole = size >= 0 && llistxattr(path.c_str(), names.data(), names.size()) == size;
    constexpr std::string_view ofUser = "user.";
    // Each name ends with a zero byte: "user.a" and "user.bc" start at 0 and 7, and 15 is the end.
    for (std::size_t at = 0; at < names.size(); at += std::strlen(&names[at]) + 1) {
        const std::string name = &names[at];
        if (!name.starts_with(ofUser)) continue;
        auto& [stream, content] = facts.streams.emplace_back(name.substr(ofUser.size()), "");
        if (!readAll(path, name.c_str(), content)) facts.isWhole = false;
    }
    return facts;
}

bool isEncipheredByWindows(std::u16string_view name) {
    const LinuxPath path(name);
    DWORD attributes = 0;
    return !path.error() && read(path.c_str(), "system.ntfs_attrib", attributes) &&
           attributes & FILE_ATTRIBUTE_ENCRYPTED;
}

}  // namespace zar
