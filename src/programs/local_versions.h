// What several commands do with versions that this machine keeps.
#pragma once

#include <memory>
#include <string>

#include "programs/command_line.h"
#include "programs/console.h"
#include "versions/data_container.h"

namespace zar {

// By the number that "query local" shows. Tells when there is none.
Rc findVersion(Console& console, const std::string& typed, CDataContainer& version);

// A device as the version of -local=NUMBER has it, where that holds the whole of it.
struct VolumeOfVersion {
    std::u16string volume;
    std::shared_ptr<const void> version;  // can be read while it is open
};
Rc openKeptVolume(Console& console, const CommandLine& line, VolumeOfVersion& kept);

}  // namespace zar
