// Cuts a text of the server into lines: after the last blank that fits, or else in a word, with "-".
// "~" in it ends a line, "\~" is that character.
//
//     TextLines lines(text);
//     while (const auto line = lines.next(width)) …   // "\n" at its end: there the text wanted one
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace zar {

// How many bytes the first character of a text has; a byte that begins none is one by itself.
std::size_t characterSize(std::string_view text);
std::size_t characters(std::string_view text);

class TextLines {
public:
    TextLines() = default;
    explicit TextLines(std::string text) : text_(std::move(text)) {}

    // At most so many characters, and always one at least. Nothing at the end.
    std::optional<std::string> next(std::size_t width);
    bool atEnd() const { return at_ >= text_.size(); }

private:
    std::string text_;
    std::size_t at_ = 0;
};

// The whole text with its line ends, however long the lines are.
std::string uncut(std::string_view text);

}  // namespace zar
