/*
 * Prepares file-space names, paths and foreign text for output, and compares file-space names
 * without regard to case. The functions share no state. Those that return a view point into the
 * caller's text, while those that change something return a new string. withoutControls works on
 * UTF-16, where one unit can be replaced by one question mark, and converts back at the end.
 */
#include "base/text/display_names.h"

#include <algorithm>

#include "base/text/strings.h"
#include "platform/text/text.h"

namespace zar {
namespace {

// The top six bits tell the halves of a surrogate pair apart: 0xD83D masked gives 0xD800, a first
// half.
constexpr bool isHigh(char16_t unit) {
    return (unit & 0xFC00) == 0xD800;
}
constexpr bool isLow(char16_t unit) {
    return (unit & 0xFC00) == 0xDC00;
}

// Controls, ends of lines, what turns the direction of writing, and half letters.
constexpr bool steers(char16_t unit) {
    const auto isIn = [unit](char16_t first, char16_t last) { return unit >= first && unit <= last; };
    // The last range takes in both halves of a pair, so a caller has to step over whole pairs
    // before asking.
    return unit < u' ' || isIn(0x7F, 0x9F) || unit == 0x061C || isIn(0x200E, 0x200F) ||
           isIn(0x2028, 0x202E) || isIn(0x2066, 0x2069) || isIn(0xD800, 0xDFFF);
}

}  // namespace

int strStrCmpFS(std::u16string_view a, std::u16string_view b) {
    return StriCmp(a, b);
}

int strStrnCmpFS(std::u16string_view a, std::u16string_view b, std::size_t count) {
    // Only the first name is cut. A second name longer than count therefore does not match: "c:\"
    // against two units of "C:\data" is unequal.
    return StriCmp(a.substr(0, count), b);
}

int strCmpByCase(std::u16string_view a, std::u16string_view b, bool caseSensitive) {
    return caseSensitive ? StrCmp(a, b) : StriCmp(a, b);
}

std::u16string_view strFsDisplayName(std::u16string_view fs, std::u16string_view hl) {
    // A path that does not begin with a backslash keeps the ":" in front of it; an empty path does
    // not count as relative.
    const bool relative = !hl.empty() && hl.front() != u'\\';
    return fs == u":" && !relative ? std::u16string_view() : fs;
}

std::u16string utShortenPath(std::u16string_view path, std::size_t limit, char16_t anchor,
                             char16_t delimiter) {
    constexpr std::u16string_view gap = u"...";
    if (path.size() <= limit) return std::u16string(path);

    std::size_t headEnd = path.find(anchor);
    // The search begins at 1 so that a leading delimiter is not taken for the whole head:
    // "/first/second/name" keeps "/first/".
    if (headEnd == npos || headEnd == 0) headEnd = path.find(delimiter, 1);
    std::size_t tail = path.rfind(delimiter);
    // Without a middle to take out, the path comes back whole, even when it is over the limit.
    if (headEnd == npos || tail == npos || tail <= headEnd) return std::u16string(path);

    const std::u16string_view head = path.substr(0, headEnd + 1);
    // Moves the tail back one component at a time while head, gap and tail fit. For "[store]
    // folder/in/disk.vmdk" and 24, "/in/disk.vmdk" gives 7 + 3 + 13 = 23 and is taken. The last
    // component stays even if it alone is too long.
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
    // The size check keeps a single quote mark from counting as both the opening and the closing
    // one.
    const bool quoted = text.size() > 1 && text.front() == u'"' && text.back() == u'"';
    if (quoted || text.find_first_of(u" \t") == npos) return std::u16string(text);
    return u'"' + std::u16string(text) + u'"';
}

std::string withoutControls(std::string_view text, std::string_view keep, OddBytes odd) {
    // Bytes from 0x80 fail this test whether char is signed or not, so text beyond ASCII takes the
    // long way.
    const auto isPlain = [keep](char c) { return (c >= ' ' && c < 0x7F) || keep.find(c) != keep.npos; };
    if (std::ranges::all_of(text, isPlain)) return std::string(text);
    std::u16string shown = toUtf16(text);
    for (std::size_t i = 0; i < shown.size(); ++i) {
        const char16_t unit = shown[i];
        const bool isPair = isHigh(unit) && i + 1 < shown.size() && isLow(shown[i + 1]);
        // A byte that is no UTF-8 appears in the converted text as a lone second half in this
        // range.
        const bool isOdd = unit >= 0xDC80 && unit <= 0xDCFF;
        // Pairs come first, because the second half of a good pair may lie in the odd range too. A
        // unit is narrowed for the search in keep only when it is ASCII; otherwise 0x202A would
        // pass for "*".
        if (isPair)
            ++i;
        else if (isOdd && odd == OddBytes::kept)
            continue;
        else if (steers(unit) && (unit > 0x7F || keep.find(static_cast<char>(unit)) == keep.npos))
            shown[i] = u'?';
    }
    return toUtf8(shown);
}

}  // namespace zar
