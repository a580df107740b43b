// What the space manager of this machine still knows of stubs that come back.
#pragma once

#include "platform/files/files.h"
#include "restore/choosing/restore_list.h"
#include "system/plugins/space_manager.h"

namespace zar {

// What a file has as long as it is one.
inline constexpr std::uint32_t attributesOfStubs =
    FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_OFFLINE | FILE_ATTRIBUTE_SPARSE_FILE;

// Null when there is none.
SpaceManager* spaceManagerHere();

enum class StubComesBack { alone, aloneIfReadable, withData };
StubComesBack psParvexDeltaBaseCheck(const restListEntry& stub);

// Older backups have stubs as if they were files: tells of one that leads nowhere.
void psParvexOldStubAccessCheck(const restListEntry& restored);

}  // namespace zar
