/*
 * Checks file mappings against what lies on the disk, shared memory against a second handle of the
 * same name, and the line ends that files of the C runtime get in text mode. Expected sizes and
 * offsets follow from the lengths of what is written, so changing a text means working them out
 * again.
 */
#include "platform/files/mappings.h"

#include <unistd.h>

#include <cstdio>
#include <cstring>

#include "platform/files/run_time_files.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

TEST(FileMapping, showsTheFileAndSurvivesItsShrinking) {
    TestMachine box;
    // The letters change at 65536, the first offset after 0 that a view may have. The second view
    // therefore starts with a 'b'.
    const std::string content = std::string(65536, 'a') + std::string(200000, 'b');
    box.write("f", content);
    const Handle file = openPath(u"C:\\f");
    const Handle mapping(CreateFileMappingW(file, nullptr, PAGE_READONLY, 0, 0, nullptr));
    ASSERT_TRUE(mapping.good());
    const auto* all = static_cast<const char*>(MapViewOfFile(mapping, FILE_MAP_READ, 0, 0, 0));
    const auto* part = static_cast<const char*>(MapViewOfFile(mapping, FILE_MAP_READ, 0, 65536, 100));
    ASSERT_TRUE(all && part);
    EXPECT_EQ(std::memcmp(all, content.data(), content.size()), 0);
    EXPECT_EQ(part[0], 'b');
    // The first page still has the file behind it and keeps its 10 bytes. The other places that
    // are read next lie in pages that are wholly beyond the new end.
    ASSERT_EQ(truncate(box.linuxPath("f").c_str(), 10), 0);
    EXPECT_EQ(all[5], 'a');
    // Volatile makes the compiler really read the memory. Both views are asked, since each is
    // mapped by itself and has to be mended by itself.
    EXPECT_EQ(static_cast<const volatile char*>(all)[200000], 0);
    EXPECT_EQ(static_cast<const volatile char*>(part)[50], 0);
    EXPECT_TRUE(UnmapViewOfFile(all));
    EXPECT_TRUE(UnmapViewOfFile(part));
    // The first call has removed the view from the table, so its address is unknown now.
    EXPECT_FALSE(UnmapViewOfFile(part));
    EXPECT_EQ(MapViewOfFile(mapping, FILE_MAP_READ, 0, 4096, 1), nullptr);  // between the grains
    // The mapping was made to be read only, and a view can't have more rights than that.
    EXPECT_EQ(MapViewOfFile(mapping, FILE_MAP_WRITE, 0, 0, 1), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
}

TEST(FileMapping, writesWhereItMay) {
    TestMachine box;
    box.write("f", "0123456789");
    box.write("empty", "");
    const Handle file = openPath(u"C:\\f", GENERIC_READ | GENERIC_WRITE);
    const Handle mapping(CreateFileMappingW(file, nullptr, PAGE_READWRITE, 0, 0, nullptr));
    auto* view = static_cast<char*>(MapViewOfFile(mapping, FILE_MAP_WRITE, 0, 0, 0));
    ASSERT_TRUE(view);
    view[0] = 'x';
    EXPECT_TRUE(UnmapViewOfFile(view));
    // The view is shared, so the write is in the file without any call to save it.
    EXPECT_EQ(box.read("f"), "x123456789");
    EXPECT_EQ(CreateFileMappingW(openPath(u"C:\\empty"), nullptr, PAGE_READONLY, 0, 0, nullptr), nullptr);
    EXPECT_EQ(GetLastError(), ERROR_FILE_INVALID);
}

TEST(FileMapping, sharesMemoryByName) {
    TestMachine box;
    // Without a file the size has to be given. The view with count 0 below then shows all of the
    // 100 bytes.
    const Handle one(CreateFileMappingW(INVALID_HANDLE_VALUE, nullptr, PAGE_READWRITE, 0, 100, u"zar-test"));
    ASSERT_TRUE(one.good());
    const Handle two(OpenFileMappingW(FILE_MAP_WRITE, FALSE, u"zar-test"));
    ASSERT_TRUE(two.good());
    auto* first = static_cast<char*>(MapViewOfFile(one, FILE_MAP_WRITE, 0, 0, 0));
    auto* second = static_cast<char*>(MapViewOfFile(two, FILE_MAP_WRITE, 0, 0, 100));
    ASSERT_TRUE(first && second);
    first[7] = 'x';
    EXPECT_EQ(second[7], 'x');
    EXPECT_TRUE(UnmapViewOfFile(first));
    // Both handles may show the memory at one address or at two.
    if (first != second) {
        EXPECT_TRUE(UnmapViewOfFile(second));
    }
}

TEST(RunTimeFiles, textModeTurnsLineEnds) {
    TestMachine box;
    std::FILE* file = _wfopen(u"C:\\t", u"w");
    ASSERT_TRUE(file);
    for (int i = 0; i < 3000; ++i) std::fputs("a line\n", file);
    ASSERT_EQ(std::fclose(file), 0);
    EXPECT_EQ(box.read("t").substr(0, 16), "a line\r\na line\r\n");
    // On the disk a line has 8 bytes, 6 letters and two for its end, and 3000 of them make 24000.
    // That takes more than one write, so line ends have to come out right across these, too.
    EXPECT_EQ(box.read("t").size(), 24000u);
    file = _wfopen(u"C:\\t", u"a");
    // A \r without \n is no line end, and must pass both ways unchanged.
    std::fputs("last\rone\r", file);
    std::fclose(file);
    file = _wfopen(u"C:\\t", u"rt");
    std::string all;
    char block[1000];
    while (const std::size_t count = std::fread(block, 1, sizeof block, file)) all.append(block, count);
    std::fclose(file);
    // Read back, a line has 7 characters, which makes 21000, and the text that was added has 9.
    EXPECT_EQ(all.size(), 21009u);
    EXPECT_TRUE(all.ends_with("a line\nlast\rone\r"));
    file = _wfopen(u"C:\\b", u"wb");
    std::fputs("a\n", file);
    std::fclose(file);
    EXPECT_EQ(box.read("b"), "a\n");
    EXPECT_EQ(_wfopen(u"C:\\none", u"r"), nullptr);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(_waccess(u"C:\\b", 0), 0);
    EXPECT_EQ(_waccess(u"C:\\none", 0), -1);
}

}  // namespace
}  // namespace zar
