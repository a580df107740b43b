// What an agent does for another client, and how that one hears of it. The program that is the agent
// implements AgentWork; c2c/agent.h calls it.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "backup/backup_spec.h"
#include "base/rc.h"
#include "c2c/agent_sign_on.h"
#include "status/tasklet_messages.h"

namespace zar {

// One folder, file or pattern that is to be backed up.
struct AgentOperand {
    // As an engine names it. Without a file space `hl` is a path as people on the agent's machine
    // type it.
    ObjectNames names;
    bool subfolders = true;
};

struct AgentBackup {
    RequestType type = RequestType::incremental;
    std::vector<AgentOperand> operands = {};
    bool filesOnly = false, dirsOnly = false, journaled = true;
    std::string description = {};  // of an archive
};

struct AgentProgress {
    std::string line;  // for people
    std::uint64_t bytes = 0;
    std::uint32_t examined = 0, completed = 0, failed = 0;
};

// The way back to who asked.
class AgentReport {
public:
    explicit AgentReport(CommObject& line) : line_(line) {}

    // From any thread. A lost line shows when it is next asked whether to go on.
    void say(std::string_view text);
    void failed(const ObjectNames& object, Rc why);
    // False when the other end wants no more of it, or is gone.
    bool goesOn(const AgentProgress& progress);

private:
    std::mutex mutex_;  // a question and its answer belong together
    CommObject& line_;
    bool lost_ = false, refused_ = false;
};

class AgentWork {
public:
    virtual ~AgentWork() = default;
    // The exit status says how well it went, as that of a program does.
    virtual Rc backUp(const AgentVisitor& who, const AgentBackup& backup, AgentReport& report,
                      int& exitStatus) = 0;
    // Ends what runs, whoever has asked for it. From any thread.
    virtual void stop() = 0;
};

}  // namespace zar
