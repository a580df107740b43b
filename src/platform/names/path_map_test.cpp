/*
 * Checks the translation between Windows and Linux names and paths in both directions, and what a
 * machine keeps of its own name and drives. The name tests work on strings alone. The path tests
 * build a TestMachine, change its computer name, drives or case rule, and then call functions that
 * take no map as an argument but use the one in force. So the box has to exist and be set up
 * before a path is translated. Some tests also make real directories, because long paths and
 * spelling depend on what the disk holds.
 */
#include "platform/names/path_map.h"

#include <gtest/gtest.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <set>

#include "platform/errors.h"
#include "platform/names/volume_names.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"

namespace zar {
namespace {

std::u16string windowsName(std::string_view name) {
    std::u16string out;
    appendWindowsName(out, name);
    return out;
}

TEST(PathMap, everyLinuxNameComesBack) {
    const std::string longName(255, 'x');
    const std::string names[] = {
        "plain.txt",
        "with space",
        " leading",
        "trailing ",
        "trailing.",
        "...",
        "a:b",
        "a\\b",
        "*?\"<>|",
        std::string("\x01\x1F\x7F", 3),
        "gr\xC3\xBC\xC3\x9F",  // two-byte characters
        "\xF0\x9F\x98\x80",    // beyond 16 bits
        "caf\xE9",             // Latin 1
        "\xC3",                // cut
        "\xED\xA0\x80",        // a surrogate in three bytes
        "\xED\xB3\xBF",        // one that the map itself uses
        "\xEF\x80\xBA",        // the private character of ':'
        "\xEF\x80\xAE",        // and of '.'
        "\xEF\x81\x81 icon",   // a private character that means nothing here
        "\xC0\xAF",            // an overlong '/'
        longName,
    };
    for (const std::string& name : names) {
        const std::u16string wide = windowsName(name);
        // The slash is in this list too: a name that gave one would fall apart into two names
        // within a path.
        EXPECT_EQ(wide.find_first_of(u"\\/:*?\"<>|"), std::u16string::npos) << name;
        EXPECT_TRUE(wide.back() != u'.' && wide.back() != u' ') << name;
        // UTF-16 units against bytes: ":" is one of each, while the private character of ":" takes
        // three bytes and becomes two units, U+F080 and U+F03A. A buffer with one unit for each
        // byte is therefore enough.
        EXPECT_LE(wide.size(), name.size());
        // Lone surrogates have to survive this as well: "caf\xE9" holds U+DCE9, which strict UTF-8
        // has no form for.
        EXPECT_EQ(toUtf16(toUtf8(wide)), wide) << name;  // as names travel to the server
        std::string back;
        EXPECT_TRUE(appendLinuxName(back, wide)) << name;
        EXPECT_EQ(back, name);
    }
}

// Coming back is also the proof of being different: if two names shared a Windows form, at most
// one of them could return unchanged. Counting starts at 1 because no Linux name holds a zero
// byte.
TEST(PathMap, allShortByteNamesAreDifferentAndComeBack) {
    std::string name(2, 0);
    for (int first = 1; first < 256; ++first) {
        for (int second = 1; second < 256; ++second) {
            name[0] = static_cast<char>(first);
            name[1] = static_cast<char>(second);
            if (first == '/' || second == '/' || name == "..") continue;
            std::string back;
            ASSERT_TRUE(appendLinuxName(back, windowsName(name))) << first << " " << second;
            ASSERT_EQ(back, name);
        }
    }
}

TEST(PathMap, refusesWhatIsNoName) {
    // Some literals are cut in two because a "b" right after \xF02F would be read as one more hex
    // digit. The name with a zero inside needs its length, or it would end at "a". U+DC2F would be
    // the byte 0x2F, a slash, which is valid UTF-8 and so never needs a surrogate. U+DCC3 U+DCA9
    // are the bytes C3 A9, which already have the form U+00E9.
    const std::u16string names[] = {
        u"",
        u".",
        u"..",
        u"a/b",
        u"a\\b",
        u"a*",
        u"a:b",
        std::u16string(u"a\0b", 3),
        u"\xF02E",   // "." in disguise
        u".\xF02E",  // ".."
        u"a\xF02F"
        u"b",  // a slash in disguise
        u"a\xF02E"
        u"b",             // a dot that needs no disguise
        u"\xD800",        // half a character
        u"\xDC2F",        // stands for no byte
        u"\xDCC3\xDCA9",  // a second spelling of one letter
    };
    for (const std::u16string& name : names) {
        std::string out;
        EXPECT_FALSE(appendLinuxName(out, name)) << toUtf8(name);
    }
}

TEST(LinuxPath, readsEveryFormOfAPath) {
    TestMachine box;
    box.machine().setComputerName(u"pc1");
    const std::string c = box.folder() + "/C";
    std::filesystem::create_directory(box.folder() + "/snap");
    box.machine().paths().mapVolume(u"\\\\?\\GLOBALROOT\\Device\\Snap1", box.folder() + "/snap");
    const std::u16string guid = guidNameOf(*box.machine().paths().drive(u'C'));
    // Four characters of prefix, six of "Volume", two braces and 36 of the GUID. There is no
    // backslash at the end, which the device checks below rely on.
    ASSERT_EQ(guid.size(), 48u);

    // Steps upwards stop at the root of a drive: "C:\a\..\..\b\." goes to a, back to the root,
    // stays there, and ends at b. A relative path has no known root, so its leading ".." stay.
    struct {
        std::u16string path;
        std::string linuxPath;
        std::u16string stream;
    } const cases[] = {
        {u"C:\\a\\b", c + "/a/b", u""},
        {u"c:/a//b\\", c + "/a/b", u""},
        {u"C:\\", c, u""},
        {u"C:", c, u""},
        {u"C:\\a\\..\\..\\b\\.", c + "/b", u""},
        {u"\\a", c + "/a", u""},
        {u"\\\\?\\C:\\a", c + "/a", u""},
        {u"\\\\PC1\\c$\\a", c + "/a", u""},
        {u"\\\\?\\UNC\\pc1\\C$\\a", c + "/a", u""},
        {u"\\\\localhost\\c$", c, u""},
        {u"C:\\a:s", c + "/a", u"s"},
        {u"C:\\a:s:$DATA", c + "/a", u"s"},
        {u"C:\\a::$DATA", c + "/a", u""},
        {u"\\\\?\\GLOBALROOT\\Device\\Snap1\\x\\y", box.folder() + "/snap/x/y", u""},
        {u"\\\\?\\globalroot\\device\\snap1\\x", box.folder() + "/snap/x", u""},
        {guid + u"\\a", c + "/a", u""},
        {u"a\\b", "a/b", u""},
        {u"..\\..\\a", "../../a", u""},
        {u".", ".", u""},
    };
    for (const auto& row : cases) {
        const LinuxPath path(row.path);
        EXPECT_EQ(path.error(), 0u) << toUtf8(row.path);
        EXPECT_EQ(path.view(), row.linuxPath) << toUtf8(row.path);
        // Compares up to the terminating zero, where view() goes by the stored size; the two have
        // to agree.
        EXPECT_EQ(path.c_str(), row.linuxPath) << toUtf8(row.path);
        EXPECT_EQ(path.stream(), row.stream) << toUtf8(row.path);
    }
    EXPECT_TRUE(LinuxPath(u"C:\\").isVolumeRoot());
    EXPECT_FALSE(LinuxPath(u"C:\\a").isVolumeRoot());
    EXPECT_TRUE(LinuxPath(u"\\\\.\\C:").isDevice());
    // One backslash decides: the bare volume name is the device, and with a backslash it is the
    // root directory.
    EXPECT_TRUE(LinuxPath(guid).isDevice());
    EXPECT_FALSE(LinuxPath(guid + u"\\").isDevice());
}

TEST(LinuxPath, refusesPathsThatLeadNowhere) {
    TestMachine box;
    box.machine().setComputerName(u"pc1");
    // The code tells how far the reading came: an unknown computer, a known one without such a
    // share, or a name that cannot exist. With U+F02F taken as a slash, the row with three of them
    // would climb out of its directory as "a/../../b".
    struct {
        const char16_t* path;
        DWORD error;
    } const cases[] = {
        {u"", ERROR_PATH_NOT_FOUND},
        {u"Q:\\a", ERROR_PATH_NOT_FOUND},
        {u"\\\\other\\c$\\a", ERROR_BAD_NETPATH},
        {u"\\\\pc1\\share\\a", ERROR_BAD_NET_NAME},
        {u"\\\\?\\C:\\a\\..\\b", ERROR_INVALID_NAME},  // verbatim paths have no such steps
        {u"\\\\?\\C:\\a/b", ERROR_INVALID_NAME},
        {u"C:\\a*", ERROR_INVALID_NAME},
        {u"C:\\a\xF02F..\xF02F..\xF02F"
         u"b",
         ERROR_INVALID_NAME},
        {u"\\\\?\\Volume{00000000-0000-0000-0000-000000000000}\\a", ERROR_PATH_NOT_FOUND},
    };
    for (const auto& row : cases) EXPECT_EQ(LinuxPath(row.path).error(), row.error) << toUtf8(row.path);
}

TEST(LinuxPath, reachesDirectoriesBeyondTheKernelsLimit) {
    TestMachine box;
    std::u16string wide = u"C:";
    const std::string name(200, 'd');
    // Each level adds 201 bytes, so 30 of them make 6030, well beyond 4095. The shortened path is
    // good only while its object lives, hence the local variable around mkdir.
    for (int depth = 0; depth < 30; ++depth) {
        wide += u"\\" + toUtf16(name);
        const LinuxPath path(wide);
        ASSERT_EQ(path.error(), 0u) << depth;
        ASSERT_EQ(mkdir(path.c_str(), 0755), 0) << depth;
    }
    struct stat facts;
    EXPECT_EQ(stat(LinuxPath(wide).c_str(), &facts), 0);
    // A missing directory is no error when the path is read; only a call on it would fail.
    EXPECT_EQ(LinuxPath(wide + u"\\missing\\" + std::u16string(200, u'x')).error(), 0u);
    // Without a backslash the x's lengthen the last name to 600 characters, more than a single
    // name may have, however the path is reached.
    EXPECT_EQ(LinuxPath(wide + std::u16string(400, u'x')).error(), ERROR_FILENAME_EXCED_RANGE);
}

TEST(LinuxPath, findsOtherSpellingsOnlyWhenCaseDoesNotMatter) {
    TestMachine box;
    box.write("Dir/ReadMe", "1");
    EXPECT_EQ(LinuxPath(u"C:\\dir\\README").view(), box.linuxPath("dir/README"));
    box.machine().setCaseSensitive(false);
    EXPECT_EQ(LinuxPath(u"C:\\dir\\README").view(), box.linuxPath("Dir/ReadMe"));
    // What exists takes the spelling on disk, and the new name stays as typed.
    EXPECT_EQ(LinuxPath(u"C:\\dir\\new").view(), box.linuxPath("Dir/new"));
    box.write("Dir/README", "2");
    // ReadMe and README are both there now, and the exact spelling wins.
    EXPECT_EQ(LinuxPath(u"C:\\Dir\\README").view(), box.linuxPath("Dir/README"));
}

TEST(PathMap, turnsTypedPathsIntoWindowsPaths) {
    TestMachine box;
    PathMap& map = box.machine().paths();
    // D: lies inside the directory of C:, so both hold "/deep/x" and the deeper one must win.
    // "/deeper" only begins with the same letters and belongs to C:.
    map.mapDrive(u'D', box.folder() + "/C/deep");
    map.mapDrive(u'E', "/");
    const std::string c = box.folder() + "/C";
    EXPECT_EQ(windowsPathOf(c + "/a b/c:d"),
              u"C:\\a b\\c\xF03A"
              u"d");
    EXPECT_EQ(windowsPathOf(c + "/deep/x"), u"D:\\x");
    EXPECT_EQ(windowsPathOf(c + "/deeper"), u"C:\\deeper");
    EXPECT_EQ(windowsPathOf(c + "/a/../b/./"), u"C:\\b\\");
    EXPECT_EQ(windowsPathOf(c), u"C:\\");
    EXPECT_EQ(windowsPathOf("/"), u"E:\\");
    EXPECT_EQ(windowsPathOf("/etc/passwd"), u"E:\\etc\\passwd");
    EXPECT_EQ(windowsPathOf("C:\\a"), u"C:\\a");
    EXPECT_EQ(LinuxPath(windowsPathOf("some file")).view(),
              (std::filesystem::current_path() / "some file").string());
}

TEST(PathMap, namesInAFolderDeeperThanASystemPathAreFound) {
    TestMachine box;
    box.machine().paths().mapDrive(u'C', "/");
    const std::filesystem::path before = std::filesystem::current_path();
    const std::string name(200, 'd');
    ASSERT_EQ(chdir(box.folder().c_str()), 0);
    // One name at a time, since no single call takes a path this long: 4096 / 200 + 1 gives 21
    // levels, or 4221 bytes.
    for (std::size_t i = 0; i < PATH_MAX / name.size() + 1; ++i) {
        ASSERT_EQ(mkdir(name.c_str(), 0700), 0);
        ASSERT_EQ(chdir(name.c_str()), 0);
    }
    // Has to be asked while the deep folder is the current directory, as "f" is counted from
    // there.
    const std::u16string found = windowsPathOf("f");
    std::filesystem::current_path(before);
    EXPECT_GT(found.size(), std::size_t{PATH_MAX});
    EXPECT_TRUE(found.ends_with(toUtf16("\\" + name + "\\f")));
}

TEST(PathMap, showsPathsAsPeopleTypeThem) {
    TestMachine box;
    PathMap& map = box.machine().paths();
    map.mapDrive(u'C', "/");
    map.mapDrive(u'D', "/srv/data");
    // The box's own name, so that these server paths lose their host, while "lost" is another
    // computer and stays in front.
    const std::u16string computer = box.machine().computerName();
    struct {
        std::u16string path;
        std::string typed;
    } const cases[] = {
        {u"C:\\home\\anna\\a b", "/home/anna/a b"},
        {u"C:\\home\\", "/home/"},
        {u"C:", "/"},
        {u"C:\\", "/"},
        {u"\\QUEUES\\a", "\\QUEUES\\a"},
        {u"D:\\f", "/srv/data/f"},
        {u"D:", "/srv/data"},
        {u"\\\\?\\C:\\home", "/home"},
        {u"\\\\" + computer + u"\\c$\\home", "/home"},
        {u"\\\\" + computer + u"\\d$", "/srv/data"},
        {u"\\\\lost\\c$\\home", "lost:/home"},
        {u"C:\\...\\*.txt", "/.../*.txt"},
        {windowsPathOf("/tmp/a\nb:c\x1B"), "/tmp/a?b:c?"},
        {windowsPathOf("/tmp/\xFF"), "/tmp/\xFF"},
        {u"\\\\host\\share\\f", "\\\\host\\share\\f"},
        {u"Q:\\f", "Q:\\f"},
        {u"plain", "plain"},
        {u"", ""},
    };
    for (const auto& c : cases) EXPECT_EQ(typedPathOf(c.path), c.typed) << toUtf8(c.path);
    EXPECT_EQ(typedPathOf(u"", u"\\home", u"\\f"), "/home/f");
}

TEST(Machine, keepsItsNameAndDrives) {
    TestMachine box;
    const std::string directory = box.folder() + "/second/machine";
    std::u16string name;
    {
        Machine first(directory);
        ASSERT_EQ(first.error(), 0u);
        name = first.computerName();
        EXPECT_FALSE(name.empty());
        EXPECT_LE(name.size(), 15u);
        EXPECT_EQ(first.paths().drive(u'C')->directory, "");
        EXPECT_TRUE(first.setComputerName(u"a-very-long-host.example.org"));
        first.paths().mapDrive(u'x', "/srv/data/");
        first.paths().mapDrive(u'C', "");
        EXPECT_TRUE(first.saveDrives());
    }
    Machine second(directory);
    EXPECT_TRUE(second.computerName().starts_with(u"A-VERY-L-")) << toUtf8(second.computerName());
    EXPECT_EQ(second.paths().drive(u'X')->directory, "/srv/data");
    EXPECT_EQ(Machine("/proc/nothing/here").error(), ERROR_FILE_NOT_FOUND);
}

TEST(Machine, hasANameOfItsOwn) {
    const struct {
        const char16_t *host, *name;  // no name: a shortened one
    } cases[] = {
        {u"pc-1", u"PC-1"},
        {u"fifteen-letters", u"FIFTEEN-LETTERS"},
        {u"fifteen-letters-1", nullptr},
        {u"fifteen-letters-2", nullptr},
        {u"www.north.example.org", nullptr},
        {u"www.south.example.org", nullptr},
        {u"b\u00FCro", nullptr},
        {u"bro", u"BRO"},
        {u"\u4E8B\u52A1\u6240", nullptr},
    };
    TestMachine box;
    std::set<std::u16string> names;
    for (const auto& c : cases) {
        EXPECT_TRUE(box.machine().setComputerName(c.host));
        const std::u16string name = box.machine().computerName();
        EXPECT_TRUE(names.insert(name).second) << toUtf8(name);
        EXPECT_LE(name.size(), 15u) << toUtf8(name);
        if (c.name) {
            EXPECT_EQ(name, c.name);
        }
        // Another machine on the same directory reads the name at once, with no separate call to
        // save it.
        EXPECT_EQ(Machine(box.machine().directory()).computerName(), name);
    }
}

TEST(Machine, keepsWhatItCannotRead) {
    for (const char* name : {"/computer-name", "/drives"}) {
        TestMachine box;
        const std::string file = box.machine().directory() + name;
        std::filesystem::remove(file);
        std::filesystem::create_symlink("/proc/self/mem", file);  // opens, and fails to read
        EXPECT_NE(Machine(box.machine().directory()).error(), 0u) << name;
        // The link must still be there: taking a failed read for a missing file and writing a new
        // one would lose the stored name or drives.
        EXPECT_TRUE(std::filesystem::is_symlink(file)) << name;
    }
}

}  // namespace
}  // namespace zar
