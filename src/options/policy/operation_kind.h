// What an object is wanted for, when statements and classes are asked about it.
#pragma once

#include <cstdint>

namespace zar {

enum class OperationKind : std::uint32_t {
    selective = 0,
    incremental = 1,
    backup = 2,
    archive = 3,
    archiveOther = 4,
    restore = 5,
    spaceManagement = 7,
    image = 14,
    imageOther = 15,
    snapshotImage = 21,
    nas = 17,
    group = 25,  // members of a group: system state and the like
    groupOther = 26,
    groupLast = 27,
    groupBackup = 32,
    vmGroupFull = 43,
};

}  // namespace zar
