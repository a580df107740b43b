// What an agent does for another client, and how that one hears of it. The program that is the agent
// implements AgentWork; c2c/agent.h calls it.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "backup/backup_spec.h"
#include "base/ds_date.h"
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

struct AgentQuery {
    ObjectNames names;  // as in AgentOperand
    bool subfolders = false, filesOnly = false, dirsOnly = false;
    bool allVersions = false;  // older ones and those of deleted files, too
    dsDate pitDate = {};       // as everything was then
};

// A version that is stored, with its path as people on the agent's machine know it.
struct FoundBackup {
    std::string path, className;
    std::uint64_t size = 0;
    dsDate date;
    bool folder = false, active = true;

    friend bool operator==(const FoundBackup&, const FoundBackup&) = default;
};

struct AgentState {
    std::string machine, version, store;  // where its backups are
    std::string doing;                    // for whom, and what; empty when nothing

    friend bool operator==(const AgentState&, const AgentState&) = default;
};

struct AgentProgress {
    std::string line;  // for people
    std::uint64_t bytes = 0;
    std::uint32_t examined = 0, completed = 0, failed = 0;
};

// The way back to who asked.
class AgentReport {
public:
    explicit AgentReport(CommObject& line);
    ~AgentReport();
    AgentReport(const AgentReport&) = delete;
    AgentReport& operator=(const AgentReport&) = delete;

    // From any thread. A lost line shows when it is next asked whether to go on.
    void say(std::string_view text);
    void failed(const ObjectNames& object, Rc why);
    Rc found(const FoundBackup& backup);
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
    virtual Rc query(const AgentQuery& query, AgentReport& report) = 0;
    virtual AgentState state() = 0;
    // Whose files other clients may read and write.
    virtual std::vector<std::u16string> openFolders() = 0;
    // Ends what runs, whoever has asked for it. From any thread.
    virtual void stop() = 0;
};

}  // namespace zar
