// Folders that Linux enciphers. While nobody has unlocked one, the names in it are nonsense and change with
// the key: what was backed up of it must not look deleted.
#pragma once

#include <string>

namespace zar {

// Of an open directory that is enciphered.
bool isLocked(int directory);

// Of a Linux path that leads nowhere: the lowest folder on its way that is there is locked.
bool isInLockedFolder(std::string path);

}  // namespace zar
