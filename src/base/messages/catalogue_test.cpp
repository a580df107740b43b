#include "base/messages/catalogue.h"

#include <gtest/gtest.h>

#include <random>

#include "base/messages/message_file.h"
#include "platform/text/text.h"

namespace zar {
namespace {

MessageFile fileOf(std::string_view text) {
    Catalogue catalogue = readCatalogue(text);
    for (const std::string& error : catalogue.errors) ADD_FAILURE() << error;
    MessageFile file;
    EXPECT_TRUE(file.parse(buildRepository(catalogue)).ok());
    return file;
}

template <class... Args>
std::string say(const MessageFile& file, std::uint16_t number, const Args&... args) {
    const auto read = file.read(number);
    const auto* message = std::get_if<MessageTemplate>(&read);
    if (!message) return "no message";
    std::u16string text;
    message->append(text, Inserts<Args...>(args...));
    return toUtf8(text);
}

TEST(Catalogue, becomesARepositoryThatSaysTheSame) {
    const MessageFile file = fileOf(R"(
# a comment
formats 3 2 1
12 Z "100%% of \"it\"\n"
13 I "file %s not found" # an id in front, a line end behind
14 W "%2$s before %1$s"
15 L "[%*d] [%-8.3s] %%n %5.2f"
16 R "Go on? " YNAC
12345 E "\tx"
)");
    EXPECT_EQ(file.dateFormat(), 3);
    EXPECT_EQ(say(file, 12), "100% of \"it\"\n");
    EXPECT_EQ(say(file, 13, u"a.txt"), "KMQ0013I file a.txt not found\n");
    EXPECT_EQ(say(file, 14, "first", u"second"), "KMQ0014W second before first\n");
    EXPECT_EQ(say(file, 15, 6, 42, "abcdef", 1.5), "[    42] [abc     ] %n  1.50");
    EXPECT_EQ(say(file, 13), "KMQ0013I file  not found\n");  // a missing insert leaves its place empty
    EXPECT_EQ(std::get<MessageTemplate>(file.read(16)).answers, "YNAC");
    EXPECT_EQ(say(file, 12345), "KMQ2345E \tx\n");
    EXPECT_EQ(std::get<MessageFile::Fault>(file.read(17)), MessageFile::Fault::noMessage);
}

TEST(Catalogue, longTextsTakeSeveralSegments) {
    const std::string part(400, 'p');
    const MessageFile file = fileOf("7 E \"" + part + "%s" + part + "\"\n");
    EXPECT_EQ(say(file, 7, "|"), "KMQ0007E " + part + "|" + part + "\n");
}

TEST(Catalogue, refusesRowsThatCannotBePrinted) {
    for (const char* row : {"x E \"t\"", "0 E \"t\"", "70000 E \"t\"", "5 Q \"t\"", "5 E t", "5 E \"%n\"",
                            "5 E \"%2$s\"", "5 E \"%1$s %1$s\"", "5 E \"t\" YES now", "5 E \"open",
                            "5 E \"a\"\n5 E \"b\"", "6 E \"a\"\n5 E \"b\"", "formats 1 x"}) {
        const Catalogue catalogue = readCatalogue(row);
        EXPECT_EQ(catalogue.errors.size(), 1U) << row;
    }
}

TEST(Repository, formatsOfAFileReachNoForeignMemory) {
    // A record as a stranger could write it: printf form with "%n" and more conversions than inserts.
    Catalogue catalogue = readCatalogue("9 Z \"aaaaaaaaaaaa\"");
    std::vector<std::uint8_t> bytes = buildRepository(catalogue);
    const std::string text = "aaaaaaaaaaaa", foreign = "%n%s%s%99s%n";
    const auto at = std::search(bytes.begin(), bytes.end(), text.begin(), text.end());
    ASSERT_NE(at, bytes.end());
    std::copy(foreign.begin(), foreign.end(), at);
    MessageFile file;
    ASSERT_TRUE(file.parse(bytes).ok());
    EXPECT_EQ(say(file, 9, "x").substr(0, 3), "%nx");
}

// Random damage in a small repository, in its header, index and records.
TEST(Repository, survivesDamage) {
    Catalogue catalogue =
        readCatalogue("1 E \"one %s two %d\"\n2 R \"three\" YN\n3 W \"%3$s %*d %1$s\"\n4 I \"" +
                      std::string(600, 'x') + "%s\"");
    const std::vector<std::uint8_t> built = buildRepository(catalogue);
    // The same with an index for these few numbers only, to be quick: records begin in unit 3.
    const std::size_t records = std::size_t{64} * (static_cast<std::size_t>(built[64] << 8 | built[65]) - 1);
    std::vector<std::uint8_t> whole(built.begin(), built.begin() + 128);
    for (std::size_t entry = 64; entry < 72; entry += 2) {
        const std::size_t unit =
            static_cast<std::size_t>(built[entry] << 8 | built[entry + 1]) - records / 64 + 2;
        whole[entry] = 0;
        whole[entry + 1] = static_cast<std::uint8_t>(unit);
    }
    whole.insert(whole.end(), built.begin() + static_cast<std::ptrdiff_t>(records), built.end());

    std::mt19937 random(1);
    for (int round = 0; round < 100000; ++round) {
        std::vector<std::uint8_t> bytes = whole;
        for (int damage = 0; damage < 4; ++damage)
            bytes[64 + random() % (bytes.size() - 64)] = static_cast<std::uint8_t>(random());
        if (round == 0)
            bytes = whole;
        else if (random() % 8 == 0)
            bytes.resize(random() % bytes.size());
        MessageFile file;
        if (file.parse(std::move(bytes)).failed()) continue;
        if (round == 0) {
            EXPECT_EQ(say(file, 1, u"x", 5), "KMQ0001E one x two 5\n");
        }
        for (std::uint16_t number = 0; number < 6; ++number) say(file, number, u"insert", 5);
    }
}

}  // namespace
}  // namespace zar
