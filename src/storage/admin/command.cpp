/*
 * Turns a typed line into a row of the command table with its operands and options. The
 * constructor first splits the text into words, then looks for the one row whose words the first
 * operands begin, takes those off, and checks what remains against the row's counts and usage.
 * What goes wrong ends up in problem as a sentence for the administrator. A row may be set while
 * problem is not empty, so problem has to be looked at first.
 */
#include "storage/admin/command.h"

#include <algorithm>

#include "base/text/words.h"
#include "platform/text/letters.h"

namespace zar {
namespace {

// Counts blanks, so the words in the table must be parted by exactly one: "query node" gives 2.
std::size_t wordCount(std::string_view words) {
    return static_cast<std::size_t>(std::ranges::count(words, ' ')) + 1;
}

// Whether the typed words are those of the command, or their beginnings.
bool begins(std::span<const std::string> typed, std::string_view words) {
    // StrGetToken takes the next word off the local view at each step, so typed words and command
    // words are compared in pairs.
    return std::ranges::all_of(typed, [&](const std::string& word) {
        const std::string own = asciiLower(StrGetToken(words)), given = asciiLower(word);
        return own.starts_with(given) || given == own + 's';  // "query nodes"
    });
}

// The usage text decides which options a command takes. A blank or bracket must stand before the
// name, so "days" is not found in "extradays=". The name has to come in small letters.
bool allowsOption(const CommandRow& row, std::string_view name) {
    return (" " + std::string(row.usage)).find(" " + std::string(name) + "=") != std::string::npos ||
           row.usage.find("[" + std::string(name) + "=") != row.usage.npos;
}

}  // namespace

bool isAdminOption(std::string_view name) {
    const std::string lower = asciiLower(name);
    return std::ranges::any_of(adminCommands(),
                               [&](const CommandRow& row) { return allowsOption(row, lower); });
}

AdminCommand::AdminCommand(const Secret& text) {
    readWords(text.reveal());
    if (problem.empty()) findRow();
}

void AdminCommand::readWords(std::string_view text) {
    constexpr std::string_view blanks = " \t\r\n";
    while (true) {
        text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        if (text.empty()) return;
        std::string word;
        std::size_t at = 0, equals = std::string::npos;
        for (char quote = 0; at < text.size(); ++at) {
            const char c = text[at];
            if (quote != 0) {
                if (c == quote)
                    quote = 0;
                else
                    word += c;
            } else if (c == '"' || c == '\'') {
                quote = c;
            } else if (blanks.find(c) != blanks.npos) {
                break;
            } else {
                // Only the first = outside quotes parts name and value: password=a=b has the value
                // "a=b", while "a=b" in quotes stays an operand.
                if (c == '=' && equals == word.npos) equals = word.size();
                word += c;
            }
        }
        text.remove_prefix(at);
        if (equals == word.npos || equals == 0) {
            operands_.push_back(std::move(word));
        } else {
            options_.emplace_back(asciiLower(std::string_view(word).substr(0, equals)),
                                  Secret(std::string_view(word).substr(equals + 1)));
            // The word may have held a password, so its characters are overwritten once the value
            // is in a Secret.
            wipe(word.data(), word.size());
        }
    }
}

void AdminCommand::findRow() {
    if (operands_.empty()) {
        problem = "Which command? 'help' lists them.";
        return;
    }
    std::size_t found = 0;
    for (const CommandRow& each : adminCommands()) {
        const std::size_t count = wordCount(each.words);
        if (operands_.size() < count || !begins(std::span(operands_).first(count), each.words)) continue;
        row = &each;
        ++found;
    }
    // None or several rows fit. "re node X" fits both "register node" and "remove node"; as "re"
    // begins a command, the answer is to say more.
    if (found != 1) {
        row = nullptr;
        problem = "There is no command \"" + operands_.front() + "\"; 'help' lists them.";
        for (const CommandRow& each : adminCommands())
            if (begins(std::span(operands_).first(1), each.words))
                problem = "Say more: 'help " + operands_.front() + "' tells what can follow.";
        return;
    }
    // From here on operand(0) is the first word after the command's own.
    operands_.erase(operands_.begin(),
                    operands_.begin() + static_cast<std::ptrdiff_t>(wordCount(row->words)));
    const std::string usage = std::string(row->words) + " " + std::string(row->usage);
    if (operands_.size() < row->operands ||
        operands_.size() > std::size_t{row->operands} + row->optionalOperands)
        problem = "It is typed so: " + usage;
    // Runs after the count of operands, so an unknown option replaces that message. In
    // "password=my wo=rd" the stray "wo" leads to the hint about quotes.
    for (const auto& [name, value] : options_)
        if (!allowsOption(*row, name))
            problem = (name.starts_with('-')           ? "What begins with - stands before the command. "
                       : option("password") != nullptr ? "A password with blanks stands in quotes. "
                                                       : "There is no \"" + name + "=\" here. ") +
                      "It is typed so: " + usage;
}

std::string_view AdminCommand::operand(std::size_t index) const {
    return index < operands_.size() ? std::string_view(operands_[index]) : std::string_view();
}

// Of one that is given twice the last counts, as everywhere.
const Secret* AdminCommand::option(std::string_view name) const {
    // Names were stored in small letters, so they must be asked for that way.
    const auto found = std::find_if(options_.rbegin(), options_.rend(),
                                    [&](const auto& option) { return option.first == name; });
    return found == options_.rend() ? nullptr : &found->second;
}

}  // namespace zar
