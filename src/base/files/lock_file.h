// Excludes other processes, and other holders in this one, while something
// shared is read or changed: a lock on the first byte of a file that exists for
// this only. The lock is gone when its holder ends, however it ends.
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <string>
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

// A lock that a process has as a whole against others: any of its threads may take it once more, and any may
// give it back. Threads of one process exclude each other by their own means.
//
//     const auto lock = gtex::gtexCreate(path);   // the same object for everybody here who names the path
//     if (Rc rc = lock->Lock(std::chrono::seconds(60)); rc.failed()) return rc;
//     lock->Unlock();
class gtex {
public:
    static std::shared_ptr<gtex> gtexCreate(const std::u16string& path);
    explicit gtex(std::u16string path) : path_(std::move(path)) {}

    // rc::timedOut while another process has it.
    Rc Lock(std::chrono::seconds wait);
    // The last one gives it back; one too many does nothing.
    void Unlock();

private:
    const std::u16string path_;
    std::mutex mutex_;  // guards the rest
    psLockFile file_;
    int count_ = 0;
};

}  // namespace zar
