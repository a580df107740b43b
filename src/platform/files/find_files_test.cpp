/*
 * Checks listings at three levels: the find calls with their patterns, DirectoryReader by itself,
 * and how remembered mounts change what a listing shows. The helper find runs a search to its end
 * and gives back the names and the last error. Linux promises no order of entries, so most results
 * are sorted or only counted. The mount tests build a second Machine over the same directory and
 * make it the present one, which stands for a later run of the program.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>

#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/files/links.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/mounts.h"

namespace zar {
namespace {

// A search that ran through leaves ERROR_NO_MORE_FILES in error; one that never began leaves its
// reason. The code is read while the search handle is still open, so closing it cannot change the
// code.
std::vector<std::string> find(const char16_t* pattern, DWORD* error = nullptr) {
    std::vector<std::string> names;
    WIN32_FIND_DATAW found;
    const Handle search(FindFirstFileW(pattern, &found));
    if (!search.good()) {
        if (error) *error = GetLastError();
        return names;
    }
    do names.push_back(toUtf8(found.cFileName));
    while (FindNextFileW(search, &found));
    if (error) *error = GetLastError();
    return names;
}

TEST(FindFile, listsDotsFirstAndMatchesPatterns) {
    TestMachine box;
    for (const char* name : {"b.txt", "a.txt", "a.bak", "ab", "d/x"}) box.write(name, "1");
    struct {
        const char16_t* pattern;
        std::vector<std::string> names;
        DWORD error;
    } const cases[] = {
        {u"C:\\*", {".", "..", "a.bak", "a.txt", "ab", "b.txt", "d"}, ERROR_NO_MORE_FILES},
        {u"C:\\*.*", {".", "..", "a.bak", "a.txt", "ab", "b.txt", "d"}, ERROR_NO_MORE_FILES},
        {u"C:\\*.txt", {"a.txt", "b.txt"}, ERROR_NO_MORE_FILES},
        {u"C:\\a?", {"ab"}, ERROR_NO_MORE_FILES},
        {u"C:\\A*", {}, ERROR_FILE_NOT_FOUND},
        {u"C:\\ab", {"ab"}, ERROR_NO_MORE_FILES},
        {u"C:\\AB", {}, ERROR_FILE_NOT_FOUND},
        {u"C:\\d\\*", {".", "..", "x"}, ERROR_NO_MORE_FILES},
        {u"C:\\none", {}, ERROR_FILE_NOT_FOUND},
        {u"C:\\none\\*", {}, ERROR_PATH_NOT_FOUND},
        {u"C:\\none\\x", {}, ERROR_PATH_NOT_FOUND},
        {u"C:\\ab\\*", {}, ERROR_DIRECTORY},
        {u"C:\\", {}, ERROR_FILE_NOT_FOUND},
    };
    for (const auto& row : cases) {
        DWORD error = 0;
        std::vector<std::string> names = find(row.pattern, &error);
        // Checked before sorting, which would hide the order: a listing that starts with "." must
        // go on with "..".
        if (names.size() > 2) {
            EXPECT_TRUE(names[0] != "." || names[1] == "..");
        }
        std::sort(names.begin(), names.end());
        EXPECT_EQ(names, row.names) << toUtf8(row.pattern);
        EXPECT_EQ(error, row.error) << toUtf8(row.pattern);
    }
}

TEST(FindFile, findsAllSpellingsWhenCaseDoesNotMatter) {
    TestMachine box;
    for (const char* name : {"makefile", "MAKEFILE", "Makefile"}) box.write(name, name);
    // Case still matters here, so the two other spellings are not found.
    EXPECT_EQ(find(u"C:\\makefile"), std::vector<std::string>{"makefile"});
    box.machine().setCaseSensitive(false);
    std::vector<std::string> names = find(u"C:\\makefile");
    // Exactly three: the asked-for spelling is put in front and must not turn up again in the
    // walk.
    ASSERT_EQ(names.size(), 3u);
    EXPECT_EQ(names[0], "makefile");  // the one that was asked for
    // No file is spelled like this, so nothing is put in front, and all three still match.
    EXPECT_EQ(find(u"C:\\MakeFile").size(), 3u);
}

TEST(FindFile, tellsTheKindOfEachObject) {
    TestMachine box;
    box.write("file", "12345");
    box.write("dir/x", "1");
    ASSERT_EQ(symlink("dir", box.linuxPath("link").c_str()), 0);
    ASSERT_EQ(mkfifo(box.linuxPath("pipe").c_str(), 0600), 0);
    ASSERT_TRUE(SetFileAttributesW(u"C:\\file", FILE_ATTRIBUTE_SYSTEM));
    box.write("sparse", "");
    // Grows the file to 1 MiB without writing, so it has a size but no blocks.
    ASSERT_EQ(truncate(box.linuxPath("sparse").c_str(), 1 << 20), 0);
    std::map<std::string, WIN32_FIND_DATAW> all;
    WIN32_FIND_DATAW found;
    const Handle search(FindFirstFileW(u"C:\\*", &found));
    // The first entry came with FindFirstFileW, hence a loop that stores before it asks for the
    // next.
    do all[toUtf8(found.cFileName)] = found;
    while (FindNextFileW(search, &found));
    struct {
        const char* name;
        DWORD attributes, tag, size;
    } const cases[] = {
        {"file", FILE_ATTRIBUTE_SYSTEM, 0, 5},
        {"dir", FILE_ATTRIBUTE_DIRECTORY, 0, 0},
        {"link", FILE_ATTRIBUTE_REPARSE_POINT, IO_REPARSE_TAG_SYMLINK, 0},
        {"pipe", FILE_ATTRIBUTE_DEVICE, 0, 0},
        {"sparse", FILE_ATTRIBUTE_SPARSE_FILE, 0, 1 << 20},
    };
    for (const auto& row : cases) {
        // A name that was not listed gives a zeroed entry here, which fails because each row
        // expects some attribute.
        EXPECT_EQ(all[row.name].dwFileAttributes, row.attributes) << row.name;
        EXPECT_EQ(all[row.name].dwReserved0, row.tag) << row.name;
        EXPECT_EQ(all[row.name].nFileSizeLow, row.size) << row.name;
    }
}

TEST(DirectoryReader, readsManyEntriesOnceEach) {
    TestMachine box;
    constexpr int count = 5000;  // several buffers
    for (int i = 0; i < count; ++i) box.write("many/a rather long file name " + std::to_string(i), "");
    DirectoryReader reader;
    DirectoryEntry entry;
    ASSERT_EQ(reader.open(u"C:\\many"), 0u);
    std::vector<std::u16string> names;
    while (reader.next(entry)) {
        EXPECT_TRUE(entry.plain);
        names.push_back(entry.name);
    }
    // The loop also ends on a failure, so the error has to be asked for.
    EXPECT_EQ(reader.error(), 0u);
    std::sort(names.begin(), names.end());
    EXPECT_EQ(std::unique(names.begin(), names.end()) - names.begin(), count);
}

// The same facts come by three ways: from the walk, from readEntry for a single path, and from an
// open handle. They must agree, or a program that lists a file and then opens it would see it
// change.
TEST(DirectoryReader, agreesWithTheOpenFile) {
    TestMachine box;
    box.write("f", "12345");
    // The named stream is what keeps f from being plain; g has none.
    ASSERT_TRUE(writePath(u"C:\\f:stream", "x"));
    box.write("g", "1");
    DirectoryReader reader;
    DirectoryEntry entry, one;
    ASSERT_EQ(reader.open(u"C:\\"), 0u);
    while (reader.next(entry)) {
        const std::u16string path = u"C:\\" + entry.name;
        ASSERT_EQ(readEntry(path, one), 0u);
        EXPECT_EQ(one.name, entry.name);
        EXPECT_EQ(one.plain, entry.plain);
        EXPECT_EQ(one.plain, entry.name == u"g");
        EXPECT_EQ(one.fileIndex, entry.fileIndex);
        BY_HANDLE_FILE_INFORMATION information;
        ASSERT_TRUE(GetFileInformationByHandle(openPath(path), &information));
        EXPECT_EQ(information.dwFileAttributes, entry.attributes);
        // Only the low 32 bits are compared, here and for the change time.
        EXPECT_EQ(information.nFileIndexLow, static_cast<DWORD>(entry.fileIndex));
        EXPECT_EQ(information.ftLastWriteTime, entry.lastWriteTime);
        FILE_BASIC_INFO basic;
        ASSERT_TRUE(GetFileInformationByHandleEx(openPath(path), FileBasicInfo, &basic, sizeof basic));
        EXPECT_EQ(static_cast<DWORD>(basic.ChangeTime.QuadPart), entry.changeTime.dwLowDateTime);
    }
}

// /proc reached by way of the root drive shows nothing but the dots, at any depth. With the drive
// P: mapped to it, it is listed in full. Its content varies, so a lower bound has to do.
TEST(Mounts, pseudoFileSystemsAreEmptyWithoutADriveOfTheirOwn) {
    TestMachine box;
    box.machine().paths().mapDrive(u'R', "/");
    box.machine().paths().mapDrive(u'P', "/proc");
    EXPECT_EQ(find(u"R:\\proc\\*"), (std::vector<std::string>{".", ".."}));
    EXPECT_EQ(find(u"R:\\proc\\self\\*"), (std::vector<std::string>{".", ".."}));
    EXPECT_GT(find(u"P:\\*").size(), 10u);
    EXPECT_GT(find(u"R:\\*").size(), 10u);
    DWORD error = 0;
    find(u"R:\\zar-none", &error);  // the root directory is no mount that could be missing
    EXPECT_EQ(error, ERROR_FILE_NOT_FOUND);
}

TEST(Mounts, aMissingOneIsUnreadableAndNeverEmpty) {
    TestMachine box;
    // A file in the folder beneath the mount point. It must not be shown in place of the missing
    // mount's content.
    box.write("disk/left-over", "");
    box.write("other/x", "");
    MountMemory& mounts = box.machine().mounts();
    mounts.remember(box.linuxPath("disk"));
    // This folder is never created; it exists only as a remembered mount.
    mounts.remember(box.linuxPath("media/stick"));
    std::filesystem::create_directory(box.linuxPath("media"));

    Machine next(box.machine().directory());  // it is remembered between runs
    const Present<Machine> present(next);
    DWORD error = 0;
    EXPECT_TRUE(find(u"C:\\disk\\*", &error).empty());
    // An empty listing would look as if all files had been deleted, so the search has to fail
    // instead.
    EXPECT_EQ(error, ERROR_NOT_READY);
    EXPECT_EQ(find(u"C:\\other\\*").size(), 3u);

    // Its directory went with it: still listed, still unreadable.
    EXPECT_EQ(find(u"C:\\media\\*"), (std::vector<std::string>{".", "..", "stick"}));
    EXPECT_TRUE(find(u"C:\\media\\stick\\*", &error).empty());
    EXPECT_EQ(error, ERROR_NOT_READY);

    next.mounts().forget(box.linuxPath("media/stick"));
    // Once forgotten, the mount is an ordinary missing folder: it is gone from the listing, and
    // the path is not found.
    EXPECT_EQ(find(u"C:\\media\\*").size(), 2u);
    EXPECT_TRUE(find(u"C:\\media\\stick\\*", &error).empty());
    EXPECT_EQ(error, ERROR_PATH_NOT_FOUND);
}

// Both machines exist before anything is remembered, so each must merge its change into the file
// rather than write out its own view. The file goes from /a to /a /b, then /a /b /c, and
// forgetting /a leaves /b and /c, though "other" never remembered /c itself.
TEST(Mounts, processesOfOneMachineRememberTogether) {
    TestMachine box;
    Machine one(box.machine().directory()), other(box.machine().directory());
    one.mounts().remember("/a");
    other.mounts().remember("/b");
    one.mounts().remember("/c");
    other.mounts().forget("/a");
    const Machine next(box.machine().directory());
    std::string text;
    ASSERT_EQ(readWholeFile(next.file("mounts"), text), 0u);
    EXPECT_EQ(text, "/b\n/c\n");
}

TEST(Mounts, localOnesAreRememberedWhenAWalkEntersThem) {
    TestMachine box;
    box.write("disk/x", "1");
    box.write("source/y", "2");
    // Seeing y instead of x proves that the bind mount covers the folder. This listing is also the
    // walk that makes the mount remembered.
    const auto list = [] { return find(u"C:\\disk\\*") == std::vector<std::string>{".", "..", "y"} ? 0 : 1; };
    const int result = withMount("bind", box.linuxPath("disk"), list, 0, box.linuxPath("source"));
    if (result == cannotMount) GTEST_SKIP() << "may not mount here";
    ASSERT_EQ(result, 0);
    // Here, outside the child's mounts, it is missing.
    Machine next(box.machine().directory());
    const Present<Machine> present(next);
    DWORD error = 0;
    EXPECT_TRUE(find(u"C:\\disk\\*", &error).empty());
    EXPECT_EQ(error, ERROR_NOT_READY);
}

}  // namespace
}  // namespace zar
