/*
 * Loads a text file whole and hands out its lines as UTF-16. A file in UTF-16 is converted when it
 * is opened; other text stays as bytes and is converted some lines at a time when the reader runs
 * out. Lines are views into the converted text, so the next conversion invalidates them.
 */
#include "base/files/config_lines.h"

#include <algorithm>

#include "base/files/whole_file.h"
#include "base/text/strings.h"
#include "base/text/words.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

// An odd byte at the end is dropped.
std::u16string fromUtf16(std::string_view bytes, bool bigEndian) {
    std::u16string text;
    text.reserve(bytes.size() / 2);
    for (; bytes.size() >= 2; bytes.remove_prefix(2)) {
        const auto first = static_cast<unsigned char>(bytes[0]),
                   second = static_cast<unsigned char>(bytes[1]);
        text += static_cast<char16_t>(bigEndian ? first << 8 | second : second << 8 | first);
    }
    return text;
}

}  // namespace

Rc ConfigFile::open(std::u16string_view path, Ends ends, std::uint64_t most) {
    *this = {};
    if (const Rc rc = psReadTextOfPeople(path, bytes_, most); rc.failed()) return rc;
    const std::string_view all = bytes_;
    // The byte order mark decides. The bytes are cleared afterwards, which tells the other methods
    // that the converted text is complete.
    if (all.starts_with("\xFF\xFE") || all.starts_with("\xFE\xFF")) {
        text_ = fromUtf16(all.substr(2), all[0] == '\xFE');
        bytes_.clear();
    } else if (ends == Ends::linesOrZeros && all.find('\0') != npos) {
        // A single zero anywhere makes zeros the only line ends, so line feeds then belong to the
        // lines.
        end_ = '\0';
    }
    rewind();
    return {};
}

void ConfigFile::rewind() {
    // With bytes left, the text is only a portion that can be made again. Without them it is the
    // sole copy and must stay.
    if (!bytes_.empty()) text_.clear();
    bytesAt_ = bytes_.starts_with("\xEF\xBB\xBF") ? 3 : 0;
    position_ = 0;
    lineNumber_ = 0;
}

// A few lines at a time: they stay in the cache while they are read.
bool ConfigFile::convertMore() {
    constexpr std::size_t usual = 16384;
    const std::string_view left = std::string_view(bytes_).substr(bytesAt_);
    if (left.empty()) return false;
    // Cuts after the last line end within the usual size, so that no line is split. A longer line
    // is taken up to its own end, and a last one without an end up to the end of the file.
    std::size_t end = left.size() > usual ? left.rfind(end_, usual) : npos;
    if (end == npos) end = left.find(end_, usual);
    const std::string_view lines = left.substr(0, end == npos ? npos : end + 1);
    text_ = toUtf16(lines);
    position_ = 0;
    bytesAt_ += lines.size();
    return true;
}

std::optional<std::u16string_view> ConfigFile::nextLineAsItIs() {
    if (position_ >= text_.size() && !convertMore()) return std::nullopt;
    const std::size_t end = std::min(StrFindAscii(text_, end_, position_), text_.size());
    const std::u16string_view line = std::u16string_view(text_).substr(position_, end - position_);
    // This may pass the end of the text by one when the last line has no end, hence the comparison
    // with >= above.
    position_ = end + 1;
    ++lineNumber_;
    return line;
}

std::optional<std::u16string_view> ConfigFile::nextLine() {
    while (const auto next = nextLineAsItIs()) {
        std::u16string_view line = *next;
        if (line.ends_with(u'\r')) line.remove_suffix(1);
        const auto isText = [](char16_t unit) { return (unit > u' ' && unit < 0x7F) || !CharIsSpace(unit); };
        // The first character that is not blank decides: an indented "# old" is skipped too, while
        // an indented name comes back with its blanks.
        const auto first = std::ranges::find_if(line, isText);
        if (first != line.end() && *first != u'*' && *first != u'#') return line;
    }
    return std::nullopt;
}

}  // namespace zar
