#include "platform/registry/profile.h"

#include <gtest/gtest.h>

#include "platform/errors.h"
#include "platform/test_machine.h"
#include "platform/text/unicode.h"

namespace zar {
namespace {

constexpr const WCHAR* file = u"C:\\p.ini";

std::u16string value(const WCHAR* section, const WCHAR* key) {
    WCHAR buffer[100];
    const DWORD size = GetPrivateProfileStringW(section, key, u"none", buffer, 100, file);
    return {buffer, size};
}

TEST(Profiles, valuesAreFoundWithoutCase) {
    TestMachine machine;
    machine.write("p.ini", "; c\r\n[One]\r\n Key = a b \r\nQuoted=\" x \"\r\nempty=\r\n\r\n[two]\nkey=2\n");
    struct {
        const WCHAR* section;
        const WCHAR* key;
        std::u16string_view value;
    } const cases[] = {{u"ONE", u"key", u"a b"}, {u"one", u"quoted", u" x "},  {u"one", u"empty", u""},
                       {u"Two", u"KEY", u"2"},   {u"two", u"quoted", u"none"}, {u"three", u"key", u"none"}};
    for (const auto& c : cases)
        EXPECT_EQ(value(c.section, c.key), c.value) << toUtf8(c.section) << toUtf8(c.key);
    WCHAR small[3];
    EXPECT_EQ(GetPrivateProfileStringW(u"one", u"key", nullptr, small, 3, file), 2u);
    EXPECT_EQ(std::u16string(small), u"a ");
}

TEST(Profiles, sectionsComeAsALineList) {
    TestMachine machine;
    machine.write("p.ini", "[s]\na=1\n;x\nb=22\n[t]\nc=3\n");
    WCHAR buffer[16];
    EXPECT_EQ(GetPrivateProfileSectionW(u"s", buffer, 16, file), 9u);
    EXPECT_EQ(std::u16string(buffer, 10), std::u16string(u"a=1\0b=22\0\0", 10));
    EXPECT_EQ(GetPrivateProfileSectionW(u"s", buffer, 10, file), 9u);
    EXPECT_EQ(GetPrivateProfileSectionW(u"s", buffer, 9, file), 7u);  // cut: size - 2
    EXPECT_EQ(std::u16string(buffer, 9), std::u16string(u"a=1\0b=2\0\0", 9));
    EXPECT_EQ(GetPrivateProfileSectionW(u"none", buffer, 16, file), 0u);
}

TEST(Profiles, writingChangesOneLine) {
    TestMachine machine;
    EXPECT_TRUE(WritePrivateProfileStringW(u"s", u"a", u"1", file));
    EXPECT_TRUE(WritePrivateProfileStringW(u"t", u"b", u"é", file));
    EXPECT_TRUE(WritePrivateProfileStringW(u"S", u"c", u"3", file));
    EXPECT_TRUE(WritePrivateProfileStringW(u"s", u"A", u"2", file));
    EXPECT_EQ(machine.read("p.ini"), "[s]\r\nA=2\r\nc=3\r\n[t]\r\nb=\xC3\xA9\r\n");
    EXPECT_TRUE(WritePrivateProfileStringW(u"s", u"a", nullptr, file));
    EXPECT_TRUE(WritePrivateProfileStringW(u"t", nullptr, nullptr, file));
    EXPECT_TRUE(WritePrivateProfileStringW(u"none", nullptr, nullptr, file));
    EXPECT_EQ(machine.read("p.ini"), "[s]\r\nc=3\r\n");
    EXPECT_FALSE(WritePrivateProfileStringW(u"s", u"a", u"1", u"C:\\none\\p.ini"));

    machine.write("p.ini", std::string("\xFF\xFE[\0s\0]\0\n\0", 10));
    EXPECT_TRUE(WritePrivateProfileStringW(u"s", u"a", u"1", file));
    EXPECT_EQ(value(u"s", u"a"), u"1");
    EXPECT_TRUE(machine.read("p.ini").starts_with("\xFF\xFE"));
}

}  // namespace
}  // namespace zar
