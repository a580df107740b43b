#include "base/text/display_names.h"

#include "base/text/strings.h"

namespace zar {

int strStrCmpFS(std::u16string_view a, std::u16string_view b) {
    return StriCmp(a, b);
}

int strStrnCmpFS(std::u16string_view a, std::u16string_view b, std::size_t count) {
    return StriCmp(a.substr(0, count), b);
}

int strCmpByCase(std::u16string_view a, std::u16string_view b, bool caseSensitive) {
    return caseSensitive ? StrCmp(a, b) : StriCmp(a, b);
}

std::u16string_view strFsDisplayName(std::u16string_view fs, std::u16string_view hl) {
    const bool relative = !hl.empty() && hl.front() != u'\\';
    return fs == u":" && !relative ? std::u16string_view() : fs;
}

std::u16string utShortenPath(std::u16string_view path, std::size_t limit, char16_t anchor,
                             char16_t delimiter) {
    constexpr std::u16string_view gap = u"...";
    if (path.size() <= limit) return std::u16string(path);

    std::size_t headEnd = path.find(anchor);
    if (headEnd == npos || headEnd == 0) headEnd = path.find(delimiter, 1);
    std::size_t tail = path.rfind(delimiter);
    if (headEnd == npos || tail == npos || tail <= headEnd) return std::u16string(path);

    const std::u16string_view head = path.substr(0, headEnd + 1);
    while (true) {
        const std::size_t earlier = path.rfind(delimiter, tail - 1);
        if (earlier == npos || earlier <= headEnd) break;
        if (head.size() + gap.size() + path.size() - earlier > limit) break;
        tail = earlier;
    }
    std::u16string out(head);
    out += gap;
    out += path.substr(tail);
    return out;
}

std::u16string utQuoteIfBlank(std::u16string_view text) {
    const bool quoted = text.size() > 1 && text.front() == u'"' && text.back() == u'"';
    if (quoted || text.find_first_of(u" \t") == npos) return std::u16string(text);
    return u'"' + std::u16string(text) + u'"';
}

std::string withoutControls(std::string_view text, std::string_view keep) {
    const auto byteAt = [&](std::size_t at) {
        return at < text.size() ? static_cast<unsigned char>(text[at]) : 0u;
    };
    std::string shown;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const unsigned byte = byteAt(i), next = byteAt(i + 1);
        const bool isWide = byte == 0xC2 && next >= 0x80 && next < 0xA0;  // from U+0080 to U+009F
        const bool isControl = isWide || byte < ' ' || byte == 0x7F;
        shown += isControl && keep.find(text[i]) == keep.npos ? '?' : text[i];
        i += isWide;
    }
    return shown;
}

}  // namespace zar
