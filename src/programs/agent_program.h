// zaragent: the engine listens, and does what other clients ask for as if it were typed here.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "c2c/agent_work.h"
#include "programs/client.h"
#include "programs/console.h"
#include "reduction/key_ring.h"

namespace zar {

inline constexpr char agentUsage[] =
    "zaragent [-httpport=1581]\n"
    "zaragent password\n"
    "zaragent open|close FOLDER|DISK\n";
inline constexpr char agentHelp[] =
    "Lets other machines start backups on this one, until Ctrl-C or SIGTERM:\n"
    "  zarc -agent=HOST incremental /srv\n"
    "Who asks must know the agent's password, which 'zaragent password' sets, or be\n"
    "the same user on the same machine. The options are those of zarc here, in the\n"
    "same file. Files of a folder can be fetched, replaced, restored and listed from\n"
    "outside once 'zaragent open FOLDER' was said here, and snapshots be read of a\n"
    "disk that 'zaragent open /dev/sdb' names.\n";

// What work for somebody has to say goes to who has asked for it; nobody can be asked.
class VisitorConsole final : public Console {
public:
    // `stops` counts the wishes that everything ends.
    VisitorConsole(AgentReport& report, const std::atomic<int>& stops)
        : report_(report), stops_(stops), stopsBefore_(stops) {}

    using Console::say;
    void say(std::string_view text) override { report_.say(text); }
    void complain(std::string_view text) override { say(text); }
    void noteFailure(Rc rc, const ObjectNames& names) override;
    bool tellsFailures() const override { return !report_.areFailuresTold(); }
    void progress(std::string_view text) override;
    void endProgress() override {}
    bool isAttended() const override { return false; }
    bool goesOn(const TaskletCounters& total) override;

private:
    AgentReport& report_;
    const std::atomic<int>& stops_;
    const int stopsBefore_;
    std::string line_;  // of progress
    std::chrono::steady_clock::time_point asked_ = std::chrono::steady_clock::now();
    bool refused_ = false;
};

// The program's own. What a session has to say while it serves a visitor is the visitor's.
class AgentConsole final : public Console {
public:
    using Console::say;
    void say(std::string_view text) override;
    void complain(std::string_view text) override { say(text); }
    bool isAttended() const override { return !visitor && Console::isAttended(); }

    static thread_local Console* visitor;
};

class AgentProgram final : public AgentWork {
public:
    AgentProgram() : client_(console_) {}

    // The exit status of the program.
    int run(std::vector<std::string> arguments);

    Rc backUp(const AgentVisitor& who, const AgentBackup& backup, AgentReport& report,
              int& exitStatus) override;
    Rc restore(const AgentVisitor& who, const AgentRestore& restore, AgentReport& report,
               int& exitStatus) override;
    Rc query(const AgentQuery& query, AgentReport& report) override;
    Rc queryWriters(AgentReport& report, std::vector<FoundComponent>& found) override;
    Rc capacity(AgentReport& report, const std::u16string& node, std::vector<FoundVolume>& found) override;
    Rc machines(AgentReport& report, const std::u16string& name, std::vector<FoundMachine>& found) override;
    std::vector<std::u16string> machineGroups() override;
    Rc seenBackups(std::vector<SeenBackup>& found) override;
    AgentState state() override;
    Rc writers(const AgentVisitor& who, AgentWriters& writers) override;
    std::unique_ptr<MachineMounts> mountsFor(const AgentVisitor& who) override;
    OpenFolders openFolders(const AgentVisitor& who) override;
    void stop() override { ++stops_; }

private:
    // One at a time: `what` is told to others who ask meanwhile.
    Rc workFor(const AgentVisitor& who, const std::string& what, AgentReport& report,
               const std::function<void(Console&)>& work);
    int choosePassword();
    int changeFolders(const std::string& how, const std::string& folder);
    int listen();
    void tellState(std::string doing);
    std::u16string server();

    AgentConsole console_;
    Client client_;
    std::atomic<int> stops_{0};
    std::mutex serverMutex_;  // guards the next three
    std::u16string serverAddress_, server_;
    std::chrono::steady_clock::time_point serverAsked_;
    std::mutex running_;  // guards the next
    std::unique_ptr<KeyRing> keys_, keysBefore_;
    std::mutex mutex_;   // guards the next
    std::string doing_;  // "anna@BERTA-PC backs up /srv"
};

}  // namespace zar
