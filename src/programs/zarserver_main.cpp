// The storage server as a program: zarserver DIRECTORY [-port=N]
#include <cstdio>

#include "platform/files/home.h"
#include "platform/processes/console.h"
#include "programs/commands/server_command.h"

int main(int argc, char** argv) {
    zar::openStandardStreams();
    const zar::ServerCommand command = zar::readServerCommand({argv + 1, argv + argc});
    if (command.wantsHelp) {
        std::printf("%s%s", zar::serverUsage, zar::serverHelp);
        return 0;
    }
    if (!command.problem.empty()) {
        std::fprintf(stderr, "%s\n%s", command.problem.c_str(), zar::serverUsage);
        return 12;
    }
    const zar::LeftToOwner atEnd(command.directory);
    return zar::serve(command);
}
