/*
 * Reads names from a list, one entry for each call of next(), either from a file or from paths
 * handed over at construction. For a file, the options in force at construction decide how a line
 * is read: nextName() passes over blank lines and comments unless lines are taken literally, and
 * read() turns the line into a path or a code. A bad line is still an entry, so the caller can
 * report it and go on. What was noticed on the way, such as patterns, whole folders and comment
 * lines that name real files, gathers in members until rewind() clears them.
 */
#include "system/paths/file_list.h"

#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/files/files.h"
#include "base/text/words.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"

namespace zar {
namespace {

constexpr std::size_t longestEntry = 6512;

// The name on a line. Quotes around it are not part of it; a name with blanks needs none.
Rc nameOf(std::u16string_view line, std::u16string& name) {
    // For a line of blanks the search gives npos, and min() turns that into the whole length.
    line.remove_prefix(std::min(line.find_first_not_of(u" \t"), line.size()));
    std::u16string_view rest = line, word;
    const Rc rc = StrGetQuotedToken(rest, word);
    if (rc.failed()) return rc == rc::tokenTooLong ? rc::pathTooLong : rc;
    const bool quoted = line.starts_with(u'"') || line.starts_with(u'\'');
    const bool goesOn = rest.find_first_not_of(u" \t") != rest.npos;
    // For "/c d e" the token is "/c" and more follows, so the whole line counts, without the
    // blanks at its end. After a closing quote the rest of the line is dropped.
    name = quoted || !goesOn ? word : line.substr(0, line.find_last_not_of(u" \t") + 1);
    return {};
}

}  // namespace

FileList::FileList(ToPath toPath)
    : toPath_(toPath),
      quotesAreLiteral_(optGetCurrentOptions()->quotesAreLiteral),
      allIsLiteral_(optGetCurrentOptions()->wildcardsAreLiteral) {}

FileList::FileList(std::vector<std::u16string> paths)
    : toPath_(nullptr), paths_(std::move(paths)), quotesAreLiteral_(true), allIsLiteral_(true) {}

Rc FileList::open(std::u16string_view path) {
    count_ = 0;
    return file_.open(path, ConfigFile::Ends::linesOrZeros);
}

void FileList::rewind() {
    // Paths handed over have no file behind them; for these the count alone is the position.
    if (paths_.empty()) file_.rewind();
    count_ = 0;
    hasPatterns_ = hasWholeFolders_ = false;
    leftOut_.clear();
    comments_.clear();
}

std::optional<FileList::Entry> FileList::next() {
    // Known paths go out as they are, so toPath_, which is null for them, isn't called.
    if (!paths_.empty()) {
        if (count_ == paths_.size()) return std::nullopt;
        const std::u16string& path = paths_[count_++];
        return Entry{path, path, {}};
    }
    std::optional<std::u16string_view> line = takesAll() ? file_.nextLineAsItIs() : nextName();
    while (line && line->empty()) line = file_.nextLineAsItIs();
    if (!line) return std::nullopt;
    ++count_;
    Entry entry;
    entry.rc = read(*line, entry);
    return entry;
}

// Programs that write lists know of no comments.
std::optional<std::u16string_view> FileList::nextName() {
    while (auto line = file_.nextLineAsItIs()) {
        // Lists with "\r\n" at line ends would otherwise have names that end in a carriage return.
        if (line->ends_with(u'\r')) line->remove_suffix(1);
        const std::size_t begin = line->find_first_not_of(u" \t");
        if (begin == line->npos) continue;
        if (line->at(begin) != u'#' && line->at(begin) != u'*') return line;
        // One file that was mistaken for a comment is enough: after it, comment lines are neither
        // looked up nor collected.
        if (!leftOut_.empty()) continue;
        std::u16string path = toPath_(line->substr(begin));
        // Windows allows neither character in a file name. They are moved into the private-use
        // range, "*" from 0x2A to 0xF02A, before the name is looked up.
        for (char16_t& unit : path)
            if (unit == u'*' || unit == u'?') unit = static_cast<char16_t>(unit + 0xF000);
        constexpr std::size_t enough = 100;
        if (psFileExists(path))
            leftOut_ = *line;
        else if (comments_.size() < enough)
            comments_.push_back(std::move(path));
    }
    return std::nullopt;
}

Rc FileList::read(std::u16string_view line, Entry& entry) {
    // Set first, so that an entry refused for its quotes still shows its line, cut to the limit.
    // nameOf() writes the name only when it succeeds.
    entry.text = line.substr(0, longestEntry);
    if (quotesAreLiteral_ || takesAll())
        entry.text = line;
    else if (const Rc rc = nameOf(line, entry.text); rc.failed())
        return rc;
    // "$FILE" of a script, without its value: the folder that one is in would be meant.
    if (entry.text.empty()) {
        entry.text = line;
        return rc::notFound;
    }
    if (entry.text.size() > longestEntry) return rc::pathTooLong;
    entry.path = toPath_(entry.text);
    hasWholeFolders_ |= entry.path.ends_with(u'\\');
    // The path is searched and not the text, so toPath_ has a say in which wildcards are left. A
    // pattern keeps its path in the entry, though it is refused.
    if (entry.path.find_first_of(u"*?") == entry.path.npos) return {};
    hasPatterns_ = true;
    return rc::notFound;
}

}  // namespace zar
