// The storage server as a program: zarserver DIRECTORY [-port=N]
#include <cstdio>

#include "programs/server_command.h"

int main(int argc, char** argv) {
    const zar::ServerCommand command = zar::readServerCommand({argv + 1, argv + argc});
    if (!command.problem.empty()) {
        std::fprintf(stderr, "%s\n%s", command.problem.c_str(), zar::serverUsage);
        return 12;
    }
    return zar::serve(command);
}
