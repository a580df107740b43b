// Reads one command, over as many lines as it takes.
#pragma once

#include <string>

#include "admin/state.h"

namespace zar {

inline constexpr std::size_t longestCommand = 1500;  // it has fewer characters

// What the loop ends a command with by itself.
namespace loopRc {
inline constexpr std::int32_t redirection = 11, input = 12, substitution = 13, macro = 16;
}

enum class Input {
    command,  // may be empty
    failed,   // the line could not be taken, and why was told
    end,
};
Input readCommand(admState& state, std::string& command);

}  // namespace zar
