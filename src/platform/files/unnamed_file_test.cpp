#include "platform/files/unnamed_file.h"

#include <filesystem>

#include "platform/errors.h"
#include "platform/files/files.h"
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
    {
        const Handle given(createUnnamedFile(u"C:\\d\\", WRITE_DAC));
        const Handle left(createUnnamedFile(u"\\\\?\\C:\\d\\", 0));
        ASSERT_TRUE(given.good() && left.good());
        DWORD done = 0;
        EXPECT_TRUE(WriteFile(given, "whole", 5, &done, nullptr));
        EXPECT_EQ(objects(), 1);
        EXPECT_EQ(giveName(given, u"C:\\d\\taken"), ERROR_ALREADY_EXISTS);
        EXPECT_TRUE(mayStandBeside(given, u"C:\\d\\taken"));
        EXPECT_FALSE(mayStandBeside(given, u"C:\\d\\f"));
        EXPECT_TRUE(mayStandBeside(given, u"C:\\elsewhere\\f"));
        EXPECT_EQ(giveName(given, u"C:\\none\\f"), ERROR_PATH_NOT_FOUND);
        EXPECT_EQ(giveName(given, u"C:\\d\\f"), 0u);
    }
    EXPECT_EQ(objects(), 2);
    EXPECT_EQ(box.read("d/f"), "whole");
    EXPECT_EQ(box.read("d/taken"), "old");

    EXPECT_EQ(createUnnamedFile(u"C:\\none\\", 0), INVALID_HANDLE_VALUE);
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
}

}  // namespace
}  // namespace zar
