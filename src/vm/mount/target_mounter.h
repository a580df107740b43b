// The mount agent, a program of its own, which shows the disks of a machine's backup on this computer:
// "zarmount" beside this program, unless the registry names another one. A target is a backup's disks in a
// folder of their own. It ends when that folder is unmounted, and the agent's process with it.
//
//     vmFileLevelRestoreMounter mounter;
//     if (Rc rc = mounter.init(); rc.failed()) return rc;
//     rc = mounter.showDisks({target, u"web", backup.date, {u"-storage=/srv/backups"}}, why);
//     rc = mounter.hideDisks("web", target, InUse::goes);
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "vm/mount/mount_records.h"

namespace zar {

// How the agent ends; other programs compare with it, too.
enum class AgentStatus {
    done = 0,
    mountFailed = 1,
    wrongParameters = 4,
    mountedAlready = 5,
    wrongPermissions = 6,
    dismountFailed = 11,
    viewFailed = 13
};

class WardelforVEMounter {
public:
    // rc::agentMissing, rc::shellMissing: the agent is not there.
    Rc init();

    // Its exit status. `said` is all that it wrote, `input` what it reads.
    AgentStatus ExecuteShellCommand(std::vector<std::u16string> arguments, std::string& said,
                                    const std::optional<std::string>& input = {}) const;

    // The lines that begin like "QJC0123E"; all of it when it has none: ours speaks in sentences.
    static std::string getQJSmessage(const std::string& said);
    // Another one than ours, which the registry names: it makes a target of each disk.
    bool isForeign() const { return isForeign_; }
    // "Volume already mounted"; empty for success and what no agent answers.
    static std::string_view resultText(AgentStatus status);

private:
    std::u16string shell_;
    bool isForeign_ = false;
};

// Without "pass=" and what follows it up to the next blank.
std::string maskPasswordInCommandLine(std::string line);

// --- Targets ---

// The Linux path; empty when this user can have no such folder.
std::string folderOfTarget(std::string_view target);

// What the lists have of a target. The agent is told of it as "ISCSI:target=web-7 initiator=HOST".
vmFileLevelRestoreDiskData describeTarget(const std::string& name, std::string_view initiator);
// The name alone, also where nothing else was given.
std::string targetOfSpecification(std::string_view specification);

// "2026-Dec-24 18:30:00", as the agent reads dates.
std::string dateForAgent(const dsDate& date);
// A zero date for what is none.
dsDate dateOfAgent(std::string_view text);

struct MountTarget {
    vmFileLevelRestoreDiskData target;
    std::u16string machine;
    dsDate date;                           // of the backup
    std::vector<std::u16string> settings;  // "-storage=/srv/backups": what leads to the backup
    bool isNeeded = false;                 // by a machine that runs from it: the server keeps it until letGo
    bool isOnReplica = false;              // the backup's server stands in for the node's own
};

enum class InUse : bool { stays, goes };
enum class IsMounted { no, yes, unknown };

class vmFileLevelRestoreMounter : public WardelforVEMounter {
public:
    // rc::targetFailed when it can't be shown; `why` tells it, with what the agent has said. The error log
    // has it, too. Else `why` tells which of its disks can't be.
    Rc showDisks(const MountTarget& wanted, std::string& why) const;
    // The machine has its own disks now, or is gone: the server need not keep the backup for it.
    Rc letGo(const MountTarget& wanted, std::string& why) const;
    IsMounted isDiskMounted(std::string_view target) const;
    // Also when the agent was killed. A target that is not there is none to remove; one that stays because
    // somebody reads from it is a failure.
    Rc hideDisks(std::string_view machine, const vmFileLevelRestoreDiskData& target, InUse inUse) const;

private:
    AgentStatus order(std::u16string_view verb, const MountTarget& wanted, std::string& said,
                      std::string* line = nullptr) const;
};

}  // namespace zar
