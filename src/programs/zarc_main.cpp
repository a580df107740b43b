// The backup client on the command line.
#include <algorithm>
#include <cstdio>

#include "admin/options.h"
#include "base/global_rc.h"
#include "base/product.h"
#include "programs/client.h"
#include "programs/commands.h"

namespace {

using namespace zar;

// The process return code, which every message has raised. A failure of the whole command, or of
// something that was named, is more than a warning; one without a message is an error.
int exitStatus(Rc rc) {
    const GlobalRC* global = current<GlobalRC>();
    const int highest = global ? global->getMax() : 0;
    if (rc.ok()) return highest;
    return highest == 0 ? 12 : std::max(highest, 8);
}

}  // namespace

int main(int argc, char** argv) {
    std::vector<std::string> arguments(argv, argv + argc);
    hidePasswords(argc, argv);
    const CommandLine line = readCommandLine({arguments.begin() + 1, arguments.end()});
    Console console;
    if (!line.problem.empty()) {
        std::fprintf(stderr, "%s\n", line.problem.c_str());
        return 12;
    }
    const std::string_view command = line.command ? line.command->words : "help";
    if (command == "help") {
        showHelp(console, line.operands);
        return 0;
    }
    if (command == "version") {
        std::printf("%s %s\n", std::string(productName).c_str(), std::string(productVersion).c_str());
        return 0;
    }

    arguments.erase(std::ranges::find(arguments, "--"), arguments.end());  // operands are no options
    Client client(console);
    if (Rc rc = client.start(line, arguments); rc.failed()) return 12;
    const Rc rc = line.command->run(client, console, line);
    console.conclude(rc);
    return exitStatus(rc);
}
