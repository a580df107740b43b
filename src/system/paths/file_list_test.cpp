/*
 * Writes small lists to a test machine, reads them back through FileList and compares the entries,
 * joined with "|", with what is expected. The cases cover ordinary lists, literal quotes, and
 * lines taken exactly as they stand.
 */
#include "system/paths/file_list.h"

#include <gtest/gtest.h>

#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "settings/client_options.h"
#include "settings/current_options.h"

namespace zar {
namespace {

// Leaves wildcards alone, so that read() meets them and refuses the pattern.
std::u16string asTyped(std::u16string_view typed) {
    return std::u16string(typed);
}

// Every entry as its path, or as the code of what is wrong with it.
std::string entriesOf(const TestMachine& machine, const std::string& content) {
    machine.write("list", content);
    FileList list(asTyped);
    EXPECT_EQ(list.open(u"C:\\list"), Rc());
    std::string all;
    while (const auto entry = list.next())
        all += (entry->rc.ok() ? toUtf8(entry->path) : std::to_string(entry->rc.number())) + "|";
    return all;
}

TEST(FileList, namesOneObjectOnALine) {
    const TestMachine machine;
    const std::string longest(6512, 'n');
    // The numbers are codes of refused lines: 177 for an unmatched quote, 104 for a pattern or an
    // empty name, 128 for a name over 6512 characters. The last two contents hold zeros, so their
    // lengths are given; without them the strings would end at the first zero.
    const struct {
        std::string content, entries;
    } cases[] = {
        {"/a\n\n/b\r\n", "/a|/b|"},
        {"\"/a b\"  and more\n'/c d'\n", "/a b|/c d|"},
        {"/a b  \n  /c d e\n", "/a b|/c d e|"},
        {"'/a\n/b'\n", "177|177|"},
        {"/a*\n/b?\n", "104|104|"},
        {"\"\"\n/a\n", "104|/a|"},
        {longest + "x\n/a\n", "128|/a|"},
        {std::string("\xFF\xFE/\0a\0\n\0", 8), "/a|"},
        {std::string("/a\n/b\0\"/c\" \0", 12), "/a\n/b|\"/c\" |"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(entriesOf(machine, c.content), c.entries) << c.content.substr(0, 99);
}

TEST(FileList, takesQuotesAsLettersOnWish) {
    const TestMachine machine;
    clientOptions options;
    options.quotesAreLiteral = true;
    OptionSet set(options);
    // The options must be in force before entriesOf() makes its FileList, which reads them in its
    // constructor.
    const Present<OptionSet> present(set);
    EXPECT_EQ(entriesOf(machine, "\"/a\" b'\n"), "\"/a\" b'|");
}

TEST(FileList, takesLinesOfProgramsAsTheyAre) {
    const TestMachine machine;
    clientOptions options;
    options.wildcardsAreLiteral = true;
    OptionSet set(options);
    const Present<OptionSet> present(set);
    // Only lines with nothing in them are passed over. A single blank, a "#" in front and an open
    // quote all make entries here.
    EXPECT_EQ(entriesOf(machine, "\n/a \n\n \n#b\n\"/c\"\n'd\n"), "/a | |#b|\"/c\"|'d|");
}

}  // namespace
}  // namespace zar
