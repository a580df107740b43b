/*
 * Drives named streams, the backup stream and sparse files through the Win32-style calls, and
 * checks the outcome against what Linux calls see of the same files. Names under "C:\" and paths
 * from `linuxPath` lead to the same objects, so a test can write on one side and look on the
 * other. Small helpers turn a listing, the store of large streams or a whole backup into one value
 * to compare. Backup calls share a context that starts as null and has to end with an abort call,
 * whatever happened in between.
 */
#include "platform/streams/streams.h"

#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>

#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/device_control.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

// Lists in the order the search answers. A search that cannot start gives an empty list, while a
// plain file without named streams still gives one entry, its own "::$DATA".
std::vector<std::pair<std::string, LONGLONG>> streamsOf(const char16_t* name) {
    std::vector<std::pair<std::string, LONGLONG>> streams;
    WIN32_FIND_STREAM_DATA found;
    const Handle search(FindFirstStreamW(name, FindStreamInfoStandard, &found, 0));
    if (!search.good()) return streams;
    // The first call has already filled `found`, so it is stored before the next one is asked for.
    do streams.emplace_back(toUtf8(found.cStreamName), found.StreamSize.QuadPart);
    while (FindNextStreamW(search, &found));
    return streams;
}

// Counts the large streams kept outside the file system's attributes. The directory may not be
// there yet, and iterating over a missing one would throw, so that case counts as 0.
std::size_t storedFiles(const TestMachine& box) {
    const std::filesystem::path store = box.machine().file("streams");
    if (!std::filesystem::exists(store)) return 0;
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(store), {}));
}

TEST(NamedStreams, areTheExtendedAttributesOfTheFile) {
    TestMachine box;
    box.write("f", "data");
    const std::string path = box.linuxPath("f");
    ASSERT_EQ(setxattr(path.c_str(), "user.xdg.origin", "web", 3, 0), 0);
    // Without its "user." this one would look like an attribute of the "security" kind, so it is
    // expected under its whole name below.
    ASSERT_EQ(setxattr(path.c_str(), "user.security.note", "n", 1, 0), 0);
    // Neither "/" nor ":" can stand as it is in a stream name. The test does not pin down the
    // replacement: it takes the listed name and expects to read "odd" through it.
    ASSERT_EQ(setxattr(path.c_str(), "user.a/b:c", "odd", 3, 0), 0);
    ASSERT_TRUE(writePath(u"C:\\f:Zone.Identifier", "zone"));
    ASSERT_TRUE(SetFileAttributesW(u"C:\\f", FILE_ATTRIBUTE_HIDDEN));  // ours: no stream
    const auto streams = streamsOf(u"C:\\f");
    // The file's own data and four attributes; the hidden flag adds nothing. Upper case sorts
    // first, so "Zone.Identifier" comes before the odd name, "user.security.note" and
    // "xdg.origin".
    ASSERT_EQ(streams.size(), 5u);
    EXPECT_EQ(streams[0], std::pair(std::string("::$DATA"), LONGLONG{4}));
    EXPECT_EQ(streams[1], std::pair(std::string(":Zone.Identifier:$DATA"), LONGLONG{4}));
    EXPECT_EQ(streams[3], std::pair(std::string(":user.security.note:$DATA"), LONGLONG{1}));
    EXPECT_EQ(streams[4], std::pair(std::string(":xdg.origin:$DATA"), LONGLONG{3}));
    EXPECT_EQ(readPath(u"C:\\f:xdg.origin:$DATA"), "web");
    EXPECT_EQ(readPath(u"C:\\f" + toUtf16(streams[2].first)), "odd");
    char value[8];
    EXPECT_EQ(getxattr(path.c_str(), "user.Zone.Identifier", value, sizeof value), 4);
    EXPECT_TRUE(DeleteFileW(u"C:\\f:Zone.Identifier"));
    EXPECT_EQ(getxattr(path.c_str(), "user.Zone.Identifier", value, sizeof value), -1);

    // The layer's own attributes and ACLs must stay out of reach as streams, in the short and in
    // the whole spelling. Even CREATE_ALWAYS has to refuse the name.
    for (const char16_t* name :
         {u"C:\\f:zar.object", u"C:\\f:user.zar.security", u"C:\\f:system.posix_acl_access"}) {
        EXPECT_FALSE(openPath(name, GENERIC_WRITE, CREATE_ALWAYS).good()) << toUtf8(name);
        EXPECT_EQ(GetLastError(), ERROR_INVALID_NAME);
    }
}

TEST(NamedStreams, followTheDispositionOfTheStreamAndMakeTheFile) {
    TestMachine box;
    EXPECT_FALSE(openPath(u"C:\\f:s").good());
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
    // A failed open of a stream must not leave an empty file behind; the write that follows makes
    // both.
    EXPECT_FALSE(box.exists("f"));
    EXPECT_TRUE(writePath(u"C:\\f:s", "123456"));
    EXPECT_EQ(box.read("f"), "");
    EXPECT_FALSE(openPath(u"C:\\f:s", GENERIC_WRITE, CREATE_NEW).good());
    EXPECT_EQ(GetLastError(), ERROR_FILE_EXISTS);
    EXPECT_FALSE(openPath(u"C:\\f:t").good());
    {
        // OPEN_ALWAYS keeps the old "123456". Setting the end at 3 leaves "123", and the write
        // goes on from position 3, which gives "123x".
        const Handle stream = openPath(u"C:\\f:s", GENERIC_READ | GENERIC_WRITE, OPEN_ALWAYS);
        ASSERT_TRUE(SetFilePointerEx(stream, {3}, nullptr, FILE_BEGIN));
        ASSERT_TRUE(SetEndOfFile(stream));
        ASSERT_TRUE(put(stream, "x"));
    }
    EXPECT_EQ(readPath(u"C:\\f:s"), "123x");
    box.write("f", "data");
    // Truncating empties the data only: the file's own entry and "s" are still listed afterwards.
    EXPECT_TRUE(openPath(u"C:\\f", GENERIC_WRITE, TRUNCATE_EXISTING).good());
    EXPECT_EQ(box.read("f"), "");
    EXPECT_EQ(streamsOf(u"C:\\f").size(), 2u);
    EXPECT_TRUE(writePath(u"C:\\f", "new"));  // a file written anew loses its streams
    EXPECT_EQ(streamsOf(u"C:\\f").size(), 1u);
}

TEST(NamedStreams, largeOnesLieInTheMachine) {
    TestMachine box;
    // Far above the 64 KiB that Linux allows for one attribute value. The pattern repeats every
    // 768 bytes, which divides neither 4096 nor 65536, so a block put in the wrong place shows up.
    std::string large(3000000, 0);
    for (std::size_t i = 0; i < large.size(); ++i) large[i] = static_cast<char>(i * 7 / 3);
    box.write("f", "x");
    struct Listener : PlatformNotices {
        std::u16string said;
        void notice(std::u16string_view text) override { said += text; }
    } listener;
    const Present<PlatformNotices> present(listener);
    ASSERT_TRUE(writePath(u"C:\\f:big", large));
    EXPECT_NE(listener.said.find(u"is lost with that"), listener.said.npos);
    EXPECT_EQ(readPath(u"C:\\f:big"), large);
    EXPECT_EQ(storedFiles(box), 1u);
    EXPECT_EQ(streamsOf(u"C:\\f")[1], std::pair(std::string(":big:$DATA"), LONGLONG{3000000}));

    // A copy made by other programs refers to the same bytes, until it is written.
    const std::string copy = "cp --preserve=all " + box.linuxPath("f") + " " + box.linuxPath("g");
    ASSERT_EQ(std::system(copy.c_str()), 0);
    EXPECT_EQ(readPath(u"C:\\g:big"), large);
    {
        // Opened without truncation, so the write changes 7 bytes of existing content. "g" needs
        // its own copy first: "f" still reads the old bytes and the store grows from 1 file to 2.
        const Handle stream = openPath(u"C:\\g:big", GENERIC_READ | GENERIC_WRITE);
        ASSERT_TRUE(put(stream, "changed"));
    }
    EXPECT_EQ(readPath(u"C:\\g:big").substr(0, 7), "changed");
    EXPECT_EQ(readPath(u"C:\\f:big"), large);
    EXPECT_EQ(storedFiles(box), 2u);

    // The short value fits into an attribute again, so the stored file of "f" has to go. The one
    // left belongs to "g" and goes when "g" is deleted.
    EXPECT_TRUE(writePath(u"C:\\f:big", "small"));
    EXPECT_EQ(readPath(u"C:\\f:big"), "small");
    EXPECT_EQ(storedFiles(box), 1u);
    EXPECT_TRUE(DeleteFileW(u"C:\\g"));
    EXPECT_EQ(storedFiles(box), 0u);
}

TEST(NamedStreams, aReferenceLeadsNowhereElse) {
    TestMachine box;
    box.write("f", "x");
    // A forged reference that climbs out of the store to a real file. Opening the stream must
    // fail, and deleting "f", which clears away the stored parts it owns, must not take that file
    // along.
    const std::string elsewhere = "../computer-name";
    ASSERT_EQ(
        setxattr(box.linuxPath("f").c_str(), "user.zar.large.user.s", elsewhere.data(), elsewhere.size(), 0),
        0);
    EXPECT_FALSE(openPath(u"C:\\f:s").good());
    EXPECT_EQ(GetLastError(), ERROR_FILE_CORRUPT);
    EXPECT_TRUE(DeleteFileW(u"C:\\f"));
    EXPECT_TRUE(std::filesystem::exists(box.machine().file("computer-name")));
}

// Reads until a call fails or answers 0 bytes. A failure in the middle just gives a shorter
// string, so callers notice it by comparing or restoring the result.
std::string backupOf(const std::u16string& name, DWORD step, BOOL security = TRUE) {
    const Handle file = openPath(name, GENERIC_READ, OPEN_EXISTING, onObject);
    std::string all;
    std::vector<BYTE> block(step);
    void* context = nullptr;
    DWORD done = 0;
    while (BackupRead(file, block.data(), step, &done, FALSE, security, &context) && done > 0)
        all.append(reinterpret_cast<const char*>(block.data()), done);
    // Frees the context, and is needed after a failed read as well. It works without the file
    // handle and leaves the context null.
    BackupRead(nullptr, nullptr, 0, nullptr, TRUE, FALSE, &context);
    EXPECT_EQ(context, nullptr);
    return all;
}

// Feeds the stream in pieces of `step` bytes, the last one shorter: 10 bytes with a step of 4 go
// as 4, 4 and 2. A piece taken only in part counts as a failure.
bool restoreTo(const std::u16string& name, const std::string& stream, std::size_t step,
               BOOL security = TRUE) {
    const Handle file = openPath(name, GENERIC_READ | GENERIC_WRITE, OPEN_ALWAYS, onObject);
    void* context = nullptr;
    bool good = file.good();
    for (std::size_t at = 0; good && at < stream.size(); at += step) {
        const auto part = static_cast<DWORD>(std::min(step, stream.size() - at));
        DWORD done = 0;
        good = BackupWrite(file, reinterpret_cast<const BYTE*>(stream.data()) + at, part, &done, FALSE,
                           security, &context) &&
               done == part;
    }
    BackupWrite(nullptr, nullptr, 0, nullptr, TRUE, FALSE, &context);
    return good;
}

TEST(BackupStream, carriesTheWholeObjectInPiecesOfAnySize) {
    // With 1 and 7 bytes even the 20-byte headers arrive in fragments, so the context must
    // remember a position inside them. With 1000000 the whole backup of "f" fits into one call.
    for (const DWORD step : {1u, 7u, 4096u, 1000000u}) {
        TestMachine box;
        box.write("f", "some data");
        ASSERT_TRUE(writePath(u"C:\\f:s", "stream"));
        ASSERT_TRUE(writePath(u"C:\\f:empty", ""));
        // Includes the set-user-ID bit, which Linux may clear when a file is written or changes
        // its owner. It survives only if the mode is set after such steps.
        ASSERT_EQ(chmod(box.linuxPath("f").c_str(), 04751), 0);
        box.write("sparse", "begin");
        ASSERT_EQ(truncate(box.linuxPath("sparse").c_str(), 10 << 20), 0);
        // The lone byte E9 is not valid UTF-8, so the text survives only if the name mapping can
        // be undone exactly. The target need not exist.
        ASSERT_EQ(symlink("../no\xE9 where", box.linuxPath("link").c_str()), 0);
        // `restoreTo` opens without truncating, so the restore itself has to cut off the old tail.
        box.write("g", "longer data than the new one has");
        for (const auto& [from, to] :
             {std::pair(u"C:\\f", u"C:\\g"), std::pair(u"C:\\sparse", u"C:\\sparse2"),
              std::pair(u"C:\\link", u"C:\\link2")}) {
            const std::string stream = backupOf(from, step);
            ASSERT_TRUE(restoreTo(to, stream, step)) << toUtf8(to) << GetLastError();
            EXPECT_EQ(backupOf(to, 4096), stream) << toUtf8(to);
        }
        EXPECT_EQ(box.read("g"), "some data");
        EXPECT_EQ(readPath(u"C:\\g:s"), "stream");
        struct stat facts;
        ASSERT_EQ(stat(box.linuxPath("g").c_str(), &facts), 0);
        EXPECT_EQ(facts.st_mode & 07777, 04751u);
        ASSERT_EQ(stat(box.linuxPath("sparse2").c_str(), &facts), 0);
        EXPECT_EQ(facts.st_size, 10 << 20);
        // Blocks count 512 bytes each, so 16 are 8 KiB. Holes written out as zeros would take
        // 20480 blocks for the 10 MiB.
        EXPECT_LE(facts.st_blocks, 16);
        EXPECT_EQ(std::filesystem::read_symlink(box.linuxPath("link2")), "../no\xE9 where");
    }
}

TEST(BackupStream, canBeSkippedThrough) {
    TestMachine box;
    box.write("f", std::string(100000, 'x'));
    ASSERT_TRUE(writePath(u"C:\\f:s", "stream"));
    const Handle file = openPath(u"C:\\f", READ_CONTROL, OPEN_EXISTING, onObject);  // no leave to read data
    void* context = nullptr;
    BYTE header[20];
    DWORD done = 0, low = 0, high = 0;
    // Takes just the header, which leaves the position at the first byte of the data.
    ASSERT_TRUE(BackupRead(file, header, 20, &done, FALSE, FALSE, &context));
    EXPECT_EQ(header[0], BACKUP_DATA);
    // Together with the next skip this makes 100000, the exact length of the data. Landing on the
    // end is still a success, and the next read starts with the header of the following stream.
    EXPECT_TRUE(BackupSeek(file, 99999, 0, &low, &high, &context));
    EXPECT_TRUE(BackupSeek(file, 1, 0, &low, &high, &context));
    EXPECT_EQ(low, 1u);
    ASSERT_TRUE(BackupRead(file, header, 20, &done, FALSE, FALSE, &context));
    EXPECT_EQ(header[0], BACKUP_ALTERNATE_DATA);
    // The lowest byte of the 64-bit size: "stream" has 6 bytes.
    EXPECT_EQ(header[8], 6);
    EXPECT_EQ(header[16], 2 * 8);  // ":s:$DATA"
    BYTE name[16];
    ASSERT_TRUE(BackupRead(file, name, 16, &done, FALSE, FALSE, &context));
    // Only 6 bytes are left, so the skip stops there, tells how far it came and fails because more
    // was asked for.
    EXPECT_FALSE(BackupSeek(file, 1000, 0, &low, &high, &context));
    EXPECT_EQ(low, 6u);
    EXPECT_TRUE(BackupRead(file, header, 20, &done, FALSE, FALSE, &context));
    EXPECT_EQ(done, 0u);
    BackupRead(nullptr, nullptr, 0, nullptr, TRUE, FALSE, &context);
}

// The kernel refuses an empty or half a value of this one.
TEST(NamedStreams, theCapabilitiesOfAProgramAreTakenWhole) {
    TestMachine box;
    const std::string path = box.linuxPath("f");
    // The length is given because the value contains NUL bytes, at which a plain literal would
    // end.
    const std::string value("\1\0\0\2\0\x20\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 20);
    box.write("f", "data");
    // Finds out whether this user may set the attribute at all; it is removed again so that the
    // stream below starts from nothing.
    if (setxattr(path.c_str(), "security.capability", value.data(), value.size(), 0) != 0)
        GTEST_SKIP() << "no right to give capabilities";
    ASSERT_EQ(removexattr(path.c_str(), "security.capability"), 0);
    // Answers what closing says. The pieces have to be gathered and set as one value, so a refusal
    // by the kernel can only come out at the close, after both writes succeeded.
    const auto write = [](std::string_view first, std::string_view second) {
        const HANDLE stream =
            CreateFileW(u"C:\\f:security.capability", GENERIC_WRITE, 0, nullptr, CREATE_ALWAYS, 0, nullptr);
        EXPECT_TRUE(put(stream, first) && put(stream, second));
        return CloseHandle(stream);
    };
    EXPECT_TRUE(write(value.substr(0, 10), value.substr(10)));
    // The refused value must leave the former one in place, although CREATE_ALWAYS opened the
    // stream.
    EXPECT_FALSE(write("non", "sense"));
    EXPECT_EQ(readPath(u"C:\\f:security.capability"), value);

    const std::string stream = backupOf(u"C:\\f", 4096);
    ASSERT_TRUE(restoreTo(u"C:\\g", stream, 7));
    EXPECT_EQ(readPath(u"C:\\g:security.capability"), value);
}

TEST(BackupStream, aFileThatShrinksIsAFailure) {
    TestMachine box;
    box.write("f", std::string(1000, 'x'));
    const Handle file = openPath(u"C:\\f");
    void* context = nullptr;
    BYTE block[500];
    DWORD done = 0;
    // The 500 bytes are the 20-byte header, which already promises 1000 bytes of data, and the
    // first 480 of them.
    ASSERT_TRUE(BackupRead(file, block, sizeof block, &done, FALSE, FALSE, &context));
    ASSERT_EQ(truncate(box.linuxPath("f").c_str(), 600), 0);
    // Reaches byte 580 of the 600 that are left, so it still succeeds. The next read finds only 20
    // more and must fail, as ending early would give a backup that contradicts its header.
    EXPECT_TRUE(BackupRead(file, block, 100, &done, FALSE, FALSE, &context));
    EXPECT_FALSE(BackupRead(file, block, sizeof block, &done, FALSE, FALSE, &context));
    EXPECT_EQ(GetLastError(), ERROR_FILE_INVALID);
    BackupRead(nullptr, nullptr, 0, nullptr, TRUE, FALSE, &context);
}

TEST(BackupStream, damagedBytesDoNoHarm) {
    TestMachine box;
    box.write("f", "some data");
    ASSERT_TRUE(writePath(u"C:\\f:s", "stream"));
    const std::string good = backupOf(u"C:\\f", 4096);
    // A fixed start makes each run damage the same bytes, so a failing round can be repeated.
    std::uint32_t random = 1;
    for (int round = 0; round < 3000; ++round) {
        std::string bad = good;
        for (int changes = 0; changes < 3; ++changes) {
            random = random * 1664525 + 1013904223;
            bad[random / 7 % bad.size()] = static_cast<char>(random >> 24);
        }
        // The answer is ignored, since some changes still leave a valid stream. What counts is
        // that nothing crashes and that "f" stays as it was.
        restoreTo(u"C:\\g", bad, 50);
        std::filesystem::remove_all(box.linuxPath("g"));
    }
    EXPECT_EQ(box.read("f"), "some data");
}

// ramfs keeps no extended attributes at all.
TEST(NamedStreams, andOtherExtrasAreLostOnceAndLoudlyWhereNothingKeepsThem) {
    TestMachine box;
    // Written for its folder, which serves as the mount point.
    box.write("m/x", "");
    box.write("f", "data");
    ASSERT_TRUE(writePath(u"C:\\f:s", "stream"));
    const std::string stream = backupOf(u"C:\\f", 4096);
    // Answers 0, or the number of the step that went wrong.
    const auto work = [&] {
        struct Listener : PlatformNotices {
            int heard = 0;
            void notice(std::u16string_view) override { ++heard; }
        } listener;
        const Present<PlatformNotices> present(listener);
        if (!restoreTo(u"C:\\m\\f", stream, 4096)) return 1;
        if (!SetFileAttributesW(u"C:\\m\\f", FILE_ATTRIBUTE_HIDDEN)) return 2;
        const FILETIME created{1, 29000000}, written{2, 29000000};
        if (!SetFileTime(openPath(u"C:\\m\\f", FILE_WRITE_ATTRIBUTES), &created, nullptr, &written)) return 3;
        if (!CopyFileW(u"C:\\f", u"C:\\m\\g", TRUE)) return 4;
        if (readPath(u"C:\\m\\f") != "data" || readPath(u"C:\\m\\g") != "data") return 5;
        DWORD flags = 0;
        // Gives the mount its own drive, so that the volume query below asks ramfs and not the
        // disk under "C:".
        box.machine().paths().mapDrive(u'M', box.linuxPath("m"));
        GetVolumeInformationW(u"M:\\", nullptr, 0, nullptr, nullptr, &flags, nullptr, 0);
        if (flags & FILE_NAMED_STREAMS) return 6;
        // Several of the calls above lose something, yet only one notice may be given in all.
        return listener.heard == 1 ? 0 : 7;
    };
    const int result = withMount("ramfs", box.linuxPath("m"), work);
    if (result == cannotMount) GTEST_SKIP() << "may not mount here";
    EXPECT_EQ(result, 0);
}

TEST(SparseFiles, tellTheirRanges) {
    TestMachine box;
    const Handle file = openPath(u"C:\\f", GENERIC_READ | GENERIC_WRITE, CREATE_ALWAYS);
    DWORD returned = 0;
    ASSERT_TRUE(DeviceIoControl(file, FSCTL_SET_SPARSE, nullptr, 0, nullptr, 0, &returned, nullptr));
    const std::string block(65536, 'x');
    // Three blocks of 64 KiB with holes between them; the end is then set at 5 MiB, which adds a
    // hole at the tail.
    for (const LONGLONG at : {0, 1 << 20, 3 << 20}) {
        ASSERT_TRUE(SetFilePointerEx(file, {at}, nullptr, FILE_BEGIN));
        ASSERT_TRUE(put(file, block));
    }
    ASSERT_TRUE(SetFilePointerEx(file, {5 << 20}, nullptr, FILE_BEGIN));
    ASSERT_TRUE(SetEndOfFile(file));
    const FILE_ALLOCATED_RANGE_BUFFER whole{{0}, {5 << 20}};
    FILE_ALLOCATED_RANGE_BUFFER ranges[8];
    const auto query = [&](DWORD room) {
        return DeviceIoControl(file, FSCTL_QUERY_ALLOCATED_RANGES, &whole, sizeof whole, ranges, room,
                               &returned, nullptr);
    };
    ASSERT_TRUE(query(sizeof ranges));
    // Three ranges of two 64-bit numbers each, 16 bytes apiece.
    ASSERT_EQ(returned, 48u);
    EXPECT_EQ(ranges[1].FileOffset.QuadPart, 1 << 20);
    EXPECT_EQ(ranges[1].Length.QuadPart, 65536);
    // Room for two of the three ranges: those two are still delivered, and the error tells that
    // more follow.
    EXPECT_FALSE(query(32));
    EXPECT_EQ(GetLastError(), ERROR_MORE_DATA);
    EXPECT_EQ(returned, 32u);
    // Looking for data and holes can move the file position on Linux, so the query has to leave it
    // where the caller had it.
    LARGE_INTEGER position;
    ASSERT_TRUE(SetFilePointerEx(file, {0}, &position, FILE_CURRENT));
    EXPECT_EQ(position.QuadPart, 5 << 20);
    EXPECT_EQ(GetCompressedFileSizeW(u"C:\\f", nullptr), 3u * 65536);
}

}  // namespace
}  // namespace zar
