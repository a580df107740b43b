/*
 * Shows the programs that publish counters at the moment, one entry for each: the counters come
 * first, and their thread then leads to the program's id and command.
 */
#include "base/text/display_numbers.h"
#include "base/text/format.h"
#include "platform/processes/running_programs.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "system/machine/performance_counters.h"

namespace zar {

Rc queryRunning(Client&, Console& console, const CommandLine&) {
    const std::vector<PublishedCounters> running = readPublishedCounters();
    if (running.empty()) console.say("Nothing of yours runs now.");
    for (const PublishedCounters& run : running) {
        const std::optional<RunningProgram> program = programOfThread(run.thread);
        // Counters whose thread leads to no program are passed over.
        if (!program) continue;
        console.say(formatNarrow("%u  %s\n    %s files, %s so far", program->id, program->command,
                                 utFormatUInt32(run.counter3), utFormatByteCount(run.counter1)));
    }
    return {};
}

}  // namespace zar
