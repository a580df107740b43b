// A command of an administrator, as it was typed: "update node ANNA-PC lock=yes". Words may be cut
// down as long as they say which command is meant; quotes hold blanks together.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/secret.h"

namespace zar {

class AdminCommand;
class AdminChanges;
class AdminQuestion;

// What a command ends with; the client program's exit status is the highest.
namespace commandResult {
inline constexpr std::uint16_t done = 0, incomplete = 4, nothingFound = 8, failed = 12;
}

// What carries it out, and what it ends with.
using AdminAnswer = std::uint16_t(AdminQuestion& question, const AdminCommand& command);
using AdminChange = std::uint16_t(AdminChanges& changes, const AdminCommand& command);

struct CommandRow {
    std::string_view words;  // "update node"
    std::string_view usage;  // what may follow
    std::string_view help;   // what it does
    std::uint8_t operands = 0, optionalOperands = 0;
    bool confirms = false;  // what it removes can't be had back
    AdminAnswer* answer = nullptr;
    AdminChange* change = nullptr;  // with others that belong to it
};
std::span<const CommandRow> adminCommands();
// Whether some command has "NAME=VALUE".
bool isAdminOption(std::string_view name);

class AdminCommand {
public:
    explicit AdminCommand(const Secret& text);

    const CommandRow* row = nullptr;
    std::string problem;  // why it can't be carried out; empty when it can

    // Empty when it was not typed.
    std::string_view operand(std::size_t index) const;
    std::span<const std::string> operands() const { return operands_; }
    // By the name in the usage. Null when it was not typed.
    const Secret* option(std::string_view name) const;

private:
    void readWords(std::string_view text);
    void findRow();

    std::vector<std::string> operands_;
    std::vector<std::pair<std::string, Secret>> options_;
};

}  // namespace zar
