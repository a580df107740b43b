// The agent by which other clients use this machine.
#include <cstdio>

#include "programs/agent_program.h"
#include "programs/version.h"

int main(int argc, char** argv) {
    const std::vector<std::string> arguments(argv, argv + argc);
    if (zar::tellsVersion("zaragent", arguments)) return 0;
    for (const std::string& argument : arguments)
        if (argument == "help" || argument == "-h" || argument == "-help" || argument == "--help") {
            std::printf("%s%s", zar::agentUsage, zar::agentHelp);
            return 0;
        }
    zar::AgentProgram program;
    return program.run(arguments);
}
