// Words of commands, lines of texts, values and tables.
#include <gtest/gtest.h>

#include <random>

#include "admin/answer_stream.h"
#include "admin/console.h"
#include "admin/options.h"
#include "admin/response.h"
#include "admin/tables.h"
#include "admin/text_lines.h"
#include "admin/words.h"
#include "base/text/national_formats.h"
#include "session/session.h"
#include "session/test_server.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

TEST(AdminWords, areTakenApart) {
    struct {
        const char* text;
        int n;
        const char* word;
    } const cases[] = {
        {"query node x", 2, "node"}, {" a  'b c' d", 2, "'b c'"},
        {"a 'b c", 2, ""},           {"a", 2, ""},
        {"ab'c d'e", 2, "'c d'"},    {"", 1, ""},
    };
    for (const auto& c : cases) EXPECT_EQ(admGetWord(c.text, c.n, 30), c.word) << c.text << ' ' << c.n;

    std::string text;
    EXPECT_EQ(admStripComments("a /* b */ c '/* d */'", Comments::strip, text), Unclosed::nothing);
    EXPECT_EQ(text, "a  c '/* d */'");
    EXPECT_EQ(admStripComments("a /* b", Comments::strip, text), Unclosed::comment);
    EXPECT_EQ(admStripComments("a /* b", Comments::keep, text), Unclosed::nothing);
    EXPECT_EQ(admStripComments("a \"b", Comments::strip, text), Unclosed::quote);
    EXPECT_EQ(admUpperOutsideQuotes("ab'cd'ef\"g"), "AB'cd'EF\"g");
}

TEST(AdminWords, ofPasswordsAreHidden) {
    struct {
        const char *typed, *shown;
    } const cases[] = {
        {"register node a password=x lock=no", "register node a password=**** lock=no"},
        {"update node a PASSWORD=\"x y\"z b", "update node a PASSWORD=**** b"},
        {"update node a pasword='x y", "update node a pasword=****"},
        {"update node a password=x y z=1 Lock=yes b", "update node a password=**** Lock=yes b"},
        {"update node a -password=x", "update node a -password=****"},
        {"query node p*", "query node p*"},
    };
    for (const auto& c : cases) EXPECT_EQ(withoutPasswords(c.typed), c.shown) << c.typed;
}

TEST(AdminOptions, areMatchedByTheirBeginnings) {
    struct {
        const char *word, *keyword;
        std::size_t least, longest;
        bool matches;
    } const cases[] = {
        {"pa=xyz", "PASSWORD", 2, 64, true},       {"p=xyz", "PASSWORD", 2, 64, false},
        {"password", "PASSWORD", 2, 64, false},    {"password=", "PASSWORD", 2, 64, false},
        {"outfile", "OUTFILE", 3, 0, true},        {"outfile=f", "OUTFILE", 3, 0, false},
        {"passwords=x", "PASSWORD", 2, 64, false}, {"id='a", "ID", 2, 64, false},
    };
    std::string value;
    for (const auto& c : cases)
        EXPECT_EQ(admMatchOption(c.word, c.keyword, c.least, c.longest, value), c.matches) << c.word;
    EXPECT_FALSE(admMatchOption("id=" + std::string(65, 'x'), "ID", 2, 64, value));

    std::string arguments[] = {"zaradmc", "-id=anna", "-pasword=secret", "register", "password=secret"};
    char* words[5];
    for (int i = 0; i < 5; ++i) words[i] = arguments[i].data();
    hideArguments(5, words);
    EXPECT_EQ(arguments[1], "-id     ");
    EXPECT_EQ(arguments[2].find("secret"), std::string::npos);
    EXPECT_EQ(arguments[4], std::string(15, ' '));

    std::string ofClient[] = {"zarc", "-pasword=secret", "-vmcpw=secret", "-vmchost=uri",
                              "-description=pw=x"};
    for (int i = 0; i < 5; ++i) words[i] = ofClient[i].data();
    hidePasswords(5, words);
    EXPECT_EQ(ofClient[1] + ofClient[2], "-pasword       -vmcpw       ");
    EXPECT_EQ(ofClient[3] + ofClient[4], "-vmchost=uri-description=pw=x");
    std::string login[] = {"zarc", "Set", "-type=guest", "pass", "web", "anna", "secret"};
    char* of[7];
    for (int i = 0; i < 7; ++i) of[i] = login[i].data();
    hidePasswords(7, of);
    EXPECT_EQ(login[5] + login[6], "anna      ");
}

TEST(AnswersByKey, areWhatTheMessageAccepts) {
    struct {
        const char *key, *answer;
        std::optional<std::int32_t> result;
    } const cases[] = {
        {"\nC", "", 1},
        {"\nC", "c", 2},
        {"\nC", "x", std::nullopt},
        {"#", "12", -12},
        {"#", "12a", std::nullopt},
        {"*", "no", 256 + 'n'},
        {"Y*", "y", 1},
        {"#", "99999999999", std::nullopt},
    };
    for (const auto& c : cases) EXPECT_EQ(answerByKey(c.key, c.answer), c.result) << c.key << ' ' << c.answer;
}

std::string cut(const char* text, std::size_t width) {
    TextLines lines(text);
    std::string all;
    for (int most = 1000; most > 0; --most) {
        const auto line = lines.next(width);
        if (!line) return all;
        EXPECT_LE(characters(*line), std::max<std::size_t>(width, 1) + 1) << text;
        all += *line + '|';
    }
    return "endless";
}

TEST(TextLines, areCutAtBlanksOrInWords) {
    struct {
        const char* text;
        std::size_t width;
        const char* lines;
    } const cases[] = {
        {"A~B", 20, "A\n|B|"},
        {"A\\~B", 20, "A~B|"},
        {"one two three", 9, "one two |three|"},
        {"a verylongword", 8, "a veryl-|ongword|"},
        {"hello world", 5, "hello|world|"},
        {"12345~6", 5, "12345\n|6|"},
        {"\xC3\xA4\xC3\xB6\xC3\xBC", 2, "\xC3\xA4-|\xC3\xB6\xC3\xBC|"},  // no half characters
        {"abc", 1, "a|b|c|"},
        {"abc", 0, "a|b|c|"},
        {"\xFF\xFE", 1, "\xFF|\xFE|"},
        {"", 5, ""},
    };
    for (const auto& c : cases) EXPECT_EQ(cut(c.text, c.width), c.lines) << c.text << " at " << c.width;
}

TEST(Cells, showNumbersWithSeparators) {
    NationalFormats formats;
    formats.thousandsSeparator = u',';
    formats.decimalSeparator = u'.';
    const Present<NationalFormats> present(formats);
    struct {
        const char* number;
        unsigned decimals;
        const char* shown;
    } const cases[] = {
        {"1234.56", 1, "1,234.6"},
        {"-0.05", 1, "-0.1"},
        {"999.95", 1, "1,000.0"},
        {"0.04", 1, "0.0"},
        {"-0.04", 1, "0.0"},
        {"12345678901", 0, "12,345,678,901"},
        {"x1", 1, "x1"},
        {"", 1, ""},
        {"7", 2, "7.00"},
        {"1234567890123456789012345678901234567890", 0, "1234567890123456789012345678901234567890"},
    };
    for (const auto& c : cases) EXPECT_EQ(admFormatDecimal(c.number, c.decimals), c.shown) << c.number;
    EXPECT_EQ(admAlignField("ab", 5, CellAlignment::right), "   ab");
    EXPECT_EQ(admAlignField("ab", 5, CellAlignment::centre), " ab  ");
}

// --- Answers, as a server may send them ---

class Answer {
public:
    Answer& bytes(std::string_view text) {
        data += text;
        return *this;
    }
    Answer& u16(unsigned value) { return bytes({std::string{char(value >> 8), char(value)}}); }
    Answer& text(std::string_view text) { return u16(static_cast<unsigned>(text.size())).bytes(text); }
    Answer& table(std::initializer_list<std::pair<const char*, int>> columns) {
        bytes("\2").u16(static_cast<unsigned>(columns.size())).text("");
        for (const auto& [heading, width] : columns)
            u16(static_cast<unsigned>(width)).bytes("\1").text(heading);
        return *this;
    }
    Answer& cell(std::string_view value) { return bytes({"\1\0\0\0", 4}).text(value); }
    Answer& endTable() { return bytes({"\xFF\0\0\0\0\0", 6}); }
    Answer& end(unsigned result) { return bytes("\xFF").u16(result).bytes({"\0\0\0\0", 4}); }

    std::string data;
};

class Answers : public testing::Test {
protected:
    Answers() {
        clientOptions options;
        options.commMethod = CommMethod::tsMem;
        state.session = new_SessionObject(std::make_shared<OptionSet>(options));
        state.mode = AdminMode::batch;  // nobody signs on again
        state.quiet = true;
    }
    // What goes to a file.
    std::string shown(const Answer& answer, std::int32_t result) {
        state.responsePiece = answer.data;
        state.responseAt = 0;
        state.redirectDepth = 0;
        state.redirectStream.reset(std::tmpfile());
        EXPECT_EQ(ProcessCommandResponse(state).number(), result);
        std::string text(std::size_t(std::ftell(state.redirectStream.get())), '\0');
        std::rewind(state.redirectStream.get());
        EXPECT_EQ(std::fread(text.data(), 1, text.size(), state.redirectStream.get()), text.size());
        return text;
    }
    std::string table(const Answer& answer, AnswerTable::Layout layout) {
        state.responsePiece = answer.data;
        state.responseAt = 1;  // behind the type of the record
        AnswerStream stream(state);
        std::string text;
        AnswerTable(stream, layout, [&](const std::string& line) { text += line; }).print();
        return text;
    }

    TestProcess process;
    admState state;
};

TEST_F(Answers, areColumnsOrListsOrRowsForPrograms) {
    const Answer answer = Answer()
                              .table({{"Name", 6}, {"Long heading", 5}})
                              .cell("a")
                              .cell("b,c")
                              .cell("many words here")
                              .cell("\"d~e")
                              .endTable();
    EXPECT_EQ(table(answer, {.width = 30}),
              "\n"
              "Name       Long\n"
              "           heading\n"
              "------     -------\n"
              "a          b,c\n"
              "many       \"d\n"
              " words      e\n"
              " here\n");
    EXPECT_EQ(table(answer, {.width = 13}),
              "\n"
              "        Name: a\n"
              "Long heading: b,c\n\n"
              "        Name: many words\n"
              "               here\n"
              "Long heading: \"d\n"
              "               e\n\n")
        << "no room at all";
    EXPECT_EQ(table(answer, {.delimiter = ','}), "a,\"b,c\"\nmany words here,\"\"\"d\ne\"\n");
    EXPECT_EQ(table(answer, {.width = 30, .dataOnly = true}).substr(0, 14), "a          b,c");
}

TEST_F(Answers, goOnInTheirLineAndEndWithTheirCode) {
    EXPECT_EQ(shown(Answer().bytes("\1").text("one, ").bytes("\1").text("two~").end(0), 0), "one, two\n");
    EXPECT_EQ(shown(Answer().bytes("\1").text("open").end(8), 8), "open\n");
    EXPECT_EQ(shown(Answer().bytes({"\0\0", 2}).bytes("\3").bytes("0123456789").text("block").end(0), 0),
              "block\n");
}

TEST_F(Answers, ofAnyBytesEnd) {
    std::mt19937 random(7);
    const auto below = [&](unsigned limit) {
        return std::uniform_int_distribution<unsigned>(0, limit - 1)(random);
    };
    for (int round = 0; round < 2000; ++round) {
        Answer answer;
        for (unsigned i = below(8); i-- > 0;) {
            constexpr char types[] = {1, 2, 3, 4, 5, 0, 10, 12};
            if (below(3) == 0) answer.table({{"a", int(below(65536))}, {"", 0}}).cell("x");
            answer.bytes({&types[below(8)], 1});
            for (unsigned n = below(40); n-- > 0;)
                answer.bytes(std::string(1, char(below(4) == 0 ? below(256) : below(3))));
        }
        state.ends = false;
        state.responsePiece = answer.data;
        state.responseAt = 0;
        state.redirectDepth = 0;
        state.redirectStream.reset(std::fopen("/dev/null", "we"));
        (void)ProcessCommandResponse(state);
        EXPECT_TRUE(state.ends || state.responseAt <= state.responsePiece.size());
    }
}

}  // namespace
}  // namespace zar
