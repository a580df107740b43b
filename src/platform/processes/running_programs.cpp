/*
 * Finds the process of a thread in /proc, where a thread's id can be opened like that of a
 * process.
 */
#include "platform/processes/running_programs.h"

#include <algorithm>
#include <fstream>
#include <iterator>

namespace zar {

std::optional<RunningProgram> programOfThread(std::uint32_t thread) {
    const std::string folder = "/proc/" + std::to_string(thread);
    RunningProgram program;
    std::ifstream status(folder + "/status");
    for (std::string word; program.id == 0 && status >> word;)
        if (word == "Tgid:") status >> program.id;
    if (program.id == 0) return std::nullopt;
    std::ifstream command(folder + "/cmdline");
    program.command.assign(std::istreambuf_iterator<char>(command), {});
    while (program.command.ends_with('\0')) program.command.pop_back();
    // Zero bytes separate the arguments. Those at the end are gone by now, so that no blank trails
    // the command.
    std::ranges::replace(program.command, '\0', ' ');
    return program;
}

}  // namespace zar
