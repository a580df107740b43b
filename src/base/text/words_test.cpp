/*
 * Pins down how words, numbers and printed texts are split, quoted, converted and cut, and how
 * text files are read, copied and written. The tests on words and numbers call the functions
 * directly and share nothing. Those on files use a fixture with a test machine: they put bytes
 * there, or write them through the calls under test, and read them back. Where a function has a
 * narrow and a wide form, the expected texts are kept once and converted between UTF-8 and UTF-16.
 */
#include "base/text/words.h"

#include <gtest/gtest.h>

#include <cstdio>

#include "base/codes.h"
#include "base/files/config_lines.h"
#include "base/messages/print.h"
#include "base/text/hex_text.h"
#include "base/text/numbers.h"
#include "base/text/shown_lines.h"
#include "base/text/uuid.h"
#include "platform/test_machine.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

TEST(Words, quotedTokens) {
    const struct {
        const char* text;
        // The two forms differ in one case here, the doubled quote: the narrow form returns a""b
        // with both quotes still in it, the wide one takes the second quote for a mismatch.
        Rc wide, narrow;
        const char* word;
        // Compared for the narrow form only, and only when the call succeeds.
        const char* rest;
    } cases[] = {
        {"\"my file\" next", {}, {}, "my file", "next"},
        {"  plain next", {}, {}, "plain", "next"},
        {"'abc", rc::unmatchedQuote, rc::unmatchedQuote, "", ""},
        {"name=\"a b\" rest", {}, {}, "name=\"a b\"", "rest"},
        {"name=\"a b", rc::unmatchedQuote, rc::unmatchedQuote, "", ""},
        {"abc\" rest", rc::unmatchedQuote, rc::unmatchedQuote, "", ""},
        {"it's fine", {}, {}, "it's", "fine"},
        {"\"a\"\"b\" x", rc::unmatchedQuote, {}, "a\"\"b", "x"},
        {"\"a\"b\"", rc::unmatchedQuote, rc::unmatchedQuote, "", ""},
        {"\"\" x", {}, {}, "", "x"},
        {"", {}, {}, "", ""},
    };
    for (const auto& c : cases) {
        std::string_view text = c.text;
        std::string_view word;
        EXPECT_EQ(StrGetQuotedToken(text, word), c.narrow) << c.text;
        // Checked after failures too, so a failed call must leave the word empty.
        EXPECT_EQ(word, c.word) << c.text;
        EXPECT_TRUE(c.narrow.failed() || text == c.rest) << c.text;

        const std::u16string all = toUtf16(c.text);
        std::u16string_view wideText = all;
        std::u16string_view wideWord;
        EXPECT_EQ(StrGetQuotedToken(wideText, wideWord), c.wide) << c.text;
        EXPECT_TRUE(c.wide.failed() || toUtf8(wideWord) == c.word) << c.text;
    }
    // One unit above the limit of 6255. The second call counts on the failed one not having moved
    // the text: without its first letter, exactly 6255 remain, which must pass.
    const std::string longWord(6256, 'a');
    std::string_view text = longWord;
    std::string_view word;
    EXPECT_EQ(StrGetQuotedToken(text, word), rc::tokenTooLong);
    text.remove_prefix(1);
    EXPECT_TRUE(StrGetQuotedToken(text, word).ok());
}

TEST(Words, areTakenByAShellAsTheyAre) {
    // Gives back what the shell writes to its standard output. If no shell starts, the result is
    // empty and the comparison with the name fails.
    const auto said = [](const std::string& line) {
        std::string text;
        FILE* const shell = popen(line.c_str(), "r");
        for (int c = 0; shell && (c = fgetc(shell)) != EOF;) text += static_cast<char>(c);
        if (shell) pclose(shell);
        return text;
    };
    // From the fourth name on, each hides an echo to standard error. If the shell ran it, "ran"
    // would be followed directly by a line break, which the names themselves never contain; so a
    // shell's complaint that merely repeats a name is not mistaken for a run.
    for (const std::string name :
         {"plain", "my list", "it's", "a$(echo ran >&2)", "b`echo ran >&2`", "c;echo ran >&2",
          "d'|echo ran >&2", "e\n'echo ran >&2", "f\\$(echo ran >&2)\"*", "g&echo ran >&2 #"}) {
        // Standard error is joined to the output, otherwise a command that ran would go unnoticed.
        // printf adds no line break, so the output must equal the name exactly.
        EXPECT_EQ(said("exec 2>&1; printf %s " + forShell(name)), name);
        // Copied with the apostrophe before it.
        EXPECT_EQ(said("exec 2>&1; : 'zarc restore " + forShell(name) + " /srv' brings it").find("ran\n"),
                  std::string::npos)
            << name;
    }
    EXPECT_EQ(nameForShell("-tracefile=/etc/profile"), "NAME") << "which would be an option";
}

TEST(Words, findAsciiAmongOtherCharacters) {
    const std::u16string text = u"\u0a0a\u220a\u0a22x\n\"";  // bytes of "\n" and of the quote
    // In little-endian memory the byte 0x0A is met at offsets 0, 1, 2 and 5 first, each time as
    // half of another character. Only offset 8 belongs to a real line break, which is unit 4.
    EXPECT_EQ(StrFindAscii(text, '\n'), 4u);
    EXPECT_EQ(StrFindAscii(text, '"'), 5u);
    // The line break at 4 lies before the start and must not be found.
    EXPECT_EQ(StrFindAscii(text, '\n', 5), std::u16string::npos);
    EXPECT_EQ(StrFindAscii({}, 'x'), std::u16string::npos);
}

TEST(Words, tokensAbbreviationsYesAndNo) {
    std::string_view text = "  one  two\u00e4 ";
    EXPECT_EQ(StrGetToken(text), "one");
    // The last letter takes two bytes in UTF-8, so a cut after four would split it. The token ends
    // after three instead, and the next call returns the letter whole.
    EXPECT_EQ(StrGetToken(text, 4), "two");
    EXPECT_EQ(StrGetToken(text), "\u00e4");
    EXPECT_EQ(StrGetToken(text), "");
    EXPECT_TRUE(StrAbbrevMatch("INCL", "INCLUDE", 3));
    EXPECT_FALSE(StrAbbrevMatch("IN", "INCLUDE", 3));
    EXPECT_FALSE(StrAbbrevMatch("INCLUDES", "INCLUDE", 3));
    for (const char16_t* word : {u"yes", u"Ja", u"10-4"}) EXPECT_EQ(StrIsYes(word), true) << toUtf8(word);
    for (const char16_t* word : {u"off", u"Nein", u"0"}) EXPECT_EQ(StrIsYes(word), false) << toUtf8(word);
    EXPECT_EQ(StrIsYes(u"maybe"), std::nullopt);
}

class TextFiles : public testing::Test {
protected:
    // Writes the byte order mark and then each unit in the same order: U+00E4 becomes 00 E4 or E4
    // 00.
    static std::string utf16(std::u16string_view text, bool bigEndian) {
        std::string bytes = bigEndian ? "\xFE\xFF" : "\xFF\xFE";
        for (const char16_t unit : text) {
            const char high = static_cast<char>(unit >> 8), low = static_cast<char>(unit);
            bytes += bigEndian ? std::string{high, low} : std::string{low, high};
        }
        return bytes;
    }

    // What is written here as zar.opt is opened as C:\zar.opt.
    TestMachine machine_;
};

TEST_F(TextFiles, configurationReadsTheSameInEveryEncoding) {
    // Six lines, of which only the fourth and the last count: comments, also indented ones, and
    // blank lines are skipped but still numbered. Blanks around a line stay, its carriage return
    // goes, and the last line needs no line break.
    const std::u16string text = u"* comment\r\n\r\n   \r\n  first l\u00e4ne \r\n\t* more\r\nlast";
    for (const std::string& bytes :
         {toUtf8(text), utf16(text, false), utf16(text, true), "\xEF\xBB\xBF" + toUtf8(text)}) {
        machine_.write("zar.opt", bytes);
        ConfigFile file;
        ASSERT_TRUE(file.open(u"C:\\zar.opt").ok());
        EXPECT_EQ(file.nextLine(), u"  first l\u00e4ne ");
        EXPECT_EQ(file.lineNumber(), 4u);
        EXPECT_EQ(file.nextLine(), u"last");
        EXPECT_EQ(file.lineNumber(), 6u);
        EXPECT_EQ(file.nextLine(), std::nullopt);
    }
    // Long files are converted part by part.
    const std::string longLine(40000, 'x');
    // Nearly 54,000 bytes with a two-byte letter in each line, so that the edge of a part may fall
    // inside a letter; then one line of 40,000.
    std::string content;
    for (int i = 0; i < 5000; ++i) content += "l\u00e4ne " + std::to_string(i) + '\n';
    machine_.write("zar.opt", content + longLine + "\nlast");
    ConfigFile file;
    ASSERT_TRUE(file.open(u"C:\\zar.opt").ok());
    for (int i = 0; i < 5000; ++i) ASSERT_EQ(file.nextLine(), toUtf16("l\u00e4ne " + std::to_string(i)));
    EXPECT_EQ(file.nextLine(), toUtf16(longLine));
    EXPECT_EQ(file.nextLine(), u"last");
    // 5000 short lines, the long one and the last.
    EXPECT_EQ(file.lineNumber(), 5002u);
    EXPECT_EQ(file.nextLine(), std::nullopt);

    ConfigFile missing;
    EXPECT_TRUE(missing.open(u"C:\\none.opt").failed());
}

TEST_F(TextFiles, copies) {
    // A copy in blocks of 65536 bytes would have none, exactly one, and one with a single byte
    // left over.
    for (const std::size_t size : {0u, 65536u, 65537u}) {
        const std::string bytes(size, 'x');
        machine_.write("a", bytes);
        // From the second round on the target exists already and has to be replaced.
        ASSERT_TRUE(pkCopyFile(u"C:\\a", u"C:\\b").ok());
        // Not EXPECT_EQ, which would print both contents on a failure.
        EXPECT_TRUE(machine_.read("b") == bytes) << size;
    }
    EXPECT_EQ(pkCopyFile(u"C:\\none", u"C:\\b"), rc::dbCannotOpen);
    // Succeeds only if the target is still there after the copy from a missing source has failed.
    EXPECT_TRUE(pkRemove(u"C:\\b").ok());
    EXPECT_TRUE(pkRemove(u"C:\\b").failed());
}

TEST_F(TextFiles, streams) {
    StreamPtr out = pkFopen(u"C:\\\u00e4.txt", "w");
    ASSERT_TRUE(out);
    EXPECT_TRUE(pkFwprintf(out.get(), u"%s %d\n", u"\u00e4", 5));
    EXPECT_TRUE(psFputs("last", out.get()));
    // Closed before the file is opened again, so that nothing written is still held in a buffer.
    EXPECT_TRUE(pkFclose(std::move(out)).ok());
    const StreamPtr in = pkFopen(u"C:\\\u00e4.txt", "r");
    // Wide and narrow reads take turns on one stream; each returns its line without the line
    // break.
    EXPECT_EQ(psFgetws(in.get()), u"\u00e4 5");
    EXPECT_EQ(psFgets(in.get()), "last");
    EXPECT_EQ(psFgets(in.get()), std::nullopt);
    EXPECT_FALSE(pkFwprintf(nullptr, u"x"));
}

TEST(Print, cutsAtTheBuffer) {
    std::vector<char16_t> buffer(70000);
    EXPECT_EQ(pkSwprintf(buffer, u"%s", std::u16string(6766, u'a')), 6766);
    // Text ends after 6766 units however large the buffer is. The result -1 tells that it was cut,
    // but the beginning is there, with its terminator at index 6766.
    for (const std::size_t length : {6767u, 70000u}) {
        EXPECT_EQ(pkSwprintf(buffer, u"%s", std::u16string(length, u'a')), -1);
        EXPECT_EQ(buffer[6765], u'a');
        EXPECT_EQ(buffer[6766], 0);
    }
    // Room for two digits and the terminator.
    char16_t small[3];
    EXPECT_EQ(pkSwprintf(small, u"%d", 123), -1);
    EXPECT_EQ(std::u16string_view(small), u"12");
}

TEST(HexText, groups) {
    // 36 bytes make nine groups of four: eight fill the first line, which ends with a blank, and
    // the ninth begins the next.
    std::uint8_t bytes[36] = {};
    const std::string group = "00000000";
    std::string eight = group;
    for (int i = 0; i < 7; ++i) eight += " " + group;
    EXPECT_EQ(pkHexFormat(bytes, HexMode::groups), eight + " \n" + group);
    // 0xC1 is the letter A in EBCDIC; the zero byte after it has no visible character and shows as
    // a dot.
    bytes[0] = 0xC1;
    EXPECT_EQ(pkHexFormat({bytes, 2}, HexMode::ebcdic), "A.");
}

TEST(Numbers, fieldsAndTexts) {
    std::uint8_t field[8];
    // The highest byte comes first, so the first two bytes alone read 0x0102.
    SetEight(field, 0x0102030405060708);
    EXPECT_EQ(field[0], 1);
    EXPECT_EQ(GetEight(field), 0x0102030405060708u);
    EXPECT_EQ(GetTwo(std::span(field).first<2>()), 0x0102);
    EXPECT_EQ(dsU64ToWStr(255, 16), u"0xFF");
    EXPECT_EQ(dsU64ToWStr(255), u"255");
    EXPECT_EQ(dsWStrToU64(u"123"), 123u);
    EXPECT_EQ(dsWStrToU64(u"1A", 16), 0u);
    // Rounded down. A whole of zero counts as 100 percent instead of being divided by.
    EXPECT_EQ(dsPercent64(1, 3), 33u);
    EXPECT_EQ(dsPercent64(5, 0), 100u);
    // Multiplying by 100 first would overflow 64 bits. The part is slightly less than half, hence
    // 49 and not 50.
    EXPECT_EQ(dsPercent64(~0ull / 2, ~0ull), 49u);
}

}  // namespace
}  // namespace zar
