// The processes that run programs. Those of the kernel have neither files nor memory, and are most of them.
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <iterator>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/processes/side_by_side.h"

namespace zar {

// Their numbers, this process's own among them; those of the kernel, too, where it does not tell.
std::vector<std::string> runningPrograms();

// How many threads are worth it to look at so many.
std::size_t threadsForPrograms(std::size_t programs);

// What `ask` answers of each, a vector, in one.
auto ofRunningPrograms(auto ask) {
    const std::vector<std::string> programs = runningPrograms();
    using Answer = decltype(ask(programs.front()));
    std::vector<Answer> answers(programs.size());
    forEachIndex(programs.size(), threadsForPrograms(programs.size()),
                 [&](std::size_t i) { answers[i] = ask(programs[i]); });
    Answer all;
    for (Answer& answer : answers) std::ranges::move(answer, std::back_inserter(all));
    return all;
}

// Whether the process still runs that had this number so long ago. Numbers come again, on a busy computer
// within a minute: the one that has it now may not be the one that has left it somewhere. Where nobody can
// tell how old that one is, this counts for it.
bool isStillRunning(pid_t number, std::chrono::milliseconds ago);

struct RunningProgram {
    std::uint32_t id = 0;
    std::string command;  // as it was typed, more or less
};
// Which program a thread belongs to.
std::optional<RunningProgram> programOfThread(std::uint32_t thread);

}  // namespace zar
