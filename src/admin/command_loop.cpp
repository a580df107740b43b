#include "admin/command_loop.h"

#include <algorithm>
#include <utility>

#include "admin/backup_sets.h"

#include "admin/command_input.h"
#include "admin/console.h"
#include "admin/output.h"
#include "admin/sending.h"
#include "admin/sign_on.h"
#include "admin/words.h"
#include "base/codes.h"
#include "session/prompts.h"
#include "wire/command_answer.h"

namespace zar {
namespace {

constexpr std::size_t mostMacros = 10, longestFileName = 101, longestWord = 30;
constexpr Rc over = rc::refused;

std::string firstWord(std::string_view text) {
    return admUpperOutsideQuotes(admGetWord(text, 1, longestWord));
}

// What is in the string must not stay in memory.
struct Wiped {
    std::string text;
    ~Wiped() { wipe(text.data(), text.size()); }
};

// A password in quotes that it does not hold itself, whatever it is made of.
std::string quoted(std::string_view password) {
    std::string text;
    while (!password.empty()) {
        const char quote = password.front() == '"' ? '\'' : '"';
        const std::size_t end = std::min(password.find(quote), password.size());
        text.append(1, quote).append(password.substr(0, end)).append(1, quote);
        password.remove_prefix(end);
    }
    return text;
}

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
        if (!state_.macros.empty() || state_.itemCommit || state_.macroRc != 0) return;
        const Rc rc = admSendCommand(state_, "COMMIT", Echo::no, false);
        settle(rc, Input::command);
        if (rc.failed()) admMsg(state_, 8029, Output::console);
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
        const std::string name(admStripQuotes(admGetWord(text, n + 1, longestFileName), '"'));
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

    Rc admProcessCommand(const std::string& typed, Echo echo) {
        const std::string word = firstWord(typed);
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
        return clcConfirm() ? admSendCommand(state_, text.text, echo, false) : rc::success;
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
        const std::string word = admGetWord(text, 2, longestCommand);
        const std::string name(admStripQuotes(word, '"'));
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
        if (clcReadNewPassword(password, longestPassword, 11345).failed()) {
            nlFprintf(stderr, 1839);
            return false;
        }
        Wiped shown{quoted(password.reveal())};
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
