#include "admin/command_loop.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "admin/answer_stream.h"
#include "admin/backup_sets.h"
#include "admin/console.h"
#include "admin/output.h"
#include "admin/response.h"
#include "admin/sign_on.h"
#include "admin/tables.h"
#include "admin/words.h"
#include "base/codes.h"
#include "session/conversation/admin_commands.h"
#include "session/conversation/server_questions.h"
#include "session/prompts.h"
#include "session/session.h"
#include "session/sign_on/password_change.h"
#include "wire/command_answer.h"

namespace zar {
namespace {

enum class Echo : bool { no, yes };  // in batch mode and in macros

constexpr Rc over = rc::refused;
constexpr std::size_t longestCommand = 1500;  // it has fewer characters
constexpr std::size_t longestLine = 1600, longestWord = 30, longestAlias = 69;
constexpr std::size_t mostMacros = 10;

std::string firstWord(std::string_view text) {
    return admUpperOutsideQuotes(admGetWord(text, 1, longestWord));
}

// --- One command on its way to the server, and its answer ---

Rc send(admState& state, std::string_view text, bool commit, bool confirm) {
    return cuAdmCmd(*state.session, Secret(text), commit ? ImpliedCommit::yes : ImpliedCommit::no,
                    confirm ? Confirmation::requested : Confirmation::none);
}

// The last row decides: "AliasHalt", a tab, and what stands for HALT.
void takeAlias(admState& state, const std::string& row) {
    const std::size_t tab = row.find('\t');
    std::string alias = tab == row.npos ? std::string(longestAlias + 1, ' ') : row.substr(tab + 1);
    if (alias.ends_with('\n')) alias.pop_back();
    state.haltAlias = alias.size() > longestAlias ? "HALT" : admUpperOutsideQuotes(alias);
}

Rc admReadAliasHaltResponse(admState& state) {
    AnswerStream stream(state);
    while (stream.ok()) {
        switch (static_cast<AnswerRecord>(stream.u8())) {
            case AnswerRecord::text:
            case AnswerRecord::consoleText:
                stream.skip(stream.u16());
                break;
            case AnswerRecord::block:
                stream.skip(10);
                stream.skip(stream.u16());
                break;
            case AnswerRecord::table:
                AnswerTable(stream, {.delimiter = '\t'}, [&](const std::string& row) {
                    takeAlias(state, row);
                }).print();
                break;
            case AnswerRecord::event:
                (void)stream.event();
                break;
            case AnswerRecord::end: {
                const Rc result = stream.u16();
                (void)stream.u32();
                return stream.ok() ? result : stream.result();
            }
            default:
                break;
        }
    }
    return stream.result();
}

Rc admQueryAliasHalt(admState& state) {
    state.haltAlias = "HALT";
    if (const Rc rc = send(state, "query option aliashalt", true, false); rc.failed()) return rc;
    const Rc rc = admReadAliasHaltResponse(state);
    if (rc.failed()) state.checkAliasHalt = false;
    state.aliasCheckPending = false;
    return rc;
}

// A server that stops answers nothing more. One that refuses says so.
Rc halted(admState& state) {
    if (cuGetAdmCmdResp(*state.session, state.responsePiece).failed()) return over;
    state.responseAt = 0;
    return ProcessCommandResponse(state);
}

// A server forgets with the session what was not committed: then the rest is worth nothing.
Rc ensureSession(admState& state) {
    const Rc rc = cuPing(*state.session);
    if (rc.ok()) return rc;
    const bool lost = std::exchange(state.uncommitted, false);
    if (!signOnAgain(state)) {
        raiseRc(state, rc);
        admMsg(state, 8041, Output::console, state.maxRc);
        return over;
    }
    if (lost) admRcMessage(state, rc);
    return lost ? rc : rc::success;
}

// The command's result; -1 when the conversation is over. 1 when the administrator is to say yes
// first, which only happens when `confirm` asks for it.
Rc admSendCommand(admState& state, std::string_view text, Echo echo, bool confirm) {
    if (const Rc rc = ensureSession(state); rc.failed()) return rc;
    if (state.checkAliasHalt && state.aliasCheckPending) (void)admQueryAliasHalt(state);
    if (state.ends) return over;

    text = text.substr(0, text.find_last_not_of(' ') + 1);
    if (text.empty()) return {};
    const Secret last = state.lastCommand;
    if (text.substr(text.find_first_not_of(' ')) == "=")
        text = last.reveal();
    else
        state.lastCommand = Secret(text);
    if (text.empty()) return {};

    const bool inMacro = !state.macros.empty();
    const bool shown = state.echo || (echo == Echo::yes && (state.mode == AdminMode::batch || inMacro));
    if (shown && !state.dataOnly) admMsg(state, 8000, Output::command, withoutPasswords(text));

    const bool commits = !inMacro || state.itemCommit;
    state.uncommitted = !commits;
    if (const Rc rc = send(state, text, commits, confirm); rc.failed()) {
        raiseRc(state, rc);
        admRcMessage(state, rc);
        return signOnAgain(state) ? rc : over;
    }
    const std::string word = firstWord(text);
    const bool halts = word == "HALT" || (state.checkAliasHalt && !word.empty() && word == state.haltAlias);
    return halts && !confirm ? halted(state) : ProcessCommandResponse(state);
}

// --- What is typed, over as many lines as it takes ---

// What the loop ends a command with by itself.
namespace loopRc {
constexpr std::int32_t redirection = 11, input = 12, substitution = 13, macro = 16;
}

enum class Input {
    command,  // may be empty
    failed,   // the line could not be taken, and why was told
    end,
};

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

// --- One command after the other ---

// What is in the string must not stay in memory.
struct Wiped {
    std::string text;
    ~Wiped() { wipe(text.data(), text.size()); }
};

class CommandLoop {
public:
    explicit CommandLoop(admState& state) : state_(state) {}

    void run() {
        while (!state_.ends && !state_.stopped) {
            const bool inMacro = !state_.macros.empty();
            Wiped command;
            Input input = Input::command;
            if (!state_.command.empty())
                command.text = std::exchange(state_.command, {}).reveal();
            else
                input = readCommand(state_, command.text);
            if (input == Input::end && !inMacro) {
                if (inputIsTerminal()) admMsg(state_, 8025, Output::console);
                return;
            }
            if (input == Input::end)
                endMacro();
            else
                settle(input == Input::failed ? Rc(loopRc::input) : process(command.text), input);
            if (state_.mode == AdminMode::batch && state_.macros.empty()) return;
        }
    }

private:
    // The innermost macro is done. What all of them have changed is committed with the outermost.
    void endMacro() {
        state_.macros.pop_back();
        endRedirection();
        if (!state_.macros.empty()) return;
        const Rc rc = commitMacro();
        settle(rc, Input::command);
        if (rc.failed()) admMsg(state_, 8029, Output::console);
    }

    Rc commitMacro() {
        if (state_.itemCommit || state_.macroRc != 0) return {};
        return admSendCommand(state_, "COMMIT", Echo::no, false);
    }

    void settle(Rc rc, Input input) {
        if (rc == over) {
            state_.ends = true;
            return;
        }
        if (rc.ok()) return;
        raiseRc(state_, rc);
        const bool inMacro = !state_.macros.empty();
        if (input != Input::failed) admMsg(state_, 8001, Output::console, rc);
        if (inMacro) state_.macroRc = std::max(state_.macroRc, std::abs(rc.number()));
        if (state_.ends || (input == Input::failed && !inMacro)) return;
        if (admSendCommand(state_, "ROLLBACK", Echo::no, false) == over) state_.ends = true;
        state_.uncommitted = false;
        if (!inMacro || state_.itemCommit) return;
        state_.macros.clear();
        closeRedirection();
        admMsg(state_, 8029, Output::console);
    }

    Rc process(std::string& text) {
        std::string checked;
        if (state_.mode == AdminMode::batch && state_.macros.empty() &&
            admStripComments(text, Comments::keep, checked) != Unclosed::nothing) {
            admMsg(state_, 1043, Output::console);
            return loopRc::input;
        }
        wipe(checked.data(), checked.size());
        if (const Rc rc = redirect(text); rc.failed()) return rc;
        const bool forFile =
            (state_.commaDelimited || state_.tabDelimited) && (state_.isForFile() || state_.outfileStream);
        const Rc rc = admProcessCommand(text, forFile ? Echo::no : Echo::yes);
        endRedirection();
        return rc;
    }

    // --- "> file" and ">> file" ---

    // That of a command, or of a macro with all that it has called.
    void endRedirection() {
        if (state_.redirectDepth >= state_.macroDepth()) closeRedirection();
    }

    void closeRedirection() {
        admFinishOutput(state_, state_.redirectStream.get());
        state_.redirectStream.reset();
        state_.redirectDepth = -1;
    }

    Rc redirect(std::string& text) {
        std::string word = admGetWord(text, 2, longestCommand);
        int n = 2;
        while (!word.empty() && word != ">" && word != ">>") word = admGetWord(text, ++n, longestCommand);
        const std::string name = fileName(text, n + 1);
        cutRedirection(text);
        return word.empty() ? rc::success : openRedirection(name, word == ">" ? "w" : "a");
    }

    Rc openRedirection(const std::string& name, const char* mode) {
        if (name.empty()) {
            admMsg(state_, 8037, Output::console);
            return loopRc::redirection;
        }
        if (state_.redirected()) {
            admMsg(state_, 8008, Output::console);
            return {};
        }
        state_.redirectStream.reset(admOpenToWrite(name, mode));
        if (!state_.redirectStream) {
            admMsg(state_, 8038, Output::console, name);
            return loopRc::redirection;
        }
        if (!state_.dataOnly) admMsg(state_, 18047, Output::console, name);
        state_.redirectDepth = state_.macroDepth();
        return {};
    }

    // Only one that stands alone: "a>5" is for the server, and so is one behind a backslash.
    static void cutRedirection(std::string& text) {
        const auto ends = [&](std::size_t at) {
            if (at < text.size() && text[at] == '>') ++at;
            return at >= text.size() || std::string_view(" \t\"'").find(text[at]) != std::string_view::npos;
        };
        char quote = 0;
        for (std::size_t at = 0; at < text.size(); ++at) {
            const char c = text[at];
            if (quote != 0) {
                quote = c == quote ? '\0' : quote;
            } else if (c == '"' || c == '\'') {
                quote = c;
            } else if (c != '>' || at == 0 || !ends(at + 1)) {
                continue;
            } else if (text[at - 1] == '\\') {
                text[at - 1] = ' ';
            } else if (text[at - 1] == ' ' || text[at - 1] == '\t') {
                text.resize(at);
                return;
            }
        }
    }

    // --- One command ---

    // Whole, however deep the file lies, and without its quotes.
    static std::string fileName(std::string_view text, int n) {
        const std::string word = admGetWord(text, n, longestCommand);
        return std::string(admStripQuotes(admStripQuotes(word, '"'), '\''));
    }

    Rc admProcessCommand(const std::string& typed, Echo echo) {
        const std::string word = firstWord(typed);
        // A macro that ends with one of these is carried out like any other.
        if (!state_.macros.empty() && (word == "QUIT" || word == "HALT"))
            if (const Rc rc = commitMacro(); rc.failed()) return rc;
        if (word == "QUIT") return over;
        Wiped text{typed};
        if (!state_.macros.empty() && !substitute(typed, text.text)) {
            admMsg(state_, 8030, Output::console, longestCommand);
            return loopRc::substitution;
        }
        if (word == "MACRO") return admStartMacro(text.text);
        if (isKeyword(word, "MAKE", 3) && !admNamesSetAtServer(text.text))
            return admMakeBackupSet(state_, text.text);
        if (!askPassword(text.text)) return loopRc::input;
        const bool confirm = state_.asks();
        const Rc rc = admSendCommand(state_, text.text, echo, confirm);
        if (!confirm || rc != Rc(confirmationWanted)) return rc;
        return clcConfirm(text.text) ? admSendCommand(state_, text.text, echo, false) : rc::success;
    }

    // "%1" is the first word behind the macro's name.
    bool substitute(std::string_view typed, std::string& text) const {
        text.clear();
        char quote = 0;
        for (std::size_t at = 0; at < typed.size();) {
            const char c = typed[at++];
            if (quote != 0)
                quote = c == quote ? '\0' : quote;
            else if (c == '"' || c == '\'')
                quote = c;
            int number = 0;
            std::size_t end = at;
            while (quote == 0 && c == '%' && end < typed.size() && typed[end] >= '0' && typed[end] <= '9')
                number = std::min(number * 10 + (typed[end++] - '0'), 10'000);
            if (end > at)
                text += admGetWord(state_.macros.back().command, number + 2, longestCommand);
            else
                text += c;
            at = end;
        }
        return text.size() < longestCommand;
    }

    Rc admStartMacro(const std::string& text) {
        const auto refuse = [&](MessageNumber why, std::string_view name = {}) -> Rc {
            admMsg(state_, why, Output::console, name);
            return loopRc::macro;
        };
        if (state_.macros.size() >= mostMacros) return refuse(1145);
        const std::string name = fileName(text, 2);
        if (name.empty()) return refuse(8031);
        File file(std::fopen(name.c_str(), "re"));
        if (!file) return refuse(1146, name);
        if (state_.macros.empty()) state_.macroRc = 0;
        state_.macros.push_back({std::move(file), text});
        return {};
    }

    // "password=" without a value is asked for: then it stands in no file and no history.
    static bool askPassword(std::string& text) {
        constexpr std::string_view option = " PASSWORD=";
        const std::size_t at = admUpperOutsideQuotes(text).find(option);
        const std::size_t value = at + option.size();
        if (at == text.npos || (value < text.size() && text[value] != ' ')) return true;
        Secret password;
        if (clcReadNewPassword(password, longestNewPassword, 11345).failed()) {
            nlFprintf(stderr, 1839);
            return false;
        }
        Wiped shown{admQuoted(password.reveal())};
        text.insert(value, shown.text);
        return true;
    }

    admState& state_;
};

}  // namespace

void admCommandLoop(admState& state) {
    CommandLoop(state).run();
}

}  // namespace zar
