#include "system/hard_links.h"

#include <gtest/gtest.h>

#include "platform/directory_reader.h"
#include "platform/files.h"
#include "platform/links.h"
#include "platform/text.h"
#include "system/path_parsing.h"
#include "system/renaming.h"
#include "system/test_network.h"

namespace zar {
namespace {

void walk(std::u16string_view directory) {
    DirectoryReader reader;
    DirectoryEntry entry;
    ASSERT_EQ(reader.open(directory), 0u);
    while (reader.next(entry)) {
    }
}

fileSpec_t onDriveC(std::u16string_view hl, std::u16string_view ll) {
    fileSpec_t spec = fmNewFileSpec(u"C:", hl, ll);
    fmResolveVolume(spec);
    return spec;
}

TEST(HardLinkNames, allNamesAreListedWithTheOwnOneFirst) {
    TestComputer computer;
    // The same last component in the root and twice below it.
    computer.write("longname.txt", "x");
    computer.write("sub/other", "one name");
    ASSERT_TRUE(CreateHardLinkW(u"C:\\sub\\longname.txt", u"C:\\longname.txt", nullptr));
    ASSERT_TRUE(CreateHardLinkW(u"C:\\sub\\longna~1", u"C:\\longname.txt", nullptr));
    for (const char16_t* directory : {u"C:\\", u"C:\\sub"}) walk(directory);

    NamesMet met;
    fileSpec_t spec = onDriveC(u"\\sub", u"\\longname.txt");
    ASSERT_TRUE(psIsHardLink(spec, met).ok());
    const std::vector<std::u16string> names = {u"C:\\sub\\longname.txt", u"\\longname.txt",
                                               u"\\sub\\longna~1"};
    EXPECT_EQ(spec.extras->hardLinkNames, names);
    EXPECT_NE(spec.extras->hardLinksHash, 0u);
    EXPECT_EQ(met, (NamesMet{u"\\longname.txt", u"\\sub\\longna~1"}));

    fileSpec_t again = onDriveC(u"\\sub", u"\\longname.txt");
    ASSERT_TRUE(psIsHardLink(again, met).ok());
    EXPECT_EQ(again.extras->hardLinksHash, spec.extras->hardLinksHash);
    EXPECT_EQ(met.size(), 2u);

    fileSpec_t single = onDriveC(u"\\sub", u"\\other");
    ASSERT_TRUE(psIsHardLink(single, met).ok());
    EXPECT_TRUE(single.extras->hardLinkNames.empty());
    EXPECT_EQ(single.extras->hardLinksHash, 0u);
    fileSpec_t missing = onDriveC(u"\\sub", u"\\missing");
    EXPECT_EQ(psIsHardLink(missing, met), rc::notFound);
}

TEST(Renaming, anExistingTargetGivesWayToAFinishedRenameOnly) {
    TestComputer computer;
    computer.write("new", "new");
    computer.write("old", "old");
    EXPECT_EQ(psFileRenameEx(u"C:\\new", u"C:\\old", ExistingTarget::keep), rc::ioFailure);
    EXPECT_EQ(computer.read("old"), "old");
    EXPECT_EQ(psFileRenameEx(u"C:\\missing", u"C:\\old", ExistingTarget::replace), rc::ioFailure);
    EXPECT_EQ(computer.read("old"), "old");

    // The move is refused while somebody uses the source.
    {
        const HANDLE busy = CreateFileW(u"C:\\new", GENERIC_READ, 0, nullptr, OPEN_EXISTING, 0, nullptr);
        ASSERT_NE(busy, INVALID_HANDLE_VALUE);
        EXPECT_EQ(psFileRenameEx(u"C:\\new", u"C:\\old", ExistingTarget::replace), rc::ioFailure);
        EXPECT_EQ(computer.read("old"), "old");
        CloseHandle(busy);
    }

    ASSERT_TRUE(SetFileAttributesW(u"C:\\old", FILE_ATTRIBUTE_READONLY));
    EXPECT_TRUE(psFileRenameEx(u"C:\\new", u"C:\\old", ExistingTarget::replace).ok());
    EXPECT_EQ(computer.read("old"), "new");
    EXPECT_FALSE(computer.exists("new"));
}

}  // namespace
}  // namespace zar
