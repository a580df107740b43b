// The engine of one process: owns everything that its rooms share, starts it in order
// and takes it down again, as often as a program likes.
//
//     Engine engine;
//     if (Rc rc = engine.dsInitProgram({.arguments = arguments}); rc.failed()) return end(rc);
//     ...
//     engine.dsTerminate();  // or the object's end
//
// What a room keeps for the process stands in members.cpp.
#pragma once

#include <array>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/messages/message_repository.h"
#include "base/program_type.h"
#include "base/rc.h"
#include "options/table/option_engine.h"

namespace zar {

class EngineMember;

struct EngineSettings {
    ProgramType program = ProgramType::backup;

    // As main got them. The options that start-up needs at once are read from here:
    // -OPTFILE=, -ERRORLOGNAME=, -TRACEFILE= and the like.
    std::vector<std::string> arguments = {};

    // The Linux directory for the machine's state, "zar.opt" and the logs. Empty: ZAR_HOME
    // of the environment, else ~/.zar.
    std::string home = {};

    // What a new options file holds, when the usual one does not exist yet. Empty: it must exist.
    std::string_view firstOptions = {};

    // Sets the program's own options, after those of the options file.
    std::function<Rc(OptionInput&)> parseArguments = {};

    // Where messages go, by severity; empty ones to standard output.
    std::array<MessageOutput, severityCount> outputs = {};

    // How long threads have to end when the engine does.
    std::chrono::milliseconds patience = std::chrono::seconds(10);
};

// What a program needs to know when the engine did not start.
struct EngineReport {
    bool messageGiven = false;        // people know what is wrong
    std::u16string optionsFile = {};  // the one that was read, or not found
};

class Engine {
public:
    Engine();
    ~Engine();
    Engine(const Engine&) = delete;
    Engine& operator=(const Engine&) = delete;

    // After a failure what was started so far still runs, messages and logs above all,
    // until dsTerminate.
    Rc dsInitProgram(EngineSettings settings);

    // Asks all threads to stop and waits for them. When some don't, the logs are closed and
    // the process ends here with code 12: nothing is taken away from under a running thread.
    void dsTerminate();

    const EngineReport& report() const { return report_; }

private:
    EngineSettings settings_;
    EngineReport report_;
    std::vector<std::unique_ptr<EngineMember>> members_;
};

}  // namespace zar
