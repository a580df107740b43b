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
#include "c2c/run_statistics.h"
#include "options/codes.h"
#include "restore/restore_spec.h"
#include "settings/option_values.h"
#include "status/tasklet_messages.h"
#include "verbs/version_record.h"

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
    RestoreFunc type = RestoreFunc::restore;
    std::vector<AgentOperand> operands = {};  // a machine, a database and the like by their names
    std::string destination = {};             // typed there; empty: where it was
    bool latest = false, ifNewer = false, filesOnly = false, dirsOnly = false;
    Replace replace = Replace::prompt;   // nobody is asked: what exists stays
    dsDate pitDate = {};                 // as everything was then
    std::vector<std::string> more = {};  // as in AgentBackup
};

struct AgentQuery {
    ObjectNames names;                           // as in AgentOperand
    std::u16string node = {}, owner = {};        // whose, empty: the agent's own node, and everybody
    std::uint32_t mgmtClass = 0, copyGroup = 0;  // 0: all
    bool subfolders = false, filesOnly = false, dirsOnly = false;
    bool allVersions = false;  // older ones and those of deleted files, too
    dsDate pitDate = {};       // as everything was then
};

// A version as the server has it. Dates are those of the clocks here.
struct ServerVersion {
    std::u16string node, owner, fs, hl, ll;
    std::uint32_t fsID = 0, mgmtClass = 0, copyGroup = 0;
    qryRespObj_t record = {};
    std::uint8_t mediaClass = 0;
    bool isGroupLeader = false;
    dsDate created = {}, accessed = {}, modified = {};
    std::vector<std::uint8_t> objInfo = {};
    std::uint64_t vmAppProtectType = 0;  // of the databases in a virtual machine

    friend bool operator==(const ServerVersion& a, const ServerVersion& b) {
        return a.record.objId == b.record.objId && a.node == b.node && a.owner == b.owner && a.fs == b.fs &&
               a.hl == b.hl && a.ll == b.ll;
    }
};

// A version that is stored, with its path as people on the agent's machine know it.
struct FoundBackup {
    std::string path, className;
    std::uint64_t size = 0;
    dsDate date;
    bool folder = false, active = true;
    ServerVersion stored = {};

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
    std::u16string logicalPath = {}, request = {};  // the second: by which it is asked for
    bool selectable = false;                        // alone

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
    std::string restoreType = {}, move = {}, diskInfo = {};  // likewise: how far it has got its own disks
    std::string hostName = {}, datacenter = {}, folder = {};
    std::string sqlVersion = {}, exchangeVersion = {};                // that it had when it was last scanned
    std::string trouble = {};                                         // why it can't be backed up
    std::uint32_t hostVersion = 0, apiVersion = 0, toolsVersion = 0;  // 8.2.1 is 8002001
    std::uint8_t changeTracking = 0;                                  // 2: nobody knows
    bool isConnected = true;                                          // to its host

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
    void ended(const AgentProgress& all);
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
    virtual void admitted(const AgentVisitor& /*who*/) {}
    // The exit status says how well it went, as that of a program does.
    virtual Rc backUp(const AgentVisitor& who, const AgentBackup& backup, AgentReport& report,
                      int& exitStatus) = 0;
    // Only into folders that are open to others, which the caller has seen to.
    virtual Rc restore(const AgentVisitor& who, const AgentRestore& restore, AgentReport& report,
                       int& exitStatus) = 0;
    virtual Rc query(const AgentQuery& query, AgentReport& report) = 0;
    virtual Rc queryWriters(AgentReport& report, std::vector<FoundComponent>& found) = 0;
    // Also those of another node, if one is named for which this machine may speak; of one folder's volume,
    // if one is.
    virtual Rc capacity(AgentReport& /*report*/, const std::u16string& /*node*/,
                        const std::u16string& /*folder*/, std::vector<FoundVolume>& /*found*/) {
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
