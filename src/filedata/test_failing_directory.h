// Drive P: as a directory whose reading fails at a moment that the test chooses: the
// kernel's list of the files of a process, which ends with the process.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>

#include "platform/test_machine.h"

namespace zar {

class FailingDirectory {
public:
    explicit FailingDirectory(TestMachine& machine) {
        int ready[2];
        EXPECT_EQ(pipe(ready), 0);
        process_ = fork();
        if (process_ == 0) {
            while (dup(ready[1]) < 900) {
            }
            if (write(ready[1], "", 1) == 1) pause();
            _exit(0);
        }
        char byte;
        EXPECT_EQ(read(ready[0], &byte, 1), 1);
        close(ready[0]);
        close(ready[1]);
        machine.machine().paths().mapDrive(u'P', "/proc/" + std::to_string(process_) + "/fd");
    }
    ~FailingDirectory() { fail(); }
    FailingDirectory(const FailingDirectory&) = delete;
    FailingDirectory& operator=(const FailingDirectory&) = delete;

    bool hasFailed() const { return process_ == 0; }
    void fail() {
        if (hasFailed()) return;
        kill(process_, SIGKILL);
        waitpid(process_, nullptr, 0);
        process_ = 0;
    }

private:
    pid_t process_;
};

}  // namespace zar
