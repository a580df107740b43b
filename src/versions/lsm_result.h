// What the repository of local versions answers. The numbers mean other things elsewhere in the
// engine, so they leave this room only through toRc().
#pragma once

#include <cstdint>

#include "base/rc.h"

namespace zar {

enum class [[nodiscard]] LsmResult : std::uint8_t{
    ok = 0,
    noRoom = 11,        // less than is needed on the repository's disk
    fileFailed = 101,   // the lock file
    cannotRead = 103,   // a repository file is there
    inUse = 104,        // by another program, for the whole wait
    noDirectory = 111,  // none can be made
    damaged = 107,      // a repository file lacks its topic
    cannotWrite = 109,  // a repository file
    notThere = 113,
    notBegun = 112,       // nobody has said where it lies
    emptySet = 114,       // a target set without volumes
    noPlugin = 116,       // target sets, and nobody who could use them
    storageFailed = 115,  // the storage system's plug-in
    noTarget = 121,       // none of its volumes can take a copy
};

Rc toRc(LsmResult result);

}  // namespace zar
