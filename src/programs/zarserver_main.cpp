// The storage server as a program: zarserver DIRECTORY [-port=N]
#include <cstdio>

#include "platform/files/home.h"
#include "platform/processes/console.h"
#include "platform/processes/memory_limit.h"
#include "programs/commands/server_command.h"
#include "programs/orderly_end.h"
#include "programs/version.h"

static int run(int argc, char** argv) {
    (void)zar::saveMemoryUnderLimit();
    zar::beginInOrder();
    zar::outliveReaders();
    // Line buffering sends each finished line on at once, even into a pipe, where stdout would
    // otherwise be fully buffered.
    std::setvbuf(stdout, nullptr, _IOLBF, BUFSIZ);  // a journal reads it
    // Skips argv[0], the program's own name.
    const std::vector<std::string> arguments(argv + 1, argv + argc);
    if (zar::tellsVersion("zarserver", arguments)) return 0;
    const zar::ServerCommand command = zar::readServerCommand(arguments);
    if (command.wantsHelp) {
        std::printf("%s%s", zar::serverUsage, zar::serverHelp);
        return 0;
    }
    if (!command.problem.empty()) {
        std::fprintf(stderr, "%s\n%s", command.problem.c_str(), zar::serverUsage);
        return 12;
    }
    // Made only once the arguments are good, so the version, help and error exits never reach it;
    // its destructor runs after serve() has returned.
    const zar::LeftToOwner atEnd(command.directory);
    return zar::serve(command);
}

int main(int argc, char** argv) {
    return zar::endInOrder(run, argc, argv);
}
