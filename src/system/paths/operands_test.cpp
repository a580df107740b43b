/*
 * Checks how typed operands become records by flattening each record to "file space | directory |
 * last name" and comparing it with a table row. The three tests follow the uses of an operand:
 * something to back up, something to restore and a place to restore to. Each works on its own
 * TestComputer, and the restore test adds a small server list that decides which file spaces have
 * an ID.
 */
#include "system/paths/operands.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "platform/text/text.h"
#include "system/codes.h"
#include "system/machine/test_network.h"

namespace zar {
namespace {

// An empty directory shows as two spaces between the bars, so "C:\" reads "\\pc1\c$ |  | \*".
std::string describe(const fileSpec_t& spec) {
    return toUtf8(spec.fs) + " | " + toUtf8(spec.hl) + " | " + toUtf8(spec.ll);
}

TEST(Operands, nameWhatIsBackedUp) {
    TestComputer computer;
    computer.write("work/docs/a.txt", "");
    // Relative operands are read against the current directory, which belongs to the whole
    // process. With "work" current, "docs\a.txt" becomes "\work\docs" and "\a.txt". The old
    // directory is put back at the end so that later tests don't start from here.
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(computer.linuxPath("work"));
    // 255 characters are the longest name accepted; the row that puts one more x in front makes
    // 256 and gets rc::nameTooLong.
    const std::u16string longest(255, u'x');
    struct {
        std::u16string typed;
        std::string parsed;
        Rc rc;
    } const cases[] = {
        {u"C:\\data\\", "\\\\pc1\\c$ | \\data | \\*", {}},
        {u"C:\\", "\\\\pc1\\c$ |  | \\*", {}},
        {u"C:\\a\\.\\b\\..\\c.txt", "\\\\pc1\\c$ | \\a | \\c.txt", {}},
        {u"C:\\..\\..\\x", "\\\\pc1\\c$ |  | \\x", {}},
        {u"\\\\pc1\\c$\\..\\..\\x", "\\\\pc1\\c$ |  | \\x", {}},
        {u"C:\\a\\\\b", "\\\\pc1\\c$ | \\a | \\b", {}},
        {u"C:\\a\\*.*", "\\\\pc1\\c$ | \\a | \\*.*", {}},  // with a dot: "Makefile" is none of them
        {u"C:\\a\\x*.*", "\\\\pc1\\c$ | \\a | \\x*.*", {}},
        {u"C:\\a\\*.*x", "\\\\pc1\\c$ | \\a | \\*.*x", {}},
        {u"docs\\a.txt", "\\\\pc1\\c$ | \\work\\docs | \\a.txt", {}},
        {u"..\\*", "\\\\pc1\\c$ |  | \\*", {}},
        {u"C:\\" + longest, "\\\\pc1\\c$ |  | \\" + toUtf8(longest), {}},
        {u"C:\\x" + longest, "", rc::nameTooLong},
        {u"C:\\" + std::u16string(7000, u'\\') + std::u16string(6300, u'a'), "", rc::pathTooLong},
        {u"\\\\srv\\s*\\x", "", rc::patternDrive},
    };
    // Rows that fail are compared with an empty text, so nothing is said about what a failed parse
    // leaves in the record.
    for (const auto& c : cases) {
        fileSpec_t spec;
        EXPECT_EQ(parseBackOperand(c.typed, spec, OperandParsing::lite), c.rc) << toUtf8(c.typed);
        EXPECT_EQ(c.rc.ok() ? describe(spec) : "", c.parsed) << toUtf8(c.typed);
    }
    fileSpec_t spec;
    // With the flag off a closing "*.*" shrinks to "*", so "\x*.*" becomes "\x*"; the table above
    // kept it whole.
    setTestFlag(TEST_CASESENSITIVE, false);  // on Windows each name has one
    EXPECT_EQ(parseBackOperand(u"C:\\a\\x*.*", spec, OperandParsing::lite), rc::success);
    EXPECT_EQ(spec.ll, u"\\x*");
    setTestFlag(TEST_CASESENSITIVE, true);
    EXPECT_EQ(parseBackOperand(u"C:\\work\\", spec), rc::success);
    EXPECT_EQ(spec.space->fsBasicType, 27u);
    EXPECT_EQ(spec.driveLetter, u'C');
    constexpr std::uint32_t fat = 20;
    spec.space.edit().fsBasicType = fat;  // which nobody would answer
    fileSpec_t next;
    // The planted type shows where the answer comes from. Both operands lie in \\pc1\c$, so the
    // type is taken over from `spec`; once spec.fs names d$ instead, the file space differs and
    // the type is found anew.
    EXPECT_EQ(parseNextOperand(u"C:\\work\\a", &spec, next), rc::success);
    EXPECT_EQ(next.space->fsBasicType, fat);
    spec.fs = u"\\\\pc1\\d$";
    EXPECT_EQ(parseNextOperand(u"C:\\work\\a", &spec, next), rc::success);
    EXPECT_EQ(next.space->fsBasicType, 27u);
    std::filesystem::current_path(before);
}

// A server that has one file space, \\pc1\c$, with ID 7. It has no other name, which is why the D:
// row and the system rows expect ID 0.
class ServerList : public KnownFileSpaces {
public:
    Rc load() override { return {}; }
    std::optional<std::u16string> localForm(std::u16string_view name) override {
        return name == u"\\\\pc1\\c$" ? std::optional<std::u16string>(u"\\\\pc1\\c$") : std::nullopt;
    }
    std::optional<Known> find(std::u16string_view name) override {
        return name == u"\\\\pc1\\c$" ? std::optional(Known{7, 1}) : std::nullopt;
    }
};

TEST(Operands, nameWhatIsRestored) {
    TestComputer computer;
    ServerList server;
    struct {
        const char16_t* typed;
        const char* parsed;
        std::uint32_t fsID;
    } const cases[] = {
        {u"C:\\data\\", "\\\\pc1\\c$ | \\data | \\*", 7},
        {u"{\\\\pc1\\c$}\\data\\f", "\\\\pc1\\c$ | \\data | \\f", 7},
        {u"D:\\data\\f", "\\\\pc1\\d$ | \\data | \\f", 0},
        {u"systemobject", "SYSTEM OBJECT |  | \\*", 0},
        {u"systemstate", "PC1\\SystemState\\NULL\\System State\\SystemState |  | \\*", 0},
    };
    for (const auto& c : cases) {
        fileSpec_t spec;
        EXPECT_EQ(parseRestOperand(c.typed, server, spec), rc::success) << toUtf8(c.typed);
        EXPECT_EQ(describe(spec), c.parsed);
        EXPECT_EQ(spec.fsID, c.fsID) << toUtf8(c.typed);
    }
    fileSpec_t spec;
    // A brace that is never closed is refused, not read as a plain path.
    EXPECT_EQ(parseRestOperand(u"{no end", server, spec), rc::refused);
}

TEST(Operands, nameWhereThingsGo) {
    TestComputer computer;
    struct {
        std::u16string typed;
        std::string parsed;
        Rc rc;
    } const cases[] = {
        {u"C:\\new\\", "\\\\pc1\\c$ | \\new | \\", {}},
        {u"C:\\new\\f", "\\\\pc1\\c$ | \\new | \\f", {}},
        {u"\\\\?\\Volume{1}\\f", "\\\\?\\Volume{1} |  | \\f", {}},
        {u"C:\\new\\*", "", rc::invalidParameter},
        {u"C:\\" + std::u16string(256, u'x') + u"\\f", "", rc::pathTooLong},
        {u"C:\\" + std::u16string(7300, u'x'), "", rc::pathTooLong},
    };
    // No source is given here. A closing backslash leaves "\" as the last name, where the other
    // operands get "\*", and a wildcard is an invalid parameter.
    for (const auto& c : cases) {
        fileSpec_t spec;
        EXPECT_EQ(parseDestOperand(c.typed, nullptr, spec), c.rc) << toUtf8(c.typed);
        EXPECT_EQ(c.rc.ok() ? describe(spec) : "", c.parsed) << toUtf8(c.typed);
    }
    fileSpec_t spec;
    EXPECT_EQ(ParseTqkOperand(u"mail\\*.*", spec), rc::success);
    EXPECT_EQ(describe(spec), "TARROCK | \\mail | \\*");
    // ".." stays in a full name: "C:\a\..\b" keeps the directory "\a\..", where a typed operand
    // would have lost it.
    EXPECT_EQ(parseFullQName(u"C:\\a\\..\\b", spec), rc::success);
    EXPECT_EQ(describe(spec), "\\\\pc1\\c$ | \\a\\.. | \\b");
    // The backslash behind "+" stays inside "b+\c", and the closing one adds no empty component.
    EXPECT_EQ(parsePath(u"\\a\\b+\\c\\", u'+'), (std::vector<std::u16string>{u"a", u"b+\\c"}));
}

}  // namespace
}  // namespace zar
