#include "vm/guest/guest_commands.h"

#include <algorithm>

namespace zar {

std::string guestCommand(std::initializer_list<std::string_view> words) {
    std::string command;
    for (const std::string_view word : words) {
        if (word.empty()) continue;
        const bool isName = word.find_first_of("<>") == word.npos;
        const bool needsQuotes = isName && word.find_first_of(" &()[]{}^=;!'+,`~@") != word.npos;
        if (!command.empty()) command += ' ';
        needsQuotes ? ((command += '"') += word) += '"' : command += word;
    }
    return command;
}

// The shell takes the first and the last quote away where there are more than two.
std::string cmdParameters(std::initializer_list<std::string_view> words) {
    const std::string command = guestCommand(words);
    return command.find('"') == command.npos ? "/c " + command : "/c \"" + command + '"';
}

bool isGuestFolder(std::string_view text) {
    return !text.empty() && std::ranges::none_of(text, [](char c) {
        return static_cast<unsigned char>(c) < ' ' ||
               std::string_view("\"%<>|*?").find(c) != std::string_view::npos;
    });
}

}  // namespace zar
