// zaragent: the engine listens, and does what other clients ask for as if it were typed here.
#pragma once

#include <chrono>
#include <mutex>
#include <string>
#include <vector>

#include "c2c/agent_work.h"
#include "programs/client.h"
#include "programs/console.h"

namespace zar {

inline constexpr char agentUsage[] =
    "zaragent [-httpport=1581]\n"
    "zaragent password\n";
inline constexpr char agentHelp[] =
    "Lets other machines start backups on this one, until Ctrl-C or SIGTERM:\n"
    "  zarc -agent=HOST incremental /srv\n"
    "Who asks must know the agent's password, which 'zaragent password' sets, or be the same user on\n"
    "the same machine. The options are those of zarc here, in the same file.\n";

// What a run has to say goes to whoever has asked for it.
class AgentConsole final : public Console {
public:
    using Console::say;
    void say(std::string_view text) override;
    void progress(std::string_view text) override;
    void endProgress() override {}
    bool isAttended() const override;
    bool goesOn(const TaskletCounters& total) override;

    // Null: people at this machine.
    void turnTo(AgentReport* report);
    void stop() { stopped_ = true; }

private:
    std::recursive_mutex mutex_;  // a question may end in a message
    AgentReport* report_ = nullptr;
    std::string line_;  // of progress
    std::chrono::steady_clock::time_point asked_;
    std::atomic<bool> stopped_{false};
};

class AgentProgram final : public AgentWork {
public:
    AgentProgram() : client_(console_) {}

    // The exit status of the program.
    int run(std::vector<std::string> arguments);

    Rc backUp(const AgentVisitor& who, const AgentBackup& backup, AgentReport& report,
              int& exitStatus) override;
    void stop() override { console_.stop(); }

private:
    int choosePassword();
    int listen();

    AgentConsole console_;
    Client client_;
    std::mutex running_;
    std::mutex mutex_;  // guards what follows
    std::u16string server_;
    std::string whoRuns_;
};

}  // namespace zar
