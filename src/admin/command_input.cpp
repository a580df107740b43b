#include "admin/command_input.h"

#include "admin/console.h"
#include "admin/output.h"
#include "admin/words.h"
#include "session/session.h"

namespace zar {
namespace {

constexpr std::size_t longestLine = 1600;
constexpr std::string_view blanks = " \t\n\v\f\r";

void prompt(admState& state, bool continued) {
    const bool asked = (state.macros.empty() && inputIsTerminal()) || state.alwaysPrompt;
    if (!asked) return;
    if (continued) {
        nlPrintf(18024);
    } else {
        nlPrintf(11281);
        nlPrintf(18023, state.session->attr.serverName);
    }
    if (state.newlineAfterPrompt) nlPrintf(11281);
    std::fflush(stdout);
}

// A text in quotes may go on in the next line, in quotes of the same kind.
void join(std::string& command, std::string_view line) {
    const std::size_t from = line.find_first_not_of(blanks), last = command.find_last_not_of(blanks);
    const bool joins = from != line.npos && last != command.npos &&
                       (line[from] == '"' || line[from] == '\'') && command[last] == line[from];
    if (joins) {
        command.resize(last);
        line.remove_prefix(from + 1);
    }
    command += line;
}

Input fail(admState& state, std::string& command, MessageNumber why, std::size_t limit = 0) {
    admMsg(state, why, Output::console, limit);
    wipe(command.data(), command.size());
    command.clear();
    return Input::failed;
}

}  // namespace

Input readCommand(admState& state, std::string& command) {
    command.clear();
    const bool inMacro = !state.macros.empty();
    for (bool continued = false;;) {
        prompt(state, continued);
        std::optional<std::string> line =
            inMacro ? readLine(state.macros.back().file.get()) : clcReadConsoleLine();
        if (!line) {
            if (!continued || !inMacro) return Input::end;
            return fail(state, command, 8024);
        }
        if (state.outfileStream && !inMacro)
            std::fprintf(state.outfileStream.get(), "%s\n", withoutPasswords(*line).c_str());
        if (line->size() > longestLine) return fail(state, command, 8026, longestLine);
        std::string text;
        const Unclosed unclosed = admStripComments(*line, inMacro ? Comments::strip : Comments::keep, text);
        wipe(line->data(), line->size());
        if (unclosed == Unclosed::quote) return fail(state, command, 1043);
        if (unclosed == Unclosed::comment) return fail(state, command, 8027);
        const std::size_t last = text.find_last_not_of(blanks);
        continued = last != text.npos && (text[last] == '\\' || text[last] == '-');
        if (continued) text.resize(last);
        join(command, text);
        wipe(text.data(), text.size());
        if (command.size() >= longestCommand) return fail(state, command, 8028, longestCommand);
        if (!continued) return Input::command;
    }
}

}  // namespace zar
