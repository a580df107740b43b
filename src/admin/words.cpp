#include "admin/words.h"

#include <algorithm>

#include "platform/text/letters.h"
#include "storage/admin/command.h"

namespace zar {
namespace {

constexpr bool isBlank(char c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

constexpr bool isQuote(char c) {
    return c == '"' || c == '\'';
}

}  // namespace

std::string admGetWord(std::string_view text, int n, std::size_t most) {
    std::string_view word;
    while (n-- > 0) {
        text.remove_prefix(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
        if (text.empty()) return {};
        if (isQuote(text.front())) {
            const std::size_t end = text.find(text.front(), 1);
            if (end == text.npos) return {};
            word = text.substr(0, end + 1);
        } else {
            const auto end = std::ranges::find_if(text, [](char c) { return isBlank(c) || isQuote(c); });
            word = text.substr(0, static_cast<std::size_t>(end - text.begin()));
        }
        text.remove_prefix(word.size());
    }
    return std::string(word.substr(0, most));
}

Unclosed admStripComments(std::string_view text, Comments comments, std::string& stripped) {
    stripped.clear();
    for (std::size_t at = 0; at < text.size();) {
        std::size_t next = at + 1;
        if (isQuote(text[at])) {
            const std::size_t end = text.find(text[at], at + 1);
            if (end == text.npos) return Unclosed::quote;
            next = end + 1;
        } else if (comments == Comments::strip && text.substr(at).starts_with("/*")) {
            const std::size_t end = text.find("*/", at + 2);
            if (end == text.npos) return Unclosed::comment;
            at = end + 2;
            continue;
        }
        stripped += text.substr(at, next - at);
        at = next;
    }
    return Unclosed::nothing;
}

std::string_view admStripQuotes(std::string_view text, char quote) {
    const bool quoted = text.size() >= 3 && text.front() == quote && text.back() == quote;
    return quoted ? text.substr(1, text.size() - 2) : text;
}

std::string admQuoted(std::string_view word) {
    std::string text;
    while (!word.empty()) {
        const char quote = word.front() == '"' ? '\'' : '"';
        const std::size_t end = std::min(word.find(quote), word.size());
        text.append(1, quote).append(word.substr(0, end)).append(1, quote);
        word.remove_prefix(end);
    }
    return text;
}

std::string admUpperOutsideQuotes(std::string_view text) {
    std::string upper(text);
    char quote = 0;
    for (char& c : upper) {
        if (quote != 0)
            quote = c == quote ? '\0' : quote;
        else if (isQuote(c))
            quote = c;
        else
            c = asciiUpper(c);
    }
    return upper;
}

bool isKeyword(std::string_view word, std::string_view keyword, std::size_t least) {
    return word.size() >= least && keyword.starts_with(admUpperOutsideQuotes(word));
}

std::string withoutPasswords(std::string_view command) {
    std::string shown;
    bool goesOn = false;  // a password whose blanks stand in no quotes
    while (!command.empty()) {
        // A word, with all that its quotes hold together.
        std::size_t end = 0, equals = command.npos;
        for (; end < command.size() && !isBlank(command[end]); ++end) {
            if (command[end] == '=' && equals == command.npos) equals = end;
            if (isQuote(command[end]))
                end = std::min(command.find(command[end], end + 1), command.size() - 1);
        }
        const std::size_t first = std::min(command.find_first_not_of("-\"'"), command.size() - 1);
        const bool hidden = equals != command.npos && (command[first] == 'p' || command[first] == 'P');
        const bool isOption = equals != command.npos && isAdminOption(command.substr(0, equals));
        goesOn = goesOn && !hidden && !isOption;
        const std::size_t next = std::min(command.find_first_not_of(" \t\n\v\f\r", end), command.size());
        if (!goesOn) {
            shown += command.substr(0, hidden ? equals + 1 : end);
            if (hidden) shown += "****";
            shown += command.substr(end, next - end);
        }
        goesOn |= hidden && !isQuote(command[std::min(equals + 1, command.size() - 1)]);
        command.remove_prefix(next);
    }
    return shown;
}

}  // namespace zar
