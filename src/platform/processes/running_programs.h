// Which program a thread belongs to.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace zar {

struct RunningProgram {
    std::uint32_t id = 0;
    std::string command;  // as it was typed, more or less
};
std::optional<RunningProgram> programOfThread(std::uint32_t thread);

}  // namespace zar
