// What Windows knows of a file on its own disk, where ntfs-3g shows that.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/types.h"

namespace zar {

struct NtfsFacts {
    DWORD attributes = 0;
    std::uint64_t created = 0, written = 0, accessed = 0;  // 100 ns since 1601
    std::vector<BYTE> security;                            // a descriptor
    bool isWhole = false;  // else one of its streams is too long to be read here
    std::vector<std::pair<std::string, std::string>> streams;  // beside the file's data, by name
};

// Nothing for a file of another file system.
std::optional<NtfsFacts> readNtfsFacts(const std::string& path);

// Only Windows can read such a file. What ntfs-3g gives of it, and takes, when its disk is mounted with
// efs_raw, are the enciphered data and their key, a named stream of this name.
inline constexpr std::u16string_view windowsKeyStream = u"ntfs.efsinfo";
bool isEncipheredByWindows(std::u16string_view name);

}  // namespace zar
