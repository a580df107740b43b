// What several commands do with versions that this machine keeps.
#pragma once

#include <memory>
#include <string>

#include "programs/command_line.h"
#include "programs/console.h"
#include "versions/data_container.h"

namespace zar {

class Client;

// By the number that "query local" shows. Tells when there is none.
Rc findVersion(Console& console, const std::string& typed, CDataContainer& version);

// A device as the version of -local=NUMBER has it, where that holds the whole of it.
struct VolumeOfVersion {
    std::u16string volume;
    std::shared_ptr<const void> version;  // can be read while it is open
};
Rc openKeptVolume(Console& console, const CommandLine& line, VolumeOfVersion& kept);

// "restore -local". `killed`: the notes of the one that this goes on with, and `taken` the version that it
// was from. `isLeft` gets whether it has not come to its end.
Rc bringFromVersion(Client& client, Console& console, const CommandLine& line, const std::string& killed = {},
                    const std::string& taken = {}, bool* isLeft = nullptr);

}  // namespace zar
