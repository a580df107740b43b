// Which file a path leads to. Disks that were filled alike have files of the same numbers.
#pragma once

#include <cstdint>

namespace zar {

struct FileIdentity {
    std::uint64_t disk = 0, number = 0;  // of no disk: unknown

    bool isSurelyNot(const FileIdentity& other) const {
        return disk != 0 && other.disk != 0 && (disk != other.disk || number != other.number);
    }
    // Whether the path leads elsewhere by now, or nowhere. One that can't be asked may still lead here.
    bool hasLeft(const char* path) const;
};

FileIdentity identityOf(const char* path);

}  // namespace zar
