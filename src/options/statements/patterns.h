// Patterns of include and exclude statements: paths with '*', '?', classes such as
// "[a-c]", "..." for any number of directories, and drives or shares in front.
//
//     mxCompiledPattern pattern;
//     if (const Rc rc = mxCompile(u"*.tmp", pattern); rc.failed()) return rc;
//     if (mxMatch(pattern, u"C:\\data\\a.tmp", matchCase())) ...
//
// A pattern without a drive or share applies to any; one that does not begin with a
// backslash then applies at any depth. Drives and shares have no case. A compiled pattern never changes: any
// number of threads match against it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

// The characters that a syntax gives a meaning; 0 for one that it lacks.
struct mxMetaChars {
    char16_t matchOne = 0;
    char16_t matchMany = 0;
    char16_t dirDelimiter = 0;
    char16_t driveDelimiter = 0;
    char16_t classOpen = 0, classRange = 0, classClose = 0, classEscape = 0;
    char16_t dirWildcardChar = 0;  // three in a row: any number of directories
    char16_t uncLead1 = 0, uncLead2 = 0;
    bool volumeSyntax = false;  // names begin with a drive or share
    std::uint32_t syntaxId = 0;
};
// 12 (or 18), 21 (or 11), 22 for Windows paths, 24 for paths with slashes; rc::invalidParameter for others.
Rc mxSetSyntax(std::uint32_t request, mxMetaChars& set);

enum class PatternMode : std::uint8_t {
    windows = 0,
    slash = 45,      // file spaces of network-attached storage
    lateDrive = 56,  // a drive name may hold backslashes
};

// A pattern as words that the matcher runs through: an operation, its operands, the next.
// mxCompile fills it, and then nobody changes it.
struct mxCompiledPattern {
    enum Operation : char16_t {
        MXOP_END = 0,        // of the name
        MXOP_ANYDIRS = 4,    // whole directory levels, also none
        MXOP_STAR = 8,       // characters of one level, also none
        MXOP_VOLUME = 16,    // a drive with its colon, or server and share
        MXOP_ONE = 32,       // a character that is no delimiter
        MXOP_CLASS = 64,     // n, then n ranges: the first and the last character
        MXOP_LITERAL = 128,  // n, then n characters
    };

    const mxMetaChars* syntax = nullptr;
    std::u16string code;
    std::uint16_t minLength = 0;  // of a name that matches

    // What spares the matcher most of its work; places are indexes of `code`.
    struct Hints {
        std::uint16_t tail = 0, tailLength = 0;  // the literal that ends every name
        std::uint16_t lastStar = 0;              // the star with nothing but the tail behind it
        std::uint16_t lastDirs = 0;              // the last "...", and the delimiters behind it
        std::uint16_t levelsBehind = 0;
        std::uint16_t volume = 0;  // characters of the drive or share that names begin with
    } hints;                       // 0: there is none
};

// What a pattern may take, in bytes of compiled words.
inline constexpr std::size_t longestPattern = 12000;

// rc::patternDrive or rc::patternDelimiter for a bad drive, rc::patternTooLong, rc::patternUnclosed when it
// ends in a class or behind "...", rc::patternDirsOpen and rc::patternDelimiter for a misplaced "...".
Rc mxCompile(std::u16string_view pattern, mxCompiledPattern& compiled,
             PatternMode mode = PatternMode::windows);

// The pattern that matches this path and no other.
std::u16string mxQuotePath(std::u16string_view path);
// "[" as a letter, which a pattern has as "[[]", and back.
std::u16string mxQuoteBrackets(std::u16string_view pattern);
std::u16string mxUnquoteBrackets(std::u16string_view pattern);

// As people read it: relative patterns with what they stand for in front, ranges spelled out.
std::u16string mxDisplayPattern(const mxCompiledPattern& pattern);

// --- Matching ---

enum class MatchCase : bool { ignore, exact };
// As directories here tell names apart (test flag CASESENSITIVE).
MatchCase matchCase();

// A name that is held against many patterns. It refers to the text that it was made from.
class MatchName {
public:
    MatchName(std::u16string_view name, MatchCase rule);
    MatchName(const MatchName&) = delete;
    MatchName& operator=(const MatchName&) = delete;

    std::u16string_view text() const { return text_; }
    MatchCase rule() const { return rule_; }

private:
    std::u16string folded_;
    std::u16string_view text_;
    MatchCase rule_;
};

// True when the whole name matches.
bool mxMatch(const mxCompiledPattern& pattern, const MatchName& name);
bool mxMatch(const mxCompiledPattern& pattern, std::u16string_view name, MatchCase rule);
// True when the name may be the beginning of one that matches: a directory on the way.
bool mxMatchPrefix(const mxCompiledPattern& pattern, std::u16string_view name, MatchCase rule);

}  // namespace zar
