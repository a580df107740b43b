#include "options/statements/patterns.h"

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <random>

#include "base/codes.h"
#include "base/text/strings.h"
#include "options/codes.h"
#include "options/statements/bracket_names.h"
#include "options/table/option_text.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "system/codes.h"

namespace zar {
namespace {

// "LITERAL c:\dir\ , STAR, END"
std::string codeOf(const mxCompiledPattern& pattern) {
    std::string text;
    for (std::size_t at = 0; at < pattern.code.size(); ++at) {
        if (at) text += ", ";
        switch (pattern.code[at]) {
            case mxCompiledPattern::MXOP_END:
                text += "END";
                break;
            case mxCompiledPattern::MXOP_ANYDIRS:
                text += "ANYDIRS";
                break;
            case mxCompiledPattern::MXOP_STAR:
                text += "STAR";
                break;
            case mxCompiledPattern::MXOP_VOLUME:
                text += "VOLUME";
                break;
            case mxCompiledPattern::MXOP_ONE:
                text += "ONE";
                break;
            case mxCompiledPattern::MXOP_CLASS:
                text += "CLASS";
                at += 1u + 2u * pattern.code[at + 1];
                break;
            case mxCompiledPattern::MXOP_LITERAL: {
                const std::size_t length = pattern.code[at + 1];
                text += "LITERAL " + toUtf8(std::u16string(&pattern.code[at + 2], length));
                at += 1 + length;
                break;
            }
            default:
                text += "?";
        }
    }
    return text;
}

class Patterns : public testing::Test {
protected:
    TestMachine machine_;
};

TEST_F(Patterns, compileToWords) {
    struct {
        const char16_t* pattern;
        const char* code;
        std::size_t minLength;
    } const cases[] = {
        {u"c:\\dir\\*", "LITERAL c:\\dir\\, STAR, END", 7},
        {u"*.txt", "VOLUME, LITERAL \\, ANYDIRS, LITERAL \\, STAR, LITERAL .txt, END", 4},
        {u"\\dir\\...\\*.tmp", "VOLUME, LITERAL \\dir\\, ANYDIRS, LITERAL \\, STAR, LITERAL .tmp, END", 9},
        {u"*:\\temp\\*", "VOLUME, LITERAL \\temp\\, STAR, END", 6},
        {u"\\\\srv\\sh", "LITERAL \\\\srv\\sh\\, ANYDIRS, LITERAL \\, END", 8},
        {u"\\\\srv\\sh\\*", "LITERAL \\\\srv\\sh\\, STAR, END", 9},
        {u"c:\\a?[bc]", "LITERAL c:\\a, ONE, CLASS, END", 6},
    };
    for (const auto& c : cases) {
        mxCompiledPattern pattern;
        ASSERT_EQ(mxCompile(c.pattern, pattern), rc::success) << toUtf8(c.pattern);
        EXPECT_EQ(codeOf(pattern), c.code) << toUtf8(c.pattern);
        EXPECT_EQ(pattern.minLength, c.minLength) << toUtf8(c.pattern);
    }
}

TEST_F(Patterns, thatMeanNothingAreRefused) {
    struct {
        const char16_t* pattern;
        PatternMode mode;
        Rc rc;
    } const cases[] = {
        {u"c:\\[abc", PatternMode::windows, rc::patternUnclosed},
        {u"c:\\[ab\\", PatternMode::windows, rc::patternUnclosed},
        {u"c:\\[a-", PatternMode::windows, rc::patternUnclosed},
        {u"c:\\[", PatternMode::windows, rc::patternUnclosed},
        {u"c:\\x\\...", PatternMode::windows, rc::patternUnclosed},
        {u"c:\\...x", PatternMode::windows, rc::patternDirsOpen},
        {u"c:\\x...", PatternMode::windows, rc::patternDelimiter},
        {u"...\\x", PatternMode::windows, rc::patternDelimiter},
        {u".../x", PatternMode::slash, rc::success},
        {u"c:\\...\\x", PatternMode::windows, rc::success},
        {u"c:*.txt", PatternMode::windows, rc::patternDelimiter},
        {u"c:", PatternMode::windows, rc::patternDelimiter},
        {u"cd:\\x", PatternMode::windows, rc::patternDrive},
        {u"", PatternMode::windows, rc::success},
    };
    for (const auto& c : cases) {
        mxCompiledPattern pattern;
        EXPECT_EQ(mxCompile(c.pattern, pattern, c.mode), c.rc) << toUtf8(c.pattern);
    }
    mxCompiledPattern pattern;
    EXPECT_EQ(mxCompile(u"c:\\" + std::u16string(5980, u'x'), pattern), rc::success);
    EXPECT_EQ(mxCompile(u"c:\\" + std::u16string(6000, u'x'), pattern), rc::patternTooLong);
    EXPECT_EQ(mxCompile(u"c:\\[" + std::u16string(20000, u'x') + u"]", pattern), rc::patternTooLong);
}

TEST_F(Patterns, matchWholeNames) {
    struct {
        const char16_t *pattern, *name;
        bool ignoringCase, exactly;
    } const cases[] = {
        {u"*.txt", u"C:\\Dir\\A.TXT", true, false},
        {u"*.txt", u"C:\\Dir\\a.txt", true, true},
        {u"*.txt", u"C:\\a.txt", true, true},
        {u"*.txt", u"\\\\srv\\sh\\d\\a.txt", true, true},
        {u"*.txt", u"C:\\Dir\\A.TXT.bak", false, false},
        {u"c:\\dir\\*", u"c:\\dir\\sub\\x", false, false},
        {u"c:\\dir\\*", u"c:\\dir\\x", true, true},
        {u"c:\\dir\\*", u"c:\\dir", false, false},
        {u"c:\\dir\\*", u"c:\\dir\\", true, true},
        {u"c:\\dir\\...\\*", u"c:\\dir\\x", true, true},
        {u"c:\\dir\\...\\*", u"c:\\dir\\sub\\deeper\\x", true, true},
        {u"c:\\dir\\...\\*", u"c:\\dirt\\x", false, false},
        {u"c:\\...\\sub\\...\\*.o", u"c:\\a\\sub\\sub\\b\\x.o", true, true},
        {u"c:\\...\\sub\\...\\*.o", u"c:\\a\\sub.o", false, false},
        {u"c:\\...\\a*\\b\\...\\c\\*", u"c:\\a1\\x\\a2\\b\\a3\\b\\c\\f", true, true},
        {u"c:\\...\\a*\\b\\...\\c\\*", u"c:\\a1\\x\\a2\\b\\a3\\b\\d\\f", false, false},
        {u"\\\\srv\\sh\\*", u"\\\\srv\\sh\\x", true, true},
        {u"*:\\temp\\*", u"\\\\srv\\sh\\temp\\x", true, true},
        {u"*:\\temp\\*", u"d:\\temp\\x", true, true},
        {u"\\dir\\x", u"\\dir\\x", false, false},
        {u"\\*", u"\\\\srv\\sh", false, false},
        {u"c:\\a?b", u"c:\\a\\b", false, false},
        {u"c:\\a?b", u"c:\\axb", true, true},
        {u"c:\\a?", u"c:\\a", false, false},
        {u"*[a]", u"C:\\X\\A", true, false},
        {u"*[a]", u"C:\\X\\xaa", true, true},
        {u"c:\\[b-d]", u"c:\\a", false, false},
        {u"c:\\[b-d]", u"c:\\b", true, true},
        {u"c:\\[b-d]", u"c:\\c", true, true},
        {u"c:\\[b-d]", u"c:\\e", false, false},
        {u"c:\\[]abc]x", u"c:\\]x", true, true},
        {u"c:\\[-a]", u"c:\\-", true, true},
        {u"c:\\[a\\-z]", u"c:\\-", true, true},
        {u"c:\\[a\\-z]", u"c:\\m", false, false},
        {u"c:\\[z-a]", u"c:\\m", true, true},
        {u"c:\\[a-c-e]", u"c:\\d", true, true},
        {u"c:\\x[A-z]y", u"c:\\x\\y", false, false},
        {u"c:\\*a*a*a*b", u"c:\\aaaaaaaaaaaaaaaaaaaaaaaa", false, false},
        {u"c:\\*ab*ab", u"c:\\xabab", true, true},
        {u"c:\\*ab*ab", u"c:\\xab", false, false},
        {u"c:\\*.*.*", u"c:\\a.b.c", true, true},
        {u"c:\\\xE4*", u"c:\\\xC4x", true, false},
        {u"c:\\dir\\*", u"C:\\dir\\x", true, true},  // drives and shares have no case
        {u"c:\\dir\\x", u"C:\\dir\\x", true, true},
        {u"\\\\SRV\\Sh\\x", u"\\\\srv\\sh\\x", true, true},
        {u"\\\\SRV\\Sh\\*", u"\\\\srv\\sh\\x", true, true},
        {u"\\\\SRV\\Sh\\d\\*", u"\\\\srv\\sh\\D\\x", true, false},
    };
    for (const auto& c : cases) {
        mxCompiledPattern pattern;
        ASSERT_EQ(mxCompile(c.pattern, pattern), rc::success) << toUtf8(c.pattern);
        const std::string what = toUtf8(c.pattern) + " against " + toUtf8(c.name);
        EXPECT_EQ(mxMatch(pattern, c.name, MatchCase::ignore), c.ignoringCase) << what;
        EXPECT_EQ(mxMatch(pattern, c.name, MatchCase::exact), c.exactly) << what;
    }
}

// What a pattern means, tried out in every possible way.
bool matchesSlowly(std::u16string_view code, std::u16string_view name, std::size_t at) {
    const std::u16string_view rest = name.substr(at);
    switch (code[0]) {
        case mxCompiledPattern::MXOP_END:
            return rest.empty();
        case mxCompiledPattern::MXOP_LITERAL: {
            const std::size_t length = code[1];
            return rest.starts_with(code.substr(2, length)) &&
                   matchesSlowly(code.substr(2 + length), name, at + length);
        }
        case mxCompiledPattern::MXOP_ONE:
            return !rest.empty() && rest[0] != u'\\' && matchesSlowly(code.substr(1), name, at + 1);
        case mxCompiledPattern::MXOP_STAR:
            for (std::size_t end = at;; ++end) {
                if (matchesSlowly(code.substr(1), name, end)) return true;
                if (end == name.size() || name[end] == u'\\') return false;
            }
        case mxCompiledPattern::MXOP_ANYDIRS:
            for (std::size_t end = at - 1; end < name.size(); ++end)
                if (name[end] == u'\\' && matchesSlowly(code.substr(1), name, end)) return true;
            return false;
        default:
            ADD_FAILURE();
            return false;
    }
}

TEST_F(Patterns, matchAsAnExhaustiveSearchWould) {
    std::mt19937 random(7);  // NOLINT: the same cases in every run
    const auto pick = [&](std::initializer_list<const char16_t*> parts, int most) {
        std::u16string text = u"c:\\";
        for (int count = static_cast<int>(random() % static_cast<unsigned>(most)); count >= 0; --count)
            text += parts.begin()[random() % parts.size()];
        return text;
    };
    int matches = 0;
    for (int i = 0; i < 60000; ++i) {
        const std::u16string text = pick({u"a", u"b", u"*", u"?", u"\\", u"\\...\\", u"*", u"ab"}, 8);
        mxCompiledPattern pattern;
        if (mxCompile(text, pattern).failed()) continue;
        for (int names = 0; names < 6; ++names) {
            const std::u16string name = pick({u"a", u"b", u"\\", u"ab", u"a"}, 10);
            const bool expected = matchesSlowly(pattern.code, name, 0);
            ASSERT_EQ(mxMatch(pattern, name, MatchCase::exact), expected)
                << toUtf8(text) << " against " << toUtf8(name);
            matches += expected;
        }
    }
    EXPECT_GT(matches, 5000);
}

TEST_F(Patterns, mayBeTypedAsLinuxPaths) {
    const std::string root = machine_.folder() + "/C";
    std::filesystem::create_directories(root + "/disk/anna");
    std::filesystem::create_directory_symlink("disk/anna", root + "/linked");
    struct {
        std::string typed;
        const char16_t* pattern;
    } const cases[] = {
        {root + "/home/.../*.o", u"C:\\home\\...\\*.o"},
        {root + "/linked/.../*.o", u"C:\\disk\\anna\\...\\*.o"},
        {root + "/linked", u"C:\\linked"},
        {root + "/*", u"C:\\*"},
        {root + "/a:b/c?/d:e",
         u"C:\\a\xF03A"
         u"b\\c?\\d\xF03A"
         u"e"},
        {root + "/[*]/*", u"C:\\\xF02A\\*"},  // a folder that is called so
        {"C:\\x", u"C:\\x"},
        {"*.o", u"*.o"},
        {"/no drive/x", u"/no drive/x"},
    };
    for (const auto& c : cases) EXPECT_EQ(optTypedPattern(toUtf16(c.typed)), c.pattern) << c.typed;
}

TEST_F(Patterns, nameFilesOfVirtualMachines) {
    const std::string uuid = "0f5a1c2e-1111-2222-3333-444455556666";
    const std::u16string four(4, u'?'),
        dash = u"-", any = four + four + dash + four + dash + four + dash + four + dash + four + four + four;
    struct {
        std::string typed;
        std::u16string pattern;
    } const cases[] = {
        {"web:/srv/*.tmp", u"\\\\web-" + any + u"\\c$\\srv\\*.tmp"},
        {"Anna's PC:/srv/.../*", u"\\\\anna_s_pc-" + any + u"\\c$\\srv\\...\\*"},
        {"web-" + uuid + ":/x", u"\\\\web-" + toUtf16(uuid) + u"\\c$\\x"},
        {"web*:/x", u"\\\\web*-" + any + u"\\c$\\x"},
        {"C:/x", u""},  // a drive
        {"/srv/a:/x", u""},
        {"web:srv", u""},
        {":/x", u""},
    };
    for (const auto& c : cases) EXPECT_EQ(optPatternInGuest(toUtf16(c.typed)), c.pattern) << c.typed;
}

TEST_F(Patterns, findDirectoriesOnTheWay) {
    struct {
        const char16_t *pattern, *name;
        bool match;
    } const cases[] = {
        {u"c:\\dir\\sub\\*", u"c:\\dir", true},     {u"c:\\dir\\sub\\*", u"c:\\other", false},
        {u"c:\\d*\\sub\\x", u"c:\\dir\\sub", true}, {u"c:\\d*\\sub\\x", u"c:\\dir\\sup", false},
        {u"c:\\...\\*.txt", u"c:\\a\\b", true},     {u"*.txt", u"c:\\a", true},
        {u"c:\\dir\\*", u"c:\\dir\\sub\\x", false},
    };
    for (const auto& c : cases) {
        mxCompiledPattern pattern;
        ASSERT_EQ(mxCompile(c.pattern, pattern), rc::success);
        EXPECT_EQ(mxMatchPrefix(pattern, c.name, MatchCase::exact), c.match)
            << toUtf8(c.pattern) << " against " << toUtf8(c.name);
    }
}

TEST_F(Patterns, ofQuotedPathsMatchNothingElse) {
    for (const char16_t* path :
         {u"C:\\home\\a [b]", u"C:\\[x", u"C:\\a]", u"C:\\...\\x", u"C:\\what?*", u"C:\\wait...\\a....b"}) {
        mxCompiledPattern pattern;
        ASSERT_EQ(mxCompile(mxQuotePath(path), pattern), rc::success) << toUtf8(path);
        EXPECT_TRUE(mxMatch(pattern, path, MatchCase::exact)) << toUtf8(path);
        for (const char16_t* other : {u"C:\\home\\a b", u"C:\\x", u"C:\\y\\x", u"C:\\whatever"})
            EXPECT_FALSE(mxMatch(pattern, other, MatchCase::exact))
                << toUtf8(path) << " and " << toUtf8(other);
    }
}

// A matcher that tries all ways would need years.
TEST_F(Patterns, hostileOnesTakeNoTime) {
    std::u16string text = u"c:\\";
    for (int i = 0; i < 20; ++i) text += u"*a";
    for (const std::u16string& hostile : {text + u"b*", text + u"\\...\\" + text.substr(3) + u"b*"}) {
        mxCompiledPattern pattern;
        ASSERT_EQ(mxCompile(hostile, pattern), rc::success);
        EXPECT_FALSE(mxMatch(pattern, u"c:\\" + std::u16string(252, u'a'), MatchCase::exact));
    }
}

TEST_F(Patterns, areShownAsTheyAreUnderstood) {
    struct {
        const char16_t *pattern, *shown;
    } const cases[] = {
        {u"*.txt", u"*\\...\\*.txt"},         {u"c:\\[a-c]*", u"c:\\[abc]*"},
        {u"*:\\temp\\?", u"*\\temp\\?"},      {u"c:\\[c-a-e]", u"c:\\[abcde]"},
        {u"c:\\a\\...\\b", u"c:\\a\\...\\b"}, {u"\\\\srv\\sh\\*", u"\\\\srv\\sh\\*"},
    };
    for (const auto& c : cases) {
        mxCompiledPattern pattern;
        ASSERT_EQ(mxCompile(c.pattern, pattern), rc::success);
        EXPECT_EQ(mxDisplayPattern(pattern), c.shown);
    }
}

TEST(Brackets, areLettersWhereAClassMakesNoSense) {
    struct {
        std::u16string_view typed, read;
    } const cases[] = {
        {u"notes[1].txt", u"notes[[]1].txt"},
        {u"Music [FLAC]", u"Music [[]FLAC]"},
        {u"/.../[2025] taxes", u"/.../[[]2025] taxes"},
        {u"plan [a] b[2025-12].txt", u"plan [[]a] b[[]2025-12].txt"},
        {u"[old]", u"[[]old]"},
        {u"core.[0-9]", u"core.[0-9]"},
        {u"*.[oa]", u"*.[oa]"},
        {u"[Tt]humbs.db", u"[Tt]humbs.db"},
        {u"backup [0-9]", u"backup [0-9]"},
        {u"a[*]b[[]1]", u"a[*]b[[]1]"},
    };
    for (const auto& c : cases) EXPECT_EQ(mxReadBrackets(c.typed).pattern, c.read);
}

}  // namespace
}  // namespace zar
