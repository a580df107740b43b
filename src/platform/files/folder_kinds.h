// What folders are like where that matters for the names in them.
#pragma once

#include <string>

namespace zar {

// Of an open directory that Linux enciphers: while nobody has unlocked it, the names in it are nonsense and
// change with the key. What was backed up of it must not look deleted.
bool isLocked(int directory);

// Of a Linux path that leads nowhere: the lowest folder on its way that is there is locked.
bool isInLockedFolder(std::string path);

// Whether "File" and "file" are one name in `folder`, or in the nearest one above that is there: on FAT and
// exFAT, and on some others as they are mounted. Where its kind does not tell, a file is made for a moment.
bool ignoresLetterCase(std::string folder);

}  // namespace zar
