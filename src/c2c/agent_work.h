// What an agent does for another client, and how that one hears of it. The program that is the agent
// implements AgentWork; c2c/agent.h calls it.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "backup/backup_spec.h"
#include "backup/groups/component_files.h"
#include "base/text/ds_date.h"
#include "c2c/agent_sign_on.h"
#include "c2c/file_transfer.h"
#include "c2c/machine_mounts.h"
#include "options/codes.h"
#include "settings/option_values.h"
#include "status/tasklet_messages.h"

namespace zar {

// One folder, file or pattern that is to be backed up.
struct AgentOperand {
    // As an engine names it. Without a file space `hl` is a path as people on the agent's machine
    // type it.
    ObjectNames names;
    bool subfolders = true;
    std::string snapshot = {};  // of another machine that it is read from: platform/snapshots/lent_snapshot.h
};

// Whose files the operands are, when the agent reads them from snapshots and sends them under that
// machine's names.
struct LentFrom {
    std::u16string node = {};                // that they belong to at the server
    std::vector<std::u16string> rules = {};  // its lines of options that say how files are chosen and sent
    // The operands are the files of its first one, whose groups are open: they go there.
    std::optional<ObjEnumRequest> component = {};
};

struct AgentBackup {
    RequestType type = RequestType::incremental;
    std::vector<AgentOperand> operands = {};
    bool filesOnly = false, dirsOnly = false, journaled = true;
    std::string description = {};  // of an archive
    std::optional<LentFrom> lent = {};
    std::vector<std::string> more = {};  // options without a place here, as they are typed: "-absolute"
};

// What comes back on the agent's machine, from its own backups.
struct AgentRestore {
    std::vector<AgentOperand> operands;
    std::string destination = {};  // typed there; empty: where it was
    bool latest = false, ifNewer = false, filesOnly = false, dirsOnly = false;
    Replace replace = Replace::prompt;  // nobody is asked: what exists stays
    dsDate pitDate = {};                // as everything was then
    std::vector<std::string> more = {};  // as in AgentBackup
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

struct FoundFileSystem {
    std::string path;
    std::uint64_t size = 0;

    friend bool operator==(const FoundFileSystem&, const FoundFileSystem&) = default;
};

// A line of the list of what the machine's writers keep in order.
struct FoundComponent {
    std::uint8_t usage = 0, level = 0;
    std::u16string writer, name, caption;
    bool wholeWriter = false;
    std::vector<std::string> files = {};            // as people there type them, as far as a verb has room
    std::vector<FoundFileSystem> fileSystems = {};  // on which a database lies

    friend bool operator==(const FoundComponent&, const FoundComponent&) = default;
};

// A volume that has versions on its own disk, as the server knows of it.
struct FoundVolume {
    std::u16string name;
    std::uint64_t capacity = 0;  // bytes

    friend bool operator==(const FoundVolume&, const FoundVolume&) = default;
};

// A virtual machine of the agent's computer.
struct FoundMachine {
    std::string name = {}, id = {}, state = {};  // "running"
    std::string computer = {};                   // that runs it
    std::string system = {}, address = {};       // of the guest, where they are known
    std::string tools = {};                      // whether its agent answers
    std::string backup = {};                     // when that was taken from which it runs; else empty
    std::uint8_t disks = 0;                      // of one that runs from its backup

    friend bool operator==(const FoundMachine&, const FoundMachine&) = default;
};

// A virtual machine's backup whose files are seen on the agent's computer.
struct SeenBackup {
    struct Volume {
        std::string folder, original;  // where it is seen, and where the machine has it
        std::string status = {}, label = {}, type = {};
        friend bool operator==(const Volume&, const Volume&) = default;
    };
    std::uint32_t number = 0;
    std::string machine, date, since, folder;
    std::vector<Volume> volumes = {};
    std::string host = {}, hostAddress = {}, reader = {}, tag = {}, system = {}, askedBy = {}, center = {};
    std::uint64_t backup = 0;
    bool mayBeSeenTwice = true;

    friend bool operator==(const SeenBackup&, const SeenBackup&) = default;
};

struct AgentState {
    std::string machine, version, store;  // where its backups are
    std::string doing;                    // for whom, and what; empty when nothing

    friend bool operator==(const AgentState&, const AgentState&) = default;
};

// What a client has to know whose snapshots this machine is to back up.
struct AgentWriters {
    std::u16string installed,
        documents;  // directories: the agent's own, and that for the snapshots' documents
    Rc plugin;      // whether it can read snapshots

    friend bool operator==(const AgentWriters&, const AgentWriters&) = default;
};

struct AgentProgress {
    std::string line;  // for people
    std::uint64_t bytes = 0;
    std::uint32_t examined = 0, completed = 0, failed = 0;
};

// The way back to who asked.
class AgentReport {
public:
    enum class Of : std::uint8_t { backup, lentBackup, restore };
    explicit AgentReport(CommObject& line, Of what = Of::backup);
    ~AgentReport();
    AgentReport(const AgentReport&) = delete;
    AgentReport& operator=(const AgentReport&) = delete;

    // From any thread. A lost line shows when it is next asked whether to go on.
    void say(std::string_view text);
    void failed(const ObjectNames& object, Rc why);
    // Who has asked tells people by himself what has failed: they are his files.
    bool areFailuresTold() const { return what_ == Of::lentBackup; }
    Rc found(const FoundBackup& backup);
    Rc found(const FoundComponent& component);
    void sent(const ObjEnumRequest::Figures& component);  // all of it
    // False when the other end wants no more of it, or is gone.
    bool goesOn(const AgentProgress& progress);
    // A right that it needs may end meanwhile: then it does not go on, either.
    void needs(std::function<bool()> right) { right_ = std::move(right); }

private:
    std::mutex mutex_;  // a question and its answer belong together
    CommObject& line_;
    const Of what_;
    std::function<bool()> right_;
    bool lost_ = false, refused_ = false;
};

class AgentWork {
public:
    virtual ~AgentWork() = default;
    // The exit status says how well it went, as that of a program does.
    virtual Rc backUp(const AgentVisitor& who, const AgentBackup& backup, AgentReport& report,
                      int& exitStatus) = 0;
    // Only into folders that are open to others, which the caller has seen to.
    virtual Rc restore(const AgentVisitor& who, const AgentRestore& restore, AgentReport& report,
                       int& exitStatus) = 0;
    virtual Rc query(const AgentQuery& query, AgentReport& report) = 0;
    virtual Rc queryWriters(AgentReport& report, std::vector<FoundComponent>& found) = 0;
    // Also those of another node, if one is named for which this machine may speak.
    virtual Rc capacity(AgentReport& /*report*/, const std::u16string& /*node*/,
                        std::vector<FoundVolume>& /*found*/) {
        return rc::notOffered;
    }
    // All, or the one of this name.
    virtual Rc machines(AgentReport& /*report*/, const std::u16string& /*name*/,
                        std::vector<FoundMachine>& /*found*/) {
        return rc::notOffered;
    }
    virtual std::vector<std::u16string> machineGroups() { return {}; }
    virtual Rc seenBackups(std::vector<SeenBackup>& /*found*/) { return rc::notOffered; }
    virtual AgentState state() = 0;
    virtual Rc writers(const AgentVisitor& /*who*/, AgentWriters& /*writers*/) { return rc::notOffered; }
    // Who mounts the disks of virtual machines for this visitor; null where nobody does.
    virtual std::unique_ptr<MachineMounts> mountsFor(const AgentVisitor& /*who*/) { return nullptr; }
    // Whose files this client may read and write.
    virtual OpenFolders openFolders(const AgentVisitor& who) = 0;
    // Ends what runs, whoever has asked for it. From any thread.
    virtual void stop() = 0;
};

}  // namespace zar
