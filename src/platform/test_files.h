// Short ways to the platform layer's files for tests of this room.
#pragma once

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <string_view>
#include <utility>

#include "platform/files/files.h"

namespace zar {

// A handle that closes itself.
class Handle {
public:
    explicit Handle(HANDLE handle) : handle_(handle) {}
    Handle(Handle&& other) noexcept : handle_(std::exchange(other.handle_, INVALID_HANDLE_VALUE)) {}
    ~Handle() { close(); }

    operator HANDLE() const { return handle_; }
    bool good() const { return handle_ != INVALID_HANDLE_VALUE && handle_ != nullptr; }
    void close() {
        if (good()) CloseHandle(std::exchange(handle_, INVALID_HANDLE_VALUE));
    }

private:
    HANDLE handle_;
};

inline constexpr DWORD shareAll = FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE;
inline constexpr DWORD onObject = FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT;

inline Handle openPath(const std::u16string& name, DWORD access = GENERIC_READ,
                       DWORD disposition = OPEN_EXISTING, DWORD flags = FILE_FLAG_BACKUP_SEMANTICS,
                       DWORD share = shareAll) {
    return Handle(CreateFileW(name.c_str(), access, share, nullptr, disposition, flags, nullptr));
}

inline bool put(HANDLE file, std::string_view bytes) {
    DWORD done = 0;
    return WriteFile(file, bytes.data(), static_cast<DWORD>(bytes.size()), &done, nullptr) &&
           done == bytes.size();
}

inline std::string take(HANDLE file) {
    std::string all;
    char block[70000];
    DWORD done = 0;
    while (ReadFile(file, block, sizeof block, &done, nullptr) && done > 0) all.append(block, done);
    return all;
}

inline bool writePath(const std::u16string& name, std::string_view bytes) {
    const Handle file = openPath(name, GENERIC_WRITE, CREATE_ALWAYS, 0);
    return file.good() && put(file, bytes);
}

inline std::string readPath(const std::u16string& name) {
    const Handle file = openPath(name);
    return file.good() ? take(file) : "(error " + std::to_string(GetLastError()) + ")";
}

// Runs something in a process of its own as a user without privileges, and answers
// the number that it answers (below 250).
template <class Work>
int asNobody(Work&& work) {
    const pid_t child = fork();
    if (child == 0) {
        if (geteuid() == 0 && (setgid(65534) != 0 || setuid(65534) != 0)) _exit(255);
        _exit(static_cast<int>(work()));
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

inline constexpr int cannotMount = 255;

// Runs something in a process of its own that alone sees a file system mounted on the
// directory: of this type, or another directory when the type is "bind". Answers the
// number that it answers (below 250).
template <class Work>
int withMount(const char* type, const std::string& directory, Work&& work, unsigned long flags = 0,
              const std::string& source = "none") {
    const pid_t child = fork();
    if (child == 0) {
        if (std::string_view(type) == "bind") flags |= MS_BIND;
        const bool mounted = unshare(CLONE_NEWNS) == 0 && mount("", "/", "", MS_REC | MS_PRIVATE, "") == 0 &&
                             mount(source.c_str(), directory.c_str(), type, flags, "") == 0;
        _exit(mounted ? static_cast<int>(work()) : cannotMount);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}  // namespace zar
