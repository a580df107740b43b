// A running engine on a machine of its own, for tests of whole ways through the house.
//
//     TestEngine engine("TCPSERVERADDRESS localhost\n");
//     engine.machine().write("data/a.txt", "content");  // C:\data\a.txt
//
// Its options file and logs lie in C:\home. What is shown to people is kept.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/engine.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"

namespace zar {

class TestEngine {
public:
    // The lines of the options file, and arguments such as "-TRACEFLAGS=SESSION".
    explicit TestEngine(std::string_view options = {}, std::vector<std::string> arguments = {}) {
        machine_.write("home/zar.opt", options);
        const Rc rc = start(std::move(arguments));
        EXPECT_TRUE(rc.ok()) << "rc " << rc.number() << "\n" << shown();
    }

    // For tests of the start itself: nothing runs until start is called.
    struct NotStarted {};
    explicit TestEngine(NotStarted) {}

    // A thread may take its time to end on a busy machine.
    Rc start(std::vector<std::string> arguments = {},
             EngineSettings settings = {.patience = std::chrono::minutes(5)}) {
        arguments.insert(arguments.begin(), "test");
        settings.arguments = std::move(arguments);
        settings.home = machine_.linuxPath("home");
        for (MessageOutput& output : settings.outputs)
            output = [this](std::u16string_view text) {
                const std::lock_guard lock(mutex_);
                appendUtf8(shown_, text);
            };
        return engine_.dsInitProgram(std::move(settings));
    }
    void stop() { engine_.dsTerminate(); }

    TestMachine& machine() { return machine_; }
    Engine& engine() { return engine_; }

    std::string shown() const {
        const std::lock_guard lock(mutex_);
        return shown_;
    }
    bool shows(std::string_view text) const { return shown().find(text) != std::string::npos; }

private:
    TestMachine machine_;
    mutable std::mutex mutex_;
    std::string shown_;
    Engine engine_;
};

}  // namespace zar
