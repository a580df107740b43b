// Names in the network, taken apart.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace zar {

// "\\server\share\rest" taken apart; the rest begins with a backslash or is empty.
struct UncParts {
    std::u16string_view server;
    std::u16string_view share;
    std::u16string_view rest;
};
std::optional<UncParts> splitUncName(std::u16string_view name);

// 'C' for "c$", the administrative share of a drive; 0 for any other share.
char16_t driveOfShare(std::u16string_view share);

// "D:\x" for "\\pc1\d$\x", whoever "pc1" is; any other name as it is.
std::u16string pathOnDrive(std::u16string_view name);

}  // namespace zar
