/*
 * Reads and changes settings files made of [section] heads and key=value lines. Every call loads
 * the whole file into a Profile, finds the section and then, where one is asked for, the key, both
 * without regard to case. The write call changes single lines and puts the whole file back, so
 * comments and other entries keep their text and place. It holds one lock from the read to the
 * write; the reading calls take none.
 */
#include "platform/registry/profile.h"

#include <sys/stat.h>

#include <algorithm>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/errors.h"
#include "platform/machine.h"
#include "platform/names/path_map.h"
#include "platform/text/buffers.h"
#include "platform/text/letters.h"
#include "platform/text/parts.h"
#include "platform/text/text.h"

namespace zar {
namespace {

constexpr char16_t byteOrderMark = 0xFEFF;

std::u16string_view trim(std::u16string_view text) {
    // The line feed is not among them, as the text is already split into lines.
    const auto blank = [](char16_t unit) { return unit == u' ' || unit == u'\t' || unit == u'\r'; };
    while (!text.empty() && blank(text.front())) text.remove_prefix(1);
    while (!text.empty() && blank(text.back())) text.remove_suffix(1);
    return text;
}

// The lines of a profile file, kept as they are except where something is written.
class Profile {
public:
    // A file that does not exist has no lines.
    DWORD read(const WCHAR* file) {
        const LinuxPath path(file);
        if (path.error()) return path.error();
        std::string bytes;
        const DWORD error = readWholeFile(path.c_str(), bytes);
        // A missing file passes as an empty one, which lets the write call create it.
        if (error && error != ERROR_FILE_NOT_FOUND) return error;
        std::u16string text;
        // These two bytes mark little-endian UTF-16. The answer is kept so that write uses the
        // same encoding again.
        wide_ = bytes.starts_with("\xFF\xFE");
        if (wide_) {
            // Starts behind the mark and joins two bytes, the low one first: 16 04 gives 0x0416.
            // An odd byte at the end is dropped.
            for (std::size_t i = 2; i + 1 < bytes.size(); i += 2)
                text += static_cast<char16_t>(static_cast<unsigned char>(bytes[i]) |
                                              static_cast<unsigned char>(bytes[i + 1]) << 8);
        } else {
            text = toUtf16(bytes);
            // Left in place, the mark would stand before the first line's bracket and hide that
            // section's head.
            if (text.starts_with(byteOrderMark)) text.erase(0, 1);
        }
        for (std::u16string_view rest = text; !rest.empty();) {
            std::u16string_view line = takePart(rest, u'\n');
            // Takes both kinds of line ending; write then ends every line with \r\n.
            if (line.ends_with(u'\r')) line.remove_suffix(1);
            lines_.emplace_back(line);
        }
        return 0;
    }

    DWORD write(const WCHAR* file) const {
        std::u16string text;
        for (const std::u16string& line : lines_) text += line + u"\r\n";
        std::string bytes;
        if (wide_) {
            for (const char16_t unit : byteOrderMark + text) {
                // The cast keeps the low byte, so the mark 0xFEFF goes out as FF FE, which read
                // looks for.
                bytes += static_cast<char>(unit);
                bytes += static_cast<char>(unit >> 8);
            }
        } else {
            bytes = toUtf8(text);
        }
        const LinuxPath path(file);
        struct stat facts;
        // A file that exists keeps its permission bits, the mask taking away the file type; a new
        // one gets 0644.
        const unsigned mode = stat(path.c_str(), &facts) == 0 ? facts.st_mode & 07777 : 0644;
        return path.error() ? path.error() : replaceFile(path.c_str(), bytes, mode);
    }

    // Lines from begin up to end.
    struct Range {
        // Indexes into the lines, so adding or removing lines makes them stale. Equal ones mean an
        // empty section.
        std::size_t begin, end;
    };

    // The lines behind a section's head, up to the next head.
    std::optional<Range> section(std::u16string_view name) const {
        // The first section of that name counts; a later one with the same name is not seen.
        const std::u16string wanted = folded(name);
        std::size_t begin = 0;
        while (begin < lines_.size() && folded(headOf(lines_[begin])) != wanted) ++begin;
        if (begin == lines_.size()) return std::nullopt;
        // The range starts behind the head, so begin is at least 1 and the head is the line at
        // begin - 1, which the write call relies on.
        std::size_t end = ++begin;
        while (end < lines_.size() && !trim(lines_[end]).starts_with(u'[')) ++end;
        return Range{begin, end};
    }

    // The key's line in a section, or the section's end.
    std::size_t key(std::u16string_view name, Range section) const {
        const std::u16string wanted = folded(trim(name));
        while (section.begin < section.end && folded(keyOf(lines_[section.begin])) != wanted) ++section.begin;
        return section.begin;
    }

    std::vector<std::u16string>& lines() { return lines_; }

    // A line without an equals sign counts as an entry too: it is listed with its section, though
    // no key name finds it.
    static bool isEntry(std::u16string_view line) {
        line = trim(line);
        return !line.empty() && line.front() != u';';
    }

private:
    static std::u16string_view headOf(std::u16string_view line) {
        line = trim(line);
        const std::size_t end = line.find(u']');
        // Blanks inside the brackets and text behind them do not count: "[ Main ] x" gives Main.
        return line.starts_with(u'[') && end != std::u16string_view::npos ? trim(line.substr(1, end - 1))
                                                                          : std::u16string_view();
    }
    static std::u16string_view keyOf(std::u16string_view line) {
        // The first equals sign divides the line: in "a=b=c" the key is a and the value b=c.
        const std::size_t equals = line.find(u'=');
        return isEntry(line) && equals != std::u16string_view::npos ? trim(line.substr(0, equals))
                                                                    : std::u16string_view();
    }

    std::vector<std::u16string> lines_;
    // Stays false for a file that does not exist yet, so new files are written in UTF-8.
    bool wide_ = false;
};

std::mutex& writing() {
    // Made at the first call, which C++ guards when several threads arrive at once. It orders the
    // writers of this process only.
    static std::mutex mutex;
    return mutex;
}

}  // namespace
}  // namespace zar

using zar::Profile;
using zar::trim;

DWORD GetPrivateProfileSectionW(const WCHAR* section, WCHAR* buffer, DWORD size, const WCHAR* file) {
    // The shortest answer is two zeros, so a smaller buffer is left untouched.
    if (size < 2) return 0;
    buffer[0] = buffer[1] = 0;
    Profile profile;
    if (const DWORD error = profile.read(file)) return SetLastError(error), 0;
    const auto range = profile.section(section);
    if (!range) return SetLastError(ERROR_FILE_NOT_FOUND), 0;
    std::u16string entries;
    for (std::size_t i = range->begin; i < range->end; ++i) {
        if (!Profile::isEntry(profile.lines()[i])) continue;
        entries += trim(profile.lines()[i]);
        entries += u'\0';
    }
    // One unit is kept for the zero that ends the list. The entries "a=1" and "b=22" take 9 units
    // with their own zeros: a size of 10 holds them, while 9 cuts them to 7 units, adds two zeros
    // and returns 7.
    const bool cut = entries.size() > size - 1;
    if (cut) entries.resize(size - 2);
    std::copy(entries.begin(), entries.end(), buffer);
    // A cut takes away the last entry's own zero, so two are written then.
    std::fill_n(buffer + entries.size(), cut ? 2 : 1, u'\0');
    return static_cast<DWORD>(entries.size());
}

DWORD GetPrivateProfileStringW(const WCHAR* section, const WCHAR* key, const WCHAR* otherwise, WCHAR* buffer,
                               DWORD size, const WCHAR* file) {
    if (size == 0) return 0;
    Profile profile;
    // Stands when the file cannot be read or has no such section or key.
    std::u16string_view value = otherwise ? otherwise : u"";
    if (profile.read(file) == 0) {
        const auto range = profile.section(section);
        const std::size_t at = range ? profile.key(key, *range) : 0;
        if (range && at < range->end) {
            // A view into the profile's lines, valid while those stay unchanged.
            value = profile.lines()[at];
            value = trim(value.substr(value.find(u'=') + 1));
            // Takes off one pair of equal quotes: "'x'" becomes 'x'. A lone quote is shorter than
            // two units and stays.
            const bool quoted = value.size() >= 2 && value.front() == value.back() &&
                                (value.front() == u'"' || value.front() == u'\'');
            if (quoted) value = value.substr(1, value.size() - 2);
        }
    }
    // Leaves room for the ending zero. The size is not 0 here, so the subtraction cannot wrap.
    value = value.substr(0, size - 1);
    return zar::giveText(value, buffer, size);
}

BOOL WritePrivateProfileStringW(const WCHAR* section, const WCHAR* key, const WCHAR* value,
                                const WCHAR* file) {
    // Held until the file is written; otherwise two writers could start from the same text and one
    // would undo the other's change.
    const std::lock_guard lock(zar::writing());
    Profile profile;
    if (const DWORD error = profile.read(file)) return zar::failWith(error);
    auto& lines = profile.lines();
    const auto place = [&lines](std::size_t at) { return lines.begin() + static_cast<std::ptrdiff_t>(at); };
    auto range = profile.section(section);
    if (!key) {
        // A null key removes the section with its head, which is the line before begin.
        if (range) lines.erase(place(range->begin - 1), place(range->end));
    } else {
        if (!range) {
            lines.push_back(u"[" + std::u16string(section) + u"]");
            // Both ends lie behind the new head, at the end of the file, so the key is not found
            // and its line goes there.
            range = {lines.size(), lines.size()};
        }
        const std::size_t at = profile.key(key, *range);
        // The line is built anew from the caller's key, so the old spelling and blanks around the
        // equals sign are not kept.
        const std::u16string line = std::u16string(key) + u"=" + (value ? value : u"");
        if (at < range->end && value) {
            lines[at] = line;
        } else if (at < range->end) {
            lines.erase(place(at));
        } else if (value) {
            // Blank lines before the next section stay there.
            while (range->end > range->begin && trim(lines[range->end - 1]).empty()) --range->end;
            // With "[a]", "x=1", a blank line and "[b]", the range 1 up to 3 shrinks to 2, and the
            // new entry goes right behind "x=1".
            lines.insert(place(range->end), line);
        }
    }
    const DWORD error = profile.write(file);
    return error ? zar::failWith(error) : TRUE;
}
