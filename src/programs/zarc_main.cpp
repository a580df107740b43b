// The backup client on the command line.
#include <malloc.h>

#include <algorithm>
#include <cstdio>

#include "admin/options.h"
#include "base/messages/print.h"
#include "base/product.h"
#include "platform/processes/console.h"
#include "platform/processes/memory_limit.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "programs/option_uses.h"
#include "programs/orderly_end.h"

namespace {

// A list that only half arrived in a file is no success.
int endWith(int status) {
    const std::string loss = zar::lossOf(stdout);
    if (loss.empty()) return status;
    std::fprintf(stderr, "Not all could be written to the standard output: %s\n", loss.c_str());
    return std::max(status, 12);
}

// Dozens of threads pass each other what they have read. With a heap for each of them, as is usual, most
// memory would be what others have left; and large blocks go back to the system at once.
void shareHeaps() {
    if (!zar::saveMemoryUnderLimit()) mallopt(M_ARENA_MAX, 4);
    mallopt(M_MMAP_THRESHOLD, 1'000'000);
    mallopt(M_TRIM_THRESHOLD, 1'000'000);
}

int run(int argc, char** argv) {
    using namespace zar;
    shareHeaps();
    beginInOrder();
    std::vector<std::string> arguments(argv, argv + argc);
    hidePasswords(argc, argv);
    const CommandLine line = readCommandLine({arguments.begin() + 1, arguments.end()});
    Console console;
    if (!line.problem.empty()) {
        std::fprintf(stderr, "%s\n", fitForOutput(line.problem).c_str());
        return 12;
    }
    const std::string_view command = line.command ? line.command->words : "help";
    if (arguments.size() == 1) {
        showFirstSteps(console);
        return endWith(0);
    }
    if (command == "help") {
        if (showHelp(console, line.operands)) return endWith(0);
        std::fprintf(stderr, "%s\n", fitForOutput(unknownCommand(line.operands)).c_str());
        return 12;
    }
    if (command == "version") {
        std::printf("zarc %s\n", std::string(productVersion).c_str());
        return 0;
    }

    if (!line.remark.empty()) std::fprintf(stderr, "%s\n", line.remark.c_str());
    if (const std::string idle = idleOptionText(line); !idle.empty()) {
        std::fprintf(stderr, "%s 'zarc help %s' lists the options that act there.\n", idle.c_str(),
                     std::string(command).c_str());
        if (!passesIdleOptions(line)) return 12;
    }
    if (const std::string lacking = lackingMeansText(); !lacking.empty()) {
        std::fprintf(stderr, "%s\n", lacking.c_str());
        return 12;
    }
    if (!command.starts_with("query")) outliveReaders();
    arguments.erase(std::ranges::find(arguments, "--"), arguments.end());  // operands are no options
    Client client(console);
    if (Rc rc = client.start(line, arguments); rc.failed()) return 12;
    if (const std::string cut = cutDownText(line, arguments); !cut.empty()) console.warn(cut);
    if (const std::string idle = idlePasswordText(line); !idle.empty()) console.say(idle);
    return endWith(carryOut(client, console, line));
}

}  // namespace

int main(int argc, char** argv) {
    return zar::endInOrder(run, argc, argv);
}
