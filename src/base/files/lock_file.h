// Excludes other processes, and other holders in this one, while something
// shared is read or changed: a lock on the first byte of a file that exists for
// this only. The lock is gone when its holder ends, however it ends.
#pragma once

#include <string_view>

#include "base/codes.h"
#include "base/files/files.h"

namespace zar {

class psLockFile {
public:
    psLockFile() = default;
    psLockFile(psLockFile&&) noexcept = default;
    psLockFile& operator=(psLockFile&&) noexcept = default;

    // Creates the file when it is missing. A file that is open already stays.
    Rc open(std::u16string_view path);

    enum class Wait { no, tenSeconds };
    // rc::fileInUse when another holder has it.
    Rc lock(Wait wait);
    // For who reads a file, changes it and replaces it: others who do the same wait for each other.
    Rc lockToChange(std::u16string_view path);
    void unlock();
    // Whether anybody has it, this object included.
    bool isLocked();
    // Whether the path still leads to this file, for locks whose files are removed after use.
    bool isAt(std::u16string_view path) const;
    // Unlocks as well.
    void close();

private:
    FileHandle file_;
    bool held_ = false;
};

}  // namespace zar
