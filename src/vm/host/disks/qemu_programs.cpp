/*
 * Runs a program to its end and gathers what it writes to standard output and standard error,
 * through one pipe.
 */
#include "vm/host/disks/qemu_programs.h"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>

namespace zar {

bool runProgram(std::vector<std::string> arguments, std::string& output) {
    std::vector<char*> words;
    for (std::string& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) < 0) return false;
    // Until execvp or _exit the child borrows this process's memory, so words is complete
    // beforehand and the child does nothing but system calls.
    const pid_t process = vfork();
    if (process == 0) {
        dup2(ends[1], STDOUT_FILENO);
        dup2(ends[1], STDERR_FILENO);
        close_range(STDERR_FILENO + 1, ~0u, 0);  // what zarc was started with is not theirs
        execvp(words[0], words.data());
        _exit(127);
    }
    ::close(ends[1]);
    std::array<char, 1 << 16> room;
    for (ssize_t count; (count = ::read(ends[0], room.data(), room.size())) > 0;)
        output.append(room.data(), static_cast<std::size_t>(count));
    ::close(ends[0]);
    int status = -1;
    // Only exit code 0 counts; 127 from a failed execvp is a failure like others.
    return process > 0 && waitpid(process, &status, 0) == process && status == 0;
}

}  // namespace zar
