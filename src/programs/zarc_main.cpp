// The backup client on the command line.
#include <cstdio>

#include "base/global_rc.h"
#include "base/product.h"
#include "programs/commands.h"
#include "programs/interrupt.h"

namespace {

using namespace zar;

Rc run(Client& client, Console& console, const CommandLine& line) {
    if (line.command == "restore") return restore(client, console, line);
    if (line.command == "query") return query(client, console, line);
    return backUp(client, console, line);
}

// The process return code, which every message has raised; a failure without one is an error.
int exitStatus(Rc rc) {
    const GlobalRC* global = current<GlobalRC>();
    const int highest = global ? global->getMax() : 0;
    return highest != 0 || rc.ok() ? highest : 12;
}

}  // namespace

int main(int argc, char** argv) {
    const std::vector<std::string> arguments(argv, argv + argc);
    const CommandLine line = readCommandLine({arguments.begin() + 1, arguments.end()});
    Console console;
    if (!line.problem.empty()) {
        std::fprintf(stderr, "%s\n", line.problem.c_str());
        return 12;
    }
    if (line.command.empty() || line.command == "help") {
        help(console, line.operands.empty() ? "" : line.operands.front());
        return 0;
    }
    if (line.command == "version") {
        std::printf("%s %s\n", std::string(productName).c_str(), std::string(productVersion).c_str());
        return 0;
    }

    Client client(console);
    if (Rc rc = client.start(line, arguments); rc.failed()) return 12;
    const StopAtInterrupt atOnce({});  // while a session is opened, say
    const Rc rc = run(client, console, line);
    console.conclude(rc);
    return exitStatus(rc);
}
