#include "admin/options.h"

#include <algorithm>
#include <cstring>

#include "admin/output.h"
#include "admin/words.h"
#include "base/codes.h"
#include "base/text/words.h"
#include "base/trace/trace.h"
#include "options/files/chosen_store.h"
#include "options/files/option_lines.h"
#include "options/table/option_engine.h"
#include "options/table/option_names.h"
#include "options/table/option_row.h"
#include "platform/names/path_map.h"
#include "platform/processes/console.h"
#include "platform/text/letters.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/option_ids.h"
#include "storage/admin/command.h"

namespace zar {
namespace {

constexpr std::size_t longestWord = 1500, longestCommand = 1500;

bool isOption(std::string_view word) {
    return word.starts_with('-') || word.starts_with('/');
}

// "/home/anna/my letters" is one name in the command, too.
bool isPathWithBlanks(std::string_view word) {
    return word.starts_with('/') && !word.starts_with("/*") && word.find(' ') != word.npos &&
           word.find('"') == word.npos;
}

std::string_view beforeEquals(std::string_view word) {
    return word.substr(0, word.find('='));
}

// "password=a b c" is one word for the shell, and would be three in the command.
bool fallsApart(std::string_view word) {
    char quote = 0;
    for (const char c : word) {
        if (quote == 0 && c == ' ') return true;
        if (quote == 0 && (c == '"' || c == '\''))
            quote = c;
        else if (c == quote)
            quote = 0;
    }
    return quote != 0;
}

class WordReader {
public:
    WordReader(admState& state, OptionInput& input) : state_(state), input_(input) {}

    Rc read(const std::vector<std::string>& words) {
        const bool hasCommand =
            std::ranges::any_of(words, [](const std::string& word) { return !isOption(word); });
        if (hasCommand) state_.mode = AdminMode::batch;  // what follows may ask for the mode
        bool begun = false, afterMacro = false;
        std::string command;
        for (std::size_t i = 0; i < words.size(); ++i) {
            const std::string& word = words[i];
            const auto number = static_cast<std::uint32_t>(i + 1);
            if (word.size() > longestWord) {
                refuse(8016, number, word);
                continue;
            }
            if (begun && admUpperOutsideQuotes(word) == "-NOCONFIRM") {  // no command has it as an operand
                state_.noConfirm = true;
                continue;
            }
            if (!begun && isOption(word)) {
                if (!takeOwn(word.substr(1)) && !takeClient(word.substr(1)))
                    refuse(8017, number, word.substr(1));
                continue;
            }
            if (!begun) checkCommand();
            begun = true;
            const std::string_view option = beforeEquals(word);
            const std::string quoted =
                afterMacro || isPathWithBlanks(word) ? '"' + word + '"'
                : isAdminOption(option) && fallsApart(word)
                    ? std::string(option) + '=' + admQuoted(std::string_view(word).substr(option.size() + 1))
                    : word;
            if (command.size() + quoted.size() + 2 > longestCommand) {
                admMsg(state_, 8028, Output::console, longestCommand);
                wipe(command.data(), command.size());
                return rc::refused;
            }
            command.append(command.empty() ? "" : " ").append(quoted);
            afterMacro = admUpperOutsideQuotes(word) == "MACRO";
        }
        state_.command = Secret(std::string_view(command));
        wipe(command.data(), command.size());
        return result_;
    }

private:
    void refuse(MessageNumber message, std::uint32_t number, std::string_view word) {
        admMsg(state_, message, Output::console, number, beforeEquals(word).substr(0, longestWord - 1));
        result_ = rc::refused;
    }

    void checkCommand() {
        const auto no = [&](MessageNumber message) {
            admMsg(state_, message, Output::console);
            result_ = rc::refused;
        };
        if (wanted_ == AdminMode::console) return no(8018);
        if (wanted_ == AdminMode::mount) return no(8036);
        clientOptions& options = input_.options;
        optChooseStore(options);
        const bool isLocal = options.tcpServerAddress.empty();  // its owner needs neither
        if (!isLocal && !inputIsTerminal() && (options.nodeName.empty() || options.password.empty()))
            no(8019);
    }

    bool takeOwn(const std::string& word) {
        std::string value;
        const auto is = [&](std::string_view keyword, std::size_t least, std::size_t longest = 0) {
            return admMatchOption(word, keyword, least, longest, value);
        };
        const auto on = [](bool& option) { return option = true; };
        if (is("ID", 2, 64)) {
            input_.options.nodeName = toUtf16(admUpperOutsideQuotes(value));
            return true;
        }
        if (is("PASSWORD", 2, 64)) {
            input_.options.password = Secret(std::string_view(value));
            wipe(value.data(), value.size());
            return true;
        }
        if (is("NOCONFIRM", 3)) return on(state_.noConfirm);
        if (is("NOTRACE", 3)) {
            traceClose();
            return true;
        }
        if (is("CONSOLEMODE", 3)) return setMode(AdminMode::console);
        if (is("MOUNTMODE", 5)) return setMode(AdminMode::mount);
        if (is("ITEMCOMMIT", 1)) return on(state_.itemCommit);
        if (is("OUTFILE", 3, longestWord)) {
            openOutfile(value);
            return true;
        }
        if (is("OUTFILE", 3)) return on(state_.outfileToStdout);
        if (is("QUIET", 1)) return on(state_.quiet);
        if (is("ECHO", 4)) return on(state_.echo);
        if (is("COMMADELIMITED", 5)) return on(state_.commaDelimited);
        if (is("TABDELIMITED", 3)) return on(state_.tabDelimited);
        if (is("DISPLAYMODE", 5, 6)) {
            if (isKeyword(value, "TABLE", 3)) state_.displayMode = admState::Display::table;
            if (isKeyword(value, "LIST", 3)) state_.displayMode = admState::Display::list;
            if (isKeyword(value, "TABLE", 3) || isKeyword(value, "LIST", 3)) return true;
        }
        if (is("DATAONLY", 5, 3)) {
            const bool yes =
                isKeyword(value, admUpperOutsideQuotes(nlMsgText(11088)), 1) || isKeyword(value, "YES", 1);
            const bool no =
                isKeyword(value, admUpperOutsideQuotes(nlMsgText(11089)), 2) || isKeyword(value, "NO", 1);
            if (yes || no) state_.dataOnly = yes;
            if (yes || no) return true;
        }
        if (is("NEWLINEAFTERPROMPT", 13)) return on(state_.newlineAfterPrompt);
        if (is("ALWAYSPROMPT", 7)) return on(state_.alwaysPrompt);
        return is("CHECKALIASHALT", 6) && on(state_.checkAliasHalt);
    }

    bool setMode(AdminMode mode) {
        wanted_ = mode;
        if (state_.mode != AdminMode::batch) state_.mode = mode;
        return true;
    }

    void openOutfile(const std::string& typed) {
        state_.outfileName = admStripQuotes(typed, '"');
        state_.outfileStream.reset(admOpenToWrite(state_.outfileName, "w"));
        if (state_.outfileStream) return;
        admMsg(state_, 8020, Output::console, state_.outfileName);
        state_.outfileOpenRc = 8;
    }

    // An option of the engine's table.
    bool takeClient(const std::string& word) {
        const std::u16string name = toUtf16(admUpperOutsideQuotes(beforeEquals(word)));
        const OptionRow* const option = optGetOptionName(name);
        if (!option || option->id == OptionId::language) return false;
        std::string value =
            word.size() > beforeEquals(word).size() ? word.substr(beforeEquals(word).size() + 1) : "";
        const OptionRow* const row = optGetOptionRow(option->id);
        std::u16string text = toUtf16(value);
        if (row && row->reading.path && !value.empty()) text = windowsPathOf(value);  // as it was typed here
        wipe(value.data(), value.size());
        return optSetOptionAnySource(input_, name, text, optionSource::application).ok();
    }

    admState& state_;
    OptionInput& input_;
    AdminMode wanted_ = AdminMode::interactive;
    Rc result_;
};

}  // namespace

bool admMatchOption(std::string_view word, std::string_view keyword, std::size_t least,
                    std::size_t longestValue, std::string& value) {
    value.clear();
    std::string text;
    if (word.size() >= longestWord || admStripComments(word, Comments::keep, text) != Unclosed::nothing)
        return false;
    const std::string_view name = beforeEquals(text);
    const bool hasValue = name.size() < text.size();
    if (!isKeyword(name, keyword, least) || hasValue != (longestValue > 0)) return false;
    if (hasValue) value = text.substr(name.size() + 1);
    wipe(text.data(), text.size());
    return !hasValue || (!value.empty() && value.size() <= longestValue);
}

Rc admProcessArgs(admState& state, OptionInput& input, const std::vector<std::string>& words) {
    return WordReader(state, input).read(words);
}

std::vector<std::string> argumentsForEngine(const std::vector<std::string>& arguments) {
    std::vector<std::string> known = {arguments.front()};
    for (std::size_t i = 1; i < arguments.size() && isOption(arguments[i]); ++i) {
        const OptionRow* const option = optGetOptionName(toUtf16(beforeEquals(arguments[i]).substr(1)));
        if (option && option->id != OptionId::language) known.push_back(arguments[i]);
    }
    return known;
}

void hideArguments(int count, char** arguments) {
    bool begun = false;
    for (int i = 1; i < count; ++i) {
        begun = begun || !isOption(arguments[i]);
        char* const from = begun ? arguments[i] : std::strchr(arguments[i], '=');
        if (from) std::memset(from, ' ', std::strlen(from));
    }
}

// "set password SYSTEM USER WORD"
static void hideTypedPassword(int count, char** arguments) {
    constexpr std::string_view command[] = {"SET", "PASSWORD"};
    std::size_t words = 0;
    for (int i = 1; i < count; ++i) {
        if (*arguments[i] == '-') continue;
        if (words < std::size(command) && !StrAbbrevMatch(asciiUpper(arguments[i]), command[words], 1))
            return;
        if (++words == 5) std::memset(arguments[i], ' ', std::strlen(arguments[i]));
    }
}

void hidePasswords(int count, char** arguments) {
    hideTypedPassword(count, arguments);
    const auto isSecret = [](std::string_view name, std::string_view value) {
        const OptionRow* const option = optGetOptionName(toUtf16(name));
        const std::u16string text = toUtf16(value);
        return (name[0] | 32) == 'p' || (option && maskSecret(option->id, text) != text);
    };
    for (int i = 1; i < count; ++i) {
        const std::string_view word = arguments[i];
        const std::size_t letter = word.find_first_not_of('-'), equals = word.find('=');
        if (letter != 0 && letter < equals && equals != word.npos &&
            isSecret(word.substr(letter, equals - letter), word.substr(equals + 1)))
            std::memset(arguments[i] + equals, ' ', word.size() - equals);
    }
}

void admShowSettings(admState& state) {
    const auto show = [&](MessageNumber message, std::string_view value) {
        admMsg(state, message, Output::command, value);
    };
    const auto yesOrNo = [](bool is) { return is ? nlMsgText(11088) : nlMsgText(11089); };
    const std::string modes[] = {nlMsgText(18037), nlMsgText(18039), nlMsgText(18038), nlMsgText(18048)};
    show(18036, modes[static_cast<std::size_t>(state.mode)]);
    show(18040, state.itemCommit ? nlMsgText(18041) : nlMsgText(18042));
    show(18043, yesOrNo(!state.noConfirm));
    show(18044, yesOrNo(state.quiet));
    if (state.outfileStream) show(18045, state.outfileName);
    if (!state.command.empty()) show(18046, withoutPasswords(state.command.reveal()));
    admMsg(state, 11281, Output::command);
}

}  // namespace zar
