// What is known of an object of a directory.
#pragma once

#include <cstdint>
#include <string>

#include "platform/files/posix_facts.h"
#include "platform/types.h"

namespace zar {

struct DirectoryEntry {
    std::u16string name;  // of any length
    DWORD attributes = 0;
    DWORD reparseTag = 0;
    FILETIME creationTime;
    FILETIME lastAccessTime;
    FILETIME lastWriteTime;
    FILETIME changeTime;  // of the data or of anything known about it
    FILETIME madeTime{};  // which nobody can set; none where the disk does not tell
    std::uint64_t size = 0;
    std::uint64_t allocated = 0;  // bytes on disk
    std::uint32_t links = 0;
    std::uint64_t fileIndex = 0;  // the same for all names of one file, together with the volume
    std::uint64_t volume = 0;

    // The object has no more protection than owner, group and mode: securityOf(posix), see
    // security.h, is its descriptor.
    bool plainSecurity = false;
    // Nor has it a named stream: nobody needs to open it.
    bool plain = false;
    PosixFacts posix;

    // Not 0: a Win32 code, and of all this only the name is known, and the kind when
    // posix.mode is not 0.
    DWORD error = 0;
};

}  // namespace zar
