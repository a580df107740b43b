// A file system for tests that a program of an ordinary user serves, for everybody, and that never answers.
#pragma once

#include <fcntl.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

namespace zar {

// For a process of its own, in mounts of its own. Nobody has read what it is asked, so who waits there can
// still be ended.
inline bool mountSilent(const std::string& folder) {
    alarm(600);
    const int server = open("/dev/fuse", O_RDWR | O_CLOEXEC);
    const std::string options =
        "fd=" + std::to_string(server) + ",rootmode=40000,user_id=12345,group_id=12345,allow_other";
    return server >= 0 && unshare(CLONE_NEWNS) == 0 &&
           mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
           mount("hers", folder.c_str(), "fuse.hers", 0, options.c_str()) == 0;
}

// What `work` answers in a process of its own; -1 when it was ended, since it waited for an answer.
template <class Work>
int answerOfProcess(const Work& work) {
    const pid_t child = fork();
    if (child == 0) _exit(work());
    int status = 0;
    waitpid(child, &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

}  // namespace zar
