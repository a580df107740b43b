// File systems that a program of an ordinary user serves for everybody: whoever asks one may wait for ever,
// and can't even be killed. So root asks none that nobody has named, and finds what is there without it.
#pragma once

#include <string>
#include <vector>

#include "platform/files/descriptor.h"

namespace zar {

bool areSomeLeftToUsers();                           // good to be asked often
bool isLeftToUser(int directory, const char* name);  // the system alone is asked

struct MountOfUser {
    std::string directory;
    std::string number;  // of its connection, as the kernel has it
};
std::vector<MountOfUser> mountsLeftToUsers();

// The same directory, without what is mounted in it.
Descriptor withoutMounts(int directory);

}  // namespace zar
