/*
 * Turns a pattern into the words that the matcher runs through, and has the helpers that quote
 * patterns and show compiled ones as text. mxCompile picks a syntax, lets volumeOf find the drive
 * or share in front, and hands the result to a Compiler, which goes over the pattern from left to
 * right and appends words to a fixed array. There plainText takes the stretches of ordinary
 * characters and character takes what stopped them. Hints for the matcher are gathered while the
 * words are written, so the order of the steps matters. A Compiler is good for one run, since its
 * counters are not reset.
 */
#include <algorithm>
#include <array>
#include <utility>

#include "base/codes.h"
#include "base/text/strings.h"
#include "options/codes.h"
#include "options/statements/patterns.h"
#include "system/codes.h"
#include "system/paths/path_parsing.h"

namespace zar {
namespace {

using enum mxCompiledPattern::Operation;

constexpr mxMetaChars makeSyntax(std::uint32_t id, char16_t dirDelimiter, char16_t driveDelimiter,
                                 bool volumes) {
    return {.matchOne = u'?',
            .matchMany = u'*',
            .dirDelimiter = dirDelimiter,
            .driveDelimiter = driveDelimiter,
            .classOpen = u'[',
            .classRange = u'-',
            .classClose = u']',
            .classEscape = u'\\',
            .dirWildcardChar = u'.',
            .uncLead1 = u'\\',
            .uncLead2 = u'\\',
            .volumeSyntax = volumes,
            .syntaxId = id};
}
constexpr mxMetaChars windowsSyntax = makeSyntax(22, u'\\', u':', true);
constexpr mxMetaChars slashSyntax = makeSyntax(24, u'/', 0, false);

constexpr std::u16string_view quotedBracket = u"[[]";

struct CharRange {
    char16_t first, last;
};

// Leaves `at` on the bracket that closes the class.
Rc readClass(const mxMetaChars& set, std::u16string_view pattern, std::size_t& at,
             std::vector<CharRange>& ranges) {
    // Steps forward before it reads, so `at` starts on the opening bracket. An escape is skipped
    // and the character behind it taken as it is; false means that the pattern ended first.
    const auto take = [&](char16_t& unit) {
        if (++at >= pattern.size()) return false;
        if (pattern[at] == set.classEscape && ++at >= pattern.size()) return false;
        unit = pattern[at];
        return true;
    };
    // The drive delimiter is 0 in a syntax without drives, and a zero in the pattern must not
    // count as one.
    const auto isDelimiter = [&](char16_t unit) {
        return unit == set.dirDelimiter || (set.driveDelimiter && unit == set.driveDelimiter);
    };
    for (bool first = true;; first = false) {
        // Looked up before take drops the escape, because an escaped ']' or '-' is a member of the
        // class. So is whatever comes first: "[]]" is the class of ']'.
        const bool plain = at + 1 < pattern.size() && pattern[at + 1] != set.classEscape;
        char16_t unit = 0;
        if (!take(unit)) return rc::patternUnclosed;
        if (plain && !first && unit == set.classClose) return rc::success;
        if (plain && !first && unit == set.classRange && !ranges.empty()) {
            // The end is taken whatever it is. In the pattern "[a-]" the ']' becomes the end of
            // the range, and the class stays unclosed.
            char16_t end = 0;
            if (!take(end)) return rc::patternUnclosed;
            if (isDelimiter(end)) continue;
            // A lone character grows into the range: "[a-c]" gives {a,c}. Behind a finished range
            // a new one starts from its last character, so "[a-c-e]" gives {a,c} and {c,e}. The
            // ends are put in order, which makes "[c-a]" {a,c} too.
            CharRange& before = ranges.back();
            const CharRange range{std::min(before.last, end), std::max(before.last, end)};
            if (before.first == before.last)
                before = range;
            else
                ranges.push_back(range);
        } else if (!isDelimiter(unit)) {
            // A delimiter is dropped without an error, as a class stays within one level. In
            // Windows syntax "[:]" ends up with no ranges and matches no character.
            ranges.push_back({unit, unit});
        }
    }
}

// What the pattern begins with.
struct Volume {
    enum class Kind : std::uint8_t { none, drive, share } kind = Kind::none;
    std::size_t length = 0;  // the delimiter behind it is not counted
};

Volume volumeOf(const mxMetaChars& set, std::u16string_view pattern, PatternMode mode) {
    if (!set.volumeSyntax) return {};
    if (pattern.size() > 1 && pattern[0] == set.uncLead1 && pattern[1] == set.uncLead2) {
        // The second delimiter behind the lead ends the share, at 14 in "\\server\share\x".
        // Without it the whole pattern is the volume.
        const std::size_t server = pattern.find(set.dirDelimiter, 2);
        const std::size_t share = server == npos ? npos : pattern.find(set.dirDelimiter, server + 1);
        return {Volume::Kind::share, std::min(share, pattern.size())};
    }
    std::vector<CharRange> ranges;
    for (std::size_t at = 0; at < pattern.size(); ++at) {
        if (pattern[at] == set.driveDelimiter) return {Volume::Kind::drive, at + 1};
        // Behind a backslash a colon belongs to the path, unless the mode lets drive names hold
        // backslashes.
        if (pattern[at] == set.dirDelimiter && mode != PatternMode::lateDrive) break;
        // Steps over a class so that a colon inside it does not end the drive. The ranges are not
        // used; an unclosed class just ends the search, and reporting it is left to run.
        if (pattern[at] == set.classOpen && readClass(set, pattern, at, ranges).failed()) break;
    }
    return {};
}

// The characters that may mean more than themselves, in either syntax.
constexpr auto marks = [] {
    // plainText asks this table first. A character with a meaning in windowsSyntax or slashSyntax
    // that is missing here would pass as a literal.
    std::array<bool, 0x80> table{};
    for (const char16_t mark : std::u16string_view(u"*?[.:")) table[mark] = true;
    return table;
}();
constexpr bool isMark(char16_t unit) {
    return unit < marks.size() && marks[unit];
}

// "\\server" and "\\server\share" mean all that is in them.
bool isBareShare(const mxMetaChars& set, std::u16string_view pattern) {
    const std::size_t server = pattern.find(set.dirDelimiter, 2);
    if (server == npos) return true;
    // False for "\\server\", where nothing follows the delimiter, and for "\\server\share\x",
    // which goes on behind the share.
    return server + 1 < pattern.size() && pattern.find(set.dirDelimiter, server + 1) == npos;
}

// A place in the code, which is shorter than that.
constexpr std::uint16_t place(std::size_t at) {
    return static_cast<std::uint16_t>(at);
}

class Compiler {
public:
    Compiler(const mxMetaChars& set, std::u16string_view pattern) : set_(set), pattern_(pattern) {}

    Rc run(Volume volume) {
        bareShare_ = volume.kind == Volume::Kind::share && isBareShare(set_, pattern_);
        // Set for "C:a.txt", clear for "C:\a.txt".
        driveEnds_ = volume.kind == Volume::Kind::drive &&
                     !pattern_.substr(volume.length).starts_with(set_.dirDelimiter);
        // Without a drive or share, "*.tmp" becomes a volume, "\", any levels, "\", a star and
        // ".tmp". A pattern such as "\a" starts at the root and gets the volume alone.
        if (set_.volumeSyntax && volume.kind == Volume::Kind::none) {
            operation(MXOP_VOLUME);
            if (!pattern_.starts_with(set_.dirDelimiter)) anyDepth();
        }
        for (at_ = 0; at_ < pattern_.size(); ++at_) {
            plainText();
            // Has to come before character: anyVolume replaces the last word written, which must
            // really be there.
            if (used_ > longestPattern) return rc::patternTooLong;
            if (at_ == pattern_.size()) break;
            if (const Rc rc = character(); rc.failed()) return rc;
        }
        endShare();
        // Runs before MXOP_END, because operation closes the literal that is the tail, and after
        // endShare, which may still add to the code.
        findTail(volume.length);
        operation(MXOP_END);
        return used_ > longestPattern ? rc::patternTooLong : rc::success;
    }

    std::size_t minLength() const { return static_cast<std::size_t>(std::max(minLength_, 0)); }
    std::u16string_view code() const { return {code_.data(), size_}; }
    const mxCompiledPattern::Hints& hints() const { return hints_; }

private:
    // Most of a pattern are characters that mean themselves.
    void plainText() {
        std::size_t end = at_;
        while (end < pattern_.size() && !(isMark(pattern_[end]) && isSpecial(end))) ++end;
        if (end == at_) return;
        literal(pattern_.substr(at_, end - at_));
        minLength_ += static_cast<int>(end - at_);
        at_ = end;
    }
    bool isSpecial(std::size_t at) const {
        const char16_t unit = pattern_[at];
        if (unit == set_.dirWildcardChar) return isAnyDirs(pattern_.substr(at, 3));
        // In "C:\a" the colon is ordinary text, and the pattern stays one literal. It is special
        // when a relative path follows the drive or a wildcard stands in front.
        if (unit == set_.driveDelimiter) return driveEnds_ || isWildcard(at ? pattern_[at - 1] : u'\0');
        return isWildcard(unit) || unit == set_.classOpen;
    }
    bool isWildcard(char16_t unit) const { return unit == set_.matchMany || unit == set_.matchOne; }
    static bool isAnyDirs(std::u16string_view three) {
        return three.size() == 3 && three[1] == three[0] && three[2] == three[0];
    }

    // Leaves at_ on the last character that it used, and the loop in run steps past it.
    Rc character() {
        const char16_t unit = pattern_[at_];
        const std::u16string_view ahead = pattern_.substr(at_);
        const char16_t before = at_ ? pattern_[at_ - 1] : u'\0';
        if (isWildcard(unit)) {
            // A bare share ends at its first wildcard: "\\server\share*" is read as
            // "\\server\share\...\*".
            endShare();
            operation(unit == set_.matchMany ? MXOP_STAR : MXOP_ONE);
            minLength_ += unit == set_.matchOne;
        } else if (unit == set_.classOpen) {
            return characterClass();
        } else if (set_.driveDelimiter && unit == set_.driveDelimiter && isWildcard(before)) {
            anyVolume(before);
        } else if (unit == set_.dirWildcardChar) {
            return anyDirs(before);
        } else {
            literal(ahead.substr(0, 1));
            ++minLength_;
        }
        // Without a backslash the rest may lie at any depth of the drive.
        if (driveEnds_ && unit == set_.driveDelimiter) {
            driveEnds_ = false;
            // "C:a.txt" is written as if it were "C:\...\a.txt".
            if (!ahead.substr(1).starts_with(set_.dirDelimiter)) anyDepth();
        }
        return rc::success;
    }

    // A wildcard in front of the colon stands for any drive, and for a share as well.
    void anyVolume(char16_t wildcard) {
        // The wildcard took one word, the last one, so it can be replaced in place.
        code_[size_ - 1] = MXOP_VOLUME;
        // The star may just have been overwritten, and findTail must not point the matcher at it.
        star_ = npos;
        hints_.lastDirs = 0;  // a share holds delimiters
        // '?' had been counted as one character, a star as none.
        minLength_ -= wildcard == set_.matchOne;
    }

    Rc anyDirs(char16_t before) {
        const bool startsName = at_ == 0 && !set_.volumeSyntax;
        if (!startsName && before != set_.dirDelimiter) return rc::patternDelimiter;
        // Now on the third dot, with the delimiter expected right behind it.
        at_ += 2;
        if (at_ + 1 == pattern_.size()) return rc::patternUnclosed;
        if (pattern_[at_ + 1] != set_.dirDelimiter) return rc::patternDirsOpen;
        operation(MXOP_ANYDIRS);
        --minLength_;  // one delimiter may stand for both
        return rc::success;
    }

    Rc characterClass() {
        std::vector<CharRange> ranges;
        if (const Rc rc = readClass(set_, pattern_, at_, ranges); rc.failed()) return rc;
        operation(MXOP_CLASS);
        // The charge is in bytes, but it also covers the 1 + 2n words written below, so code_
        // cannot overflow: one range is charged 14 and writes 3 words.
        if (!hasRoom(12 + 2 * ranges.size())) return rc::patternTooLong;
        code_[size_++] = static_cast<char16_t>(ranges.size());
        for (const CharRange range : ranges) {
            code_[size_++] = range.first;
            code_[size_++] = range.last;
        }
        ++minLength_;
        return rc::success;
    }

    // The literal that ends the pattern, and a star with nothing else behind it.
    void findTail(std::size_t volume) {
        // For "*.tmp" the star is at 8 and the literal at 9, with its length at 10 and its text
        // from 11. That gives tail 11, tailLength 4 and lastStar 8.
        std::size_t begin = size_;
        if (literal_) {
            std::u16string_view tail(&code_[literal_ + 1], code_[literal_]);
            // endsWithTail compares by the case rule of the name, so the volume is cut off. In
            // "C:\a.txt" the text begins at 2 and the tail at 4, with 6 characters.
            if (literal_ == 1) tail.remove_prefix(std::min(volume, tail.size()));  // it has no case
            hints_.tail = place(static_cast<std::size_t>(tail.data() - code_.data()));
            hints_.tailLength = place(tail.size());
            // A star cannot cross a delimiter. If the tail holds one, the matcher's shortcut for
            // the last star would fail wrongly, so lastStar stays 0.
            begin = tail.find(set_.dirDelimiter) == npos ? literal_ - 1 : npos;
        }
        if (star_ != npos && star_ + 1 == begin) hints_.lastStar = place(star_);
    }

    void operation(char16_t word) {
        // Closes the open literal, so that text behind this operation starts a new one.
        literal_ = 0;
        if (word == MXOP_STAR) star_ = size_;
        if (word == MXOP_ANYDIRS) {
            // Place 0 reads as no hint. That happens when a slash pattern opens with "...", and
            // the matcher then tries the levels one by one.
            hints_.lastDirs = place(size_);
            hints_.levelsBehind = 0;
        }
        if (hasRoom(2)) code_[size_++] = word;
    }
    // Text that follows text joins the open literal, whose length word grows with it.
    void literal(std::u16string_view text) {
        if (!literal_) {
            operation(MXOP_LITERAL);
            literal_ = size_;
            if (hasRoom(2)) code_[size_++] = 0;
        }
        if (!hasRoom(2 * text.size())) return;
        code_[literal_] = static_cast<char16_t>(code_[literal_] + text.size());
        size_ += text.copy(&code_[size_], text.size());
        // Stars, '?' and classes take no delimiter, so this count of levels behind the last "..."
        // is exact.
        if (hints_.lastDirs)
            for (const char16_t unit : text) hints_.levelsBehind += unit == set_.dirDelimiter;
    }
    // Takes so many bytes, as limits count them. Once there is no room there is none for
    // anything else, and the pattern is too long.
    bool hasRoom(std::size_t bytes) {
        // Grows even when the answer is no, which keeps later answers at no. A slash pattern of n
        // ordinary characters takes 2n + 10 bytes, so 5995 of them just fit.
        used_ += bytes;
        return used_ <= longestPattern;
    }
    // The delimiters added here are not counted in minLength_, which is 4 for "*.tmp". A minimum
    // that is too low costs the matcher some work; one that is too high would lose matches.
    void anyDepth() {
        literal({&set_.dirDelimiter, 1});
        operation(MXOP_ANYDIRS);
        literal({&set_.dirDelimiter, 1});
    }
    // The flag is cleared on first use, so a second wildcard does not add the levels again.
    void endShare() {
        if (std::exchange(bareShare_, false)) anyDepth();
    }

    const mxMetaChars& set_;
    const std::u16string_view pattern_;

    std::array<char16_t, longestPattern> code_;  // no word takes less than a byte of the limit
    std::size_t size_ = 0;
    std::size_t used_ = 4;
    std::size_t literal_ = 0;  // where the length of the literal stands that is being written
    std::size_t star_ = npos;  // the last one
    mxCompiledPattern::Hints hints_;
    std::size_t at_ = 0;
    // Signed, because a slash pattern that opens with "..." takes it to -1 until the delimiter
    // behind is counted.
    int minLength_ = 0;
    bool bareShare_ = false;
    bool driveEnds_ = false;  // with the next colon, and a relative path follows
};

// --- The finished code ---

// Calls `visit` with the place of each operation and of the one behind it.
void forEachOperation(std::u16string_view code, auto visit) {
    // Needs finished code, as MXOP_END is what stops the loop. A literal of 4 characters at 9
    // leads on to 15: the operation, the length and the text.
    for (std::size_t at = 0, next = 0; code[at] != MXOP_END; at = next) {
        next = at + 1;
        if (code[at] == MXOP_LITERAL) next += 1u + code[at + 1];
        if (code[at] == MXOP_CLASS) next += 1u + 2u * code[at + 1];
        visit(at, next);
    }
}

}  // namespace

Rc mxSetSyntax(std::uint32_t request, mxMetaChars& set) {
    switch (request) {
        case 11:
        case 21: {
            // Kept from the caller's set, since the assignment below overwrites it. Request 11 is
            // stored as 21.
            const bool volumes = set.volumeSyntax;
            set = makeSyntax(21, 0, 0, volumes);
            set.matchOne = u'%';
            set.dirWildcardChar = 0;
            return rc::success;
        }
        case 12:
        case 18:
            // Request 18 is stored as 12.
            set = makeSyntax(12, u'/', 0, true);
            return rc::success;
        case 22:
            set = windowsSyntax;
            return rc::success;
        case 24:
            set = slashSyntax;
            return rc::success;
        default:
            return rc::invalidParameter;
    }
}

// `compiled` is written after the run has succeeded, so a failure leaves it as it was.
Rc mxCompile(std::u16string_view pattern, mxCompiledPattern& compiled, PatternMode mode) {
    const mxMetaChars& set = mode == PatternMode::slash ? slashSyntax : windowsSyntax;
    // Declared out here so that text put into it lasts as long as the compiler, which holds just a
    // view of its pattern.
    std::u16string rewritten;
    if (mode != PatternMode::slash)
        if (const Rc rc = psSplitFileSpec(pattern, rewritten); rc.failed()) return rc;

    Compiler compiler(set, pattern);
    const Volume volume = volumeOf(set, pattern, mode);
    if (const Rc rc = compiler.run(volume); rc.failed()) return rc;
    // Points at a constant, so it stays valid when the compiler is gone.
    compiled.syntax = &set;
    compiled.minLength = place(compiler.minLength());
    compiled.code = std::u16string(compiler.code());
    compiled.hints = compiler.hints();
    // The hint covers no more than the first literal: for "\\ser*\share\x" it is 5, although the
    // volume has 12 characters.
    if (compiled.code[0] == MXOP_LITERAL)
        compiled.hints.volume = place(std::min<std::size_t>(volume.length, compiled.code[1]));
    return rc::success;
}

std::u16string mxQuotePath(std::u16string_view path) {
    std::u16string pattern;
    for (std::size_t at = 0; at < path.size(); ++at) {
        const char16_t unit = path[at];
        // Bracketing a dot that has two more behind it breaks up the run: "a...b" becomes
        // "a[.]..b", and "...." becomes "[.][.]..".
        const bool dots = path.substr(at, 3) == u"...";
        const bool special = dots || unit == u'*' || unit == u'?' || unit == u'[';
        pattern += special ? std::u16string{u'[', unit, u']'} : std::u16string(1, unit);
    }
    return pattern;
}

// A bracket that is quoted already is taken whole, so quoting twice changes nothing: "a[b" and
// "a[[]b" both give "a[[]b".
std::u16string mxQuoteBrackets(std::u16string_view pattern) {
    std::u16string text;
    while (!pattern.empty()) {
        const bool isBracket = pattern.front() == u'[';
        text += isBracket ? quotedBracket : pattern.substr(0, 1);
        pattern.remove_prefix(pattern.starts_with(quotedBracket) ? quotedBracket.size() : 1);
    }
    return text;
}

std::u16string mxUnquoteBrackets(std::u16string_view pattern) {
    std::u16string text;
    while (!pattern.empty()) {
        // For "[[]" the first bracket is kept and the three characters are skipped. Other brackets
        // stay: "[a]" is still "[a]".
        text += pattern.front();
        pattern.remove_prefix(pattern.starts_with(quotedBracket) ? quotedBracket.size() : 1);
    }
    return text;
}

// Shows what the compiler added as well: "*.tmp" reads "*\...\*.tmp".
std::u16string mxDisplayPattern(const mxCompiledPattern& pattern) {
    std::u16string text;
    forEachOperation(pattern.code, [&](std::size_t at, std::size_t next) {
        switch (pattern.code[at]) {
            case MXOP_ANYDIRS:
                text += u"...";
                break;
            case MXOP_STAR:
            case MXOP_VOLUME:
                text += u'*';
                break;
            case MXOP_ONE:
                text += u'?';
                break;
            case MXOP_LITERAL:
                text.append(&pattern.code[at + 2], next - at - 2);
                break;
            case MXOP_CLASS: {
                text += u'[';
                // Without this mark the check for repeats would take the opening bracket for a
                // member, and the class of '[' would come out empty.
                const std::size_t begin = text.size();
                // The counter is wider than a character, so a range that ends at 0xFFFF still
                // comes to an end. {a,c} and {c,e} print as "abcde", with the shared c once.
                for (std::size_t range = at + 2; range < next; range += 2)
                    for (std::uint32_t unit = pattern.code[range]; unit <= pattern.code[range + 1]; ++unit)
                        // A range begins with the character that stands in front of its mark.
                        if (text.size() == begin || text.back() != unit) text += static_cast<char16_t>(unit);
                text += u']';
                break;
            }
            default:
                break;
        }
    });
    return text;
}

}  // namespace zar
