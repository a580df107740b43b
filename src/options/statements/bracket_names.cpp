/*
 * Decides whether brackets in a pattern form a class of letters or belong to a name such as
 * "notes[1].txt". mxReadBrackets settles it for a pattern as written, from the letters in the
 * brackets, from what lies on the disk and from names noted before. Where a line has gone into the
 * lists with both readings, tied together by partOf, mxTakeStoredNames drops the class reading
 * once the name is known to be stored, and mxIsMeant judges a single object. Names found to be
 * meant are noted with noteMeantName, which later readings ask through wasMeantAsName.
 */
#include "options/statements/bracket_names.h"

#include <algorithm>
#include <cstdint>
#include <set>
#include <vector>

#include "options/statements/include_exclude.h"
#include "options/statements/patterns.h"
#include "options/table/option_text.h"
#include "platform/files/files.h"
#include "platform/names/meant_names.h"
#include "platform/text/letters.h"
#include "system/paths/directory_listing.h"

namespace zar {
namespace {

// Files and folders both count. A path whose attributes cannot be read is taken as not being here.
bool isHere(const std::u16string& path) {
    return GetFileAttributesW(path.c_str()) != INVALID_FILE_ATTRIBUTES;
}

// "\\name" each.
std::vector<std::u16string> namesIn(const std::u16string& folder, std::u16string_view pattern) {
    // The result of the listing is dropped, so a folder that cannot be listed looks like an empty
    // one.
    std::vector<std::u16string> names;
    (void)psFileEnumEntries(folder, pattern, Subdirectories::no, EntryKinds::all,
                            [&](std::u16string_view path, std::uint64_t, FILETIME, bool) -> Rc {
                                names.emplace_back(path.substr(path.rfind(u'\\')));
                                return {};
                            });
    return names;
}

bool fitsSomeNameIn(const std::u16string& folder, std::u16string_view level) {
    mxCompiledPattern pattern;
    if (mxCompile(u'\\' + std::u16string(level), pattern).failed()) return true;  // which is told elsewhere
    return std::ranges::any_of(namesIn(folder, u"*"), [&](const std::u16string& name) {
        // The names come with their backslash and the level was compiled with one, so a drive in
        // front is enough to make a full path to match.
        return mxMatch(pattern, u"C:" + name, matchCase());
    });
}

bool hasClass(std::u16string_view pattern) {
    // Quoting changes nothing where each bracket is quoted already, so a difference means that an
    // unquoted one is left.
    return mxQuoteBrackets(pattern) != pattern;
}

// As far as it is one path, up to the last bracket in it; empty when there is none.
std::u16string nameIn(std::u16string_view pattern) {
    if (pattern.substr(1, 2) != u":\\" || hasClass(pattern)) return {};
    // Ends at the first wildcard or "..." level. "C:\music\x[[]1]\*.mp3" gives "C:\music\x[1]"; if
    // the wildcard is in the same level as the bracket, there is no single name and the result is
    // empty.
    const std::size_t end =
        std::min({pattern.find(u'*'), pattern.find(u'?'), pattern.find(u"\\...\\"), pattern.size()});
    const std::size_t bracket = pattern.substr(0, end).rfind(u"[[]");
    if (bracket == pattern.npos) return {};
    const std::size_t level = std::min(pattern.find(u'\\', bracket), pattern.size());
    return level > end ? std::u16string() : mxUnquoteBrackets(pattern.substr(0, level));
}

// "notes[1].txt", "Music [FLAC]" and "[2025] taxes" are names, wherever they lie: a class of one letter needs
// no brackets, none has a letter twice, and none stands by itself like a word, most likely.
enum class Meant : std::uint8_t { aClass, likelyAName, aName };

Meant meantBy(std::u16string_view before, std::u16string_view inside, std::u16string_view behind) {
    if (inside.empty()) return Meant::aClass;
    // "[1]" is a name, but "[*]" and "[?]" stay classes. So does "[[]", the quoted form of a
    // bracket, which must not be quoted a second time.
    if (inside.size() == 1)
        return inside[0] > 0x7F || isAsciiLetterOrDigit(inside[0]) ? Meant::aName : Meant::aClass;
    bool hasRange = false;
    for (std::size_t at = 0; at < inside.size(); ++at) {
        // A letter that comes twice settles it: "[2025]" has two of "2". Only a rising range
        // counts as one, so "a-z" does and "z-a" does not.
        if (inside[at] != u'-' && inside.find(inside[at], at + 1) != inside.npos) return Meant::aName;
        hasRange |= at > 0 && at + 1 < inside.size() && inside[at] == u'-' && inside[at - 1] < inside[at + 1];
    }
    // Without a separator find_last_of gives npos, and npos + 1 is 0, so brackets at the very
    // start count as the beginning of a word.
    const bool begins = before.find_last_of(u" /\\") + 1 == before.size();
    const bool ends = behind.empty() || behind.find_first_of(u" /\\") == 0 ||
                      (behind.starts_with(u'.') && before.ends_with(u' '));
    return !hasRange && begins && ends ? Meant::likelyAName : Meant::aClass;
}

std::u16string quoteWords(std::u16string_view typed, bool& mayBeClass) {
    std::u16string text;
    for (std::size_t at = 0; at < typed.size();) {
        const std::size_t begin = typed.find(u'[', at);
        // Skips the first character inside, so a "]" there belongs to the class. Without a closing
        // bracket the rest is copied as typed.
        const std::size_t end = begin == typed.npos ? begin : typed.find(u']', begin + 2);
        if (end == typed.npos) return text.append(typed.substr(at));
        const std::u16string_view all = typed.substr(begin, end + 1 - begin);
        text += typed.substr(at, begin - at);
        const Meant meant =
            meantBy(typed.substr(0, begin), all.substr(1, all.size() - 2), typed.substr(end + 1));
        // Only ever raised, never cleared, so one doubtful pair marks the whole pattern.
        mayBeClass |= meant == Meant::likelyAName;
        text += meant == Meant::aClass ? std::u16string(all) : mxQuoteBrackets(all);
        at = end + 1;
    }
    return text;
}

// The last name in a pattern without classes; empty when it is none.
std::u16string lastName(const mxCompiledPattern& pattern) {
    std::u16string name = mxDisplayPattern(pattern);
    name.erase(0, name.rfind(u'\\') + 1);
    return hasClass(name) || name.find_first_of(u"*?") != name.npos ? std::u16string()
                                                                    : mxUnquoteBrackets(name);
}

template <class Entry>
bool isMeantIn(const StatementList<Entry>& all, const Entry& entry, std::u16string_view object) {
    const std::u16string& code = entry.pattern.code;
    const bool isPlain = code.find(mxCompiledPattern::MXOP_CLASS) == code.npos;
    // A pattern that neither has a class nor belongs to such a line leaves no doubt, so the entry
    // holds.
    if (isPlain && entry.partOf.empty()) return true;
    const std::u16string line = isPlain ? entry.partOf : mxDisplayPattern(entry.pattern);
    if (!hasClass(line)) return true;
    // Such a line has a second pattern, with its brackets as letters.
    std::u16string written;
    for (const Entry& one : all)
        if (written.empty() && one.partOf == line) written = lastName(one.pattern);
    const std::size_t last = object.rfind(u'\\') + 1;
    // For "x[ab].txt" the object "xa.txt" fits the class. If a file "x[ab].txt" lies beside it,
    // the line meant that one and the result for "xa.txt" is false. Without such a file the class
    // reading stands.
    const bool isIt = object.substr(last) == written;
    if (written.empty() || (!isIt && !isHere(std::u16string(object.substr(0, last)) + written))) return true;
    noteMeantName(written);
    return isIt;
}

}  // namespace

bool mxTakeStoredNames(ieListAnchor& statements,
                       const std::function<bool(const std::u16string& path)>& isStored) {
    std::set<std::u16string> texts;  // of lines that mean a name
    const auto look = [&](const auto& entry) {
        // Only entries made from a line with a class are asked about, by their reading with
        // brackets as letters. Once a line is settled, isStored is not called for it again.
        const std::u16string name =
            hasClass(entry.partOf) ? nameIn(mxDisplayPattern(entry.pattern)) : std::u16string();
        if (!name.empty() && !texts.contains(entry.partOf) && isStored(name)) texts.insert(entry.partOf);
    };
    std::ranges::for_each(statements.fileList, look);
    std::ranges::for_each(statements.dirList, look);
    // Picks the class reading of a settled line. Such an entry may have no partOf, and then its
    // own pattern is the text of the line.
    const auto isOther = [&](const auto& entry) {
        const std::u16string pattern = mxDisplayPattern(entry.pattern);
        return hasClass(pattern) && texts.contains(entry.partOf.empty() ? pattern : entry.partOf);
    };
    if (texts.empty()) return false;
    // Entries for encryption keep both readings, so this step does not change which files are
    // enciphered.
    statements.fileList.removeIf(
        [&](const ieEntry& entry) { return entry.kind != IeKind::encryption && isOther(entry); });
    statements.dirList.removeIf(isOther);
    return true;
}

bool mxIsMeant(const ieListAnchor& statements, const ieEntry& entry, std::u16string_view object) {
    // Only exclusions are put to the test, apart from those for restore and archive. Other entries
    // hold for whatever their pattern matches.
    const bool leavesOut =
        entry.mode == IeMode::exclude && entry.kind != IeKind::restore && entry.kind != IeKind::archive;
    return !leavesOut || isMeantIn(statements.fileList, entry, object);
}

bool mxIsMeant(const ieListAnchor& statements, const ieDirEntry& entry, std::u16string_view object) {
    return isMeantIn(statements.dirList, entry, object);
}

BracketReading mxReadBrackets(std::u16string_view written) {
    BracketReading reading;
    reading.pattern = quoteWords(written, reading.mayBeClass);
    // Measured in the new text and not in the written one, since quoting may have made the levels
    // in front longer.
    const std::size_t last = reading.pattern.find_last_of(u"/\\") + 1;
    if (const std::u16string_view name = written.substr(written.find_last_of(u"/\\") + 1);
        hasClass(reading.pattern.substr(last)) && wasMeantAsName(name)) {
        noteMeantName(name);  // as below
        reading.pattern.replace(last, reading.pattern.npos, mxQuoteBrackets(name));
        // The name was recognized without its folder, so a doubt remains, which the walk below can
        // remove.
        reading.mayBeClass = true;
    }
    const std::u16string typed = reading.pattern;
    const bool isLinux = optIsLinuxPath(typed);
    const bool isPath = isLinux || (typed.size() > 3 && typed.substr(1).starts_with(u":\\"));
    // Without a full path, or without a bracket in it, there is nothing to look up on the disk,
    // and the reading by letters is final.
    if (!isPath || typed.find(u'[') == typed.npos) return reading;
    const char16_t separator = isLinux ? u'/' : u'\\';
    reading.pattern.clear();
    std::u16string folder;  // as far as each level is one name
    // Each level keeps its separator in front: "C:\a\x[1]" is taken as "C:", "\a" and "\x[1]". The
    // folder grows only by levels that are single names, with their quotes removed.
    for (std::size_t at = 0; at < typed.size();) {
        const std::size_t end = std::min(typed.find(separator, at + 1), typed.size());
        const std::u16string_view level = std::u16string_view(typed).substr(at, end - at);
        const std::u16string_view name = level.substr(level.starts_with(separator));
        at = end;
        const bool hasBracket = mxQuoteBrackets(name) != name;
        const std::u16string in = optTypedPath(folder + separator);
        if (name.find_first_of(u"*?") != name.npos) {
            // A level with a wildcard gets its brackets quoted if the listing finds entries for
            // it. The walk ends here in either case, as no single folder follows.
            const bool isOfNames = hasBracket && !namesIn(in, name).empty();
            reading.pattern += isOfNames ? mxQuoteBrackets(level) : level;
        } else if (hasBracket) {
            const std::u16string path = optTypedPath(folder + std::u16string(level));
            if (isHere(path) || wasMeantAsName(path)) {
                noteMeantName(path);  // anew: as long as the line is there it keeps its meaning
                reading.pattern += mxQuoteBrackets(level);
                folder += level;
                continue;
            }
            // Said only when the folder itself is here; otherwise nothing is known about the names
            // in it.
            reading.fitsNothing = isHere(in) && !fitsSomeNameIn(in, name);
            reading.pattern += level;
        } else {
            reading.pattern += level;
            if (name != u"...") {
                folder += mxUnquoteBrackets(level);
                // A level that was quoted on likelihood alone is checked against the disk. If the
                // name is found, the doubt is gone; if only its folder is here, isNoName is set.
                if (!reading.mayBeClass || level.find(u'[') == level.npos) continue;
                const std::u16string path = optTypedPath(folder);
                if (isHere(path) || wasMeantAsName(path)) {
                    noteMeantName(path);
                    reading.mayBeClass = false;
                } else {
                    reading.isNoName |= isHere(in);
                }
                continue;
            }
        }
        // Reached from a wildcard, a class or "...". What follows cannot be looked up and is taken
        // over as quoteWords left it.
        reading.pattern += typed.substr(at);
        return reading;
    }
    return reading;
}

}  // namespace zar
