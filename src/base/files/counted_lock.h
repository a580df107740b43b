// A lock that a process has as a whole against others: any of its threads may take it once more, and any may
// give it back. Threads of one process exclude each other by their own means.
//
//     const auto lock = gtex::gtexCreate(path);   // the same object for everybody here who names the path
//     if (Rc rc = lock->Lock(std::chrono::seconds(60)); rc.failed()) return rc;
//     lock->Unlock();
#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <string>

#include "base/files/lock_file.h"

namespace zar {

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
