// The kinds of include and exclude statements. The option table gives one to
// each INCLUDE and EXCLUDE option; displays and the server know the numbers.
#pragma once

#include <cstdint>

namespace zar {

enum class IeMode : std::uint8_t { include = 1, exclude = 2 };

enum class IeKind : std::uint8_t {
    all = 1,
    archive = 2,
    backup = 3,
    spaceMgmt = 4,
    spaceMgmtImplicit = 5,
    dir = 6,
    file = 7,
    fileBackup = 8,
    fileSpaceMgmt = 9,
    fs = 10,
    image = 11,
    encryption = 12,
    compression = 13,
    subfile = 14,
    systemObject = 15,
    nas = 16,
    restore = 17,
    systemState = 18,
    systemService = 19,
    symlink = 20,
    size = 21,
    dedup = 22,
    krvVss = 23,
    vmDisk = 24,
    vm = 25,
    vapp = 26,
    snapshotRetry = 27,
    vmSystemService = 28,
};

}  // namespace zar
