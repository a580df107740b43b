#include "admin/text_lines.h"

#include <algorithm>

namespace zar {

std::size_t characterSize(std::string_view text) {
    const auto first = static_cast<unsigned char>(text.front());
    const std::size_t size = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : first >= 0xC0 ? 2 : 1;
    const std::string_view rest = text.substr(1, size - 1);
    const bool whole =
        rest.size() == size - 1 && std::ranges::all_of(rest, [](char c) { return (c & 0xC0) == 0x80; });
    return whole ? size : 1;
}

std::size_t characters(std::string_view text) {
    std::size_t count = 0;
    for (; !text.empty(); ++count) text.remove_prefix(characterSize(text));
    return count;
}

std::optional<std::string> TextLines::next(std::size_t width) {
    if (atEnd()) return std::nullopt;
    width = std::max<std::size_t>(width, 1);
    struct Mark {
        std::size_t line = 0, text = 0, count = 0;  // how far the line and the text are
    };
    std::string line;
    Mark now{0, at_, 0}, blank, before;
    const std::string_view text = text_;
    while (now.count < width && now.text < text.size()) {
        if (text[now.text] == '~') {
            at_ = now.text + 1;
            return line + '\n';
        }
        const bool escaped = text.substr(now.text).starts_with("\\~");
        const std::size_t size = escaped ? 1 : characterSize(text.substr(now.text));
        before = now;
        now.text += escaped;
        line += text.substr(now.text, size);
        now = {line.size(), now.text + size, now.count + 1};
        if (text[now.text - 1] == ' ') blank = now;
    }
    at_ = now.text;
    if (atEnd()) return line;
    if (text[at_] == '~') {  // what fits to the last character needs no line more
        ++at_;
        return line + '\n';
    }
    if (text[at_] == ' ') {
        ++at_;
        return line;
    }
    if (blank.count > 0 && blank.count * 2 >= width) {
        line.resize(blank.line);
        at_ = blank.text;
    } else if (now.count > 1) {
        line.resize(before.line);
        line += '-';
        at_ = before.text;
    }
    return line;
}

std::string uncut(std::string_view text) {
    std::string whole;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const bool escaped = text.substr(at).starts_with("\\~");
        at += escaped;
        whole += text[at] == '~' && !escaped ? '\n' : text[at];
    }
    return whole;
}

}  // namespace zar
