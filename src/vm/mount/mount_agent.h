// The mount agent, "zarmount": it shows the disks of a machine's backup on this computer, each target in a
// folder of its own. A target ends when its folder is unmounted, and the agent's process with it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"

namespace zar {

// The Linux path; empty when this user can have no such folder.
std::string folderOfTarget(std::string_view target);

// "2026-Dec-24 18:30:00", as the agent reads dates.
std::string dateForAgent(const dsDate& date);
// A zero date for what is none.
dsDate dateOfAgent(std::string_view text);

struct MountTarget {
    std::string name;  // of its folder
    std::u16string machine;
    dsDate date;                           // of the backup
    std::vector<std::u16string> settings;  // "-storage=/srv/backups": what leads to the backup
};

enum class InUse : bool { stays, goes };

class WardelforVEMounter {
public:
    // 6525, 6526: the agent is not there.
    Rc init();
    // 6541 when it can't be shown; `why` is what the agent has said.
    Rc createiSCSITarget(const MountTarget& target, std::string& why) const;
    // Also when the agent was killed. A target that is not there is none to remove; one that stays because
    // somebody reads from it is a failure.
    Rc removeiSCSITarget(std::string_view target, InUse inUse) const;

private:
    Rc run(std::vector<std::u16string> arguments, std::string& said) const;

    std::u16string shell_;
};

}  // namespace zar
