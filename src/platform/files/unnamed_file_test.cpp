/*
 * Follows unnamed files from their creation to a name in a real directory, and checks what a
 * removed folder answers.
 */
#include "platform/files/unnamed_file.h"

#include <filesystem>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/folder.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(UnnamedFile, isFoundOnceItHasAName) {
    TestMachine box;
    box.write("d/taken", "old");
    const auto objects = [&] {
        return std::distance(std::filesystem::directory_iterator(box.linuxPath("d")), {});
    };
    DWORD error = 0;
    const FolderPtr folder = Folder::open(u"C:\\d", Folder::Links::refuse, error);
    ASSERT_TRUE(folder);
    {
        const Handle given(createUnnamedFile(*folder, WRITE_DAC)), left(createUnnamedFile(*folder, 0));
        ASSERT_TRUE(given.good() && left.good());
        DWORD done = 0;
        EXPECT_TRUE(WriteFile(given, "whole", 5, &done, nullptr));
        // Just "taken" is listed, though two unnamed files are open.
        EXPECT_EQ(objects(), 1);
        EXPECT_EQ(giveName(given, u"C:\\d\\taken"), ERROR_ALREADY_EXISTS);
        EXPECT_EQ(giveName(given, u"C:\\none\\f"), ERROR_PATH_NOT_FOUND);
        EXPECT_EQ(giveName(given, folder->nameOf(u"f")), 0u);
    }
    // With the handles closed, "f" has joined "taken", and the file that got no name is gone.
    EXPECT_EQ(objects(), 2);
    EXPECT_EQ(box.read("d/f"), "whole");
    EXPECT_EQ(box.read("d/taken"), "old");

    // The folder object outlives its directory, so its open descriptor meets a link count of zero.
    std::filesystem::remove_all(box.linuxPath("d"));
    EXPECT_EQ(createUnnamedFile(*folder, 0), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
}

}  // namespace
}  // namespace zar
