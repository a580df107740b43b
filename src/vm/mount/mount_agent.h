// The mount agent, a program of its own, which shows the disks of a machine's backup on this computer:
// "zarmount" beside this program, unless the registry names another one. Here it is found and run; what it is
// asked for stands in target_mounter.h.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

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

    // Its exit status. `said` is all that it wrote.
    AgentStatus ExecuteShellCommand(std::vector<std::u16string> arguments, std::string& said) const;

    // The lines that begin like "QJC0123E"; all of it when it has none: ours speaks in sentences.
    static std::string getQJSmessage(const std::string& said);
    // "Volume already mounted"; empty for success and what no agent answers.
    static std::string_view resultText(AgentStatus status);

private:
    std::u16string shell_;
};

// Without "pass=" and what follows it up to the next blank.
std::string maskPasswordInCommandLine(std::string line);

}  // namespace zar
