/*
 * Drives the Win32-style file calls against real Linux files and checks what each side sees
 * afterwards. A TestMachine owns a folder that appears as drive C:. The tests fill it with
 * box.write or plain Linux calls, act through paths such as C:\f, then compare the result, the
 * last error and the state on disk. GetLastError has to be read right after the call it belongs
 * to, since a later call may replace the code. Tests that need another user or a mount run a
 * callback through asNobody or withMount and get its outcome back as an int.
 */
#include "platform/files/files.h"

#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <atomic>
#include <thread>

#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/time.h"

namespace zar {
namespace {

// Every row gets a fresh machine, so a file that one row creates cannot change the next. In
// "create always over a file", f starts as "old", the open succeeds, the last error is
// ERROR_ALREADY_EXISTS and the file ends up empty.
TEST(CreateFile, followsTheDisposition) {
    struct {
        const char* what;
        DWORD disposition;
        bool exists;
        DWORD error;  // the last error, on success too
        // What the file holds afterwards: nullptr means that there must be no file, "" that it is
        // there and empty.
        const char* content;
    } const cases[] = {
        {"create new", CREATE_NEW, false, 0, ""},
        {"create new over a file", CREATE_NEW, true, ERROR_FILE_EXISTS, "old"},
        {"create always", CREATE_ALWAYS, false, 0, ""},
        {"create always over a file", CREATE_ALWAYS, true, ERROR_ALREADY_EXISTS, ""},
        {"open existing", OPEN_EXISTING, true, 0, "old"},
        {"open a missing file", OPEN_EXISTING, false, ERROR_FILE_NOT_FOUND, nullptr},
        {"open always", OPEN_ALWAYS, false, 0, ""},
        {"open always on a file", OPEN_ALWAYS, true, ERROR_ALREADY_EXISTS, "old"},
        {"truncate", TRUNCATE_EXISTING, true, 0, ""},
        {"truncate a missing file", TRUNCATE_EXISTING, false, ERROR_FILE_NOT_FOUND, nullptr},
    };
    for (const auto& row : cases) {
        TestMachine box;
        if (row.exists) box.write("f", "old");
        Handle file = openPath(u"C:\\f", GENERIC_READ | GENERIC_WRITE, row.disposition, 0);
        EXPECT_EQ(GetLastError(), row.error) << row.what;
        // ERROR_ALREADY_EXISTS comes with a good handle and only tells that the file was there
        // before. ERROR_FILE_EXISTS, from CREATE_NEW, is a real failure.
        const bool opened = row.error == 0 || row.error == ERROR_ALREADY_EXISTS;
        EXPECT_EQ(file.good(), opened) << row.what;
        file.close();
        EXPECT_EQ(box.exists("f"), row.content != nullptr) << row.what;
        // For a missing file box.read is expected to give "" as well, so only the check of exists
        // above tells a missing file from an empty one.
        EXPECT_EQ(box.read("f"), row.content ? row.content : "") << row.what;
    }
}

// The rows separate cases that are easy to mix up: a missing last name is ERROR_FILE_NOT_FOUND,
// while a missing folder, a file used as a folder and an unmapped drive are all
// ERROR_PATH_NOT_FOUND.
TEST(CreateFile, tellsWhyItFails) {
    TestMachine box;
    box.write("dir/f", "x");
    // The link names itself, so following it never ends and Linux gives up with ELOOP. Opening the
    // link itself, with FILE_FLAG_OPEN_REPARSE_POINT, needs no following and works.
    ASSERT_EQ(symlink("loop", box.linuxPath("loop").c_str()), 0);
    // A blocking Linux open of a FIFO for reading waits until somebody opens it for writing.
    // Nobody does here, so an implementation that blocks would hang the test rather than fail it.
    ASSERT_EQ(mkfifo(box.linuxPath("pipe").c_str(), 0600), 0);
    // This makes /dev/full reachable as D:\full for the last check.
    box.machine().paths().mapDrive(u'D', "/dev");
    struct {
        const char16_t* name;
        DWORD access;
        DWORD flags;
        // Zero stands for a successful open, which must also leave the last error at 0.
        DWORD error;
    } const cases[] = {
        {u"C:\\none", GENERIC_READ, 0, ERROR_FILE_NOT_FOUND},
        {u"C:\\none\\f", GENERIC_READ, 0, ERROR_PATH_NOT_FOUND},
        {u"C:\\dir\\f\\g", GENERIC_READ, 0, ERROR_PATH_NOT_FOUND},
        {u"C:\\dir", GENERIC_READ, 0, ERROR_ACCESS_DENIED},
        {u"C:\\dir", GENERIC_READ | GENERIC_WRITE, FILE_FLAG_BACKUP_SEMANTICS, 0},
        {u"C:\\loop", GENERIC_READ, 0, ERROR_CANT_RESOLVE_FILENAME},
        {u"C:\\loop", GENERIC_READ, FILE_FLAG_OPEN_REPARSE_POINT, 0},
        {u"C:\\pipe", GENERIC_READ, 0, 0},  // at once, without a writer
        {u"C:\\a?b", GENERIC_READ, 0, ERROR_INVALID_NAME},
        {u"X:\\f", GENERIC_READ, 0, ERROR_PATH_NOT_FOUND},
    };
    for (const auto& row : cases) {
        const Handle file = openPath(row.name, row.access, OPEN_EXISTING, row.flags);
        EXPECT_EQ(GetLastError(), row.error) << toUtf8(row.name);
        EXPECT_EQ(file.good(), row.error == 0) << toUtf8(row.name);
    }
    // One character more than the 255 bytes that common Linux file systems take for a name. The
    // names test below shows that 255 still work.
    const std::u16string longName = u"C:\\" + std::u16string(256, u'n');
    EXPECT_FALSE(openPath(longName, GENERIC_WRITE, CREATE_NEW).good());
    EXPECT_EQ(GetLastError(), ERROR_FILENAME_EXCED_RANGE);

    // The device opens normally but fails each write with ENOSPC, which gives a full disk without
    // filling one.
    const Handle full = openPath(u"D:\\full", GENERIC_WRITE);
    EXPECT_FALSE(put(full, "x"));
    EXPECT_EQ(GetLastError(), ERROR_DISK_FULL);
}

TEST(CreateFile, obeysLinuxPermissionsWithoutPrivileges) {
    TestMachine box;
    box.write("closed/f", "x");
    box.write("secret", "x");
    // Others may enter the folder and look names up but not write in it. So "secret" is found,
    // while creating "new" is refused.
    chmod(box.folder().c_str(), 0755);
    // Without search permission on the folder, not even the facts of closed\f can be reached, so
    // READ_CONTROL fails there although it works on "secret".
    chmod(box.linuxPath("closed").c_str(), 0700);
    chmod(box.linuxPath("secret").c_str(), 0600);
    struct {
        const char16_t* name;
        DWORD access;
        DWORD disposition;
        // An int rather than a DWORD, because it is compared with what the callback hands back
        // through asNobody.
        int error;
    } const cases[] = {
        {u"C:\\secret", GENERIC_READ, OPEN_EXISTING, ERROR_ACCESS_DENIED},
        {u"C:\\secret", READ_CONTROL, OPEN_EXISTING, 0},  // what is known about it is no secret
        {u"C:\\closed\\f", READ_CONTROL, OPEN_EXISTING, ERROR_ACCESS_DENIED},
        {u"C:\\new", GENERIC_WRITE, CREATE_NEW, ERROR_ACCESS_DENIED},
    };
    // Only root can take on another user's identity. For an ordinary user the files would be the
    // user's own and the rows would not hold.
    if (geteuid() != 0) GTEST_SKIP() << "needs another user's files";
    for (const auto& row : cases) {
        const int error = asNobody([&] {
            const Handle file = openPath(row.name, row.access, row.disposition);
            return file.good() ? 0 : static_cast<int>(GetLastError());
        });
        EXPECT_EQ(error, row.error) << toUtf8(row.name) << " " << row.access;
    }
}

TEST(CreateFile, reportsTooManyOpenFiles) {
    TestMachine box;
    box.write("f", "x");
    const int error = asNobody([] {
        // With a limit of 0 no descriptor number is left, so the very next open fails with EMFILE.
        // The hard limit falls too, and a process without privileges cannot raise it again, so
        // this belongs inside the callback.
        rlimit few = {0, 0};
        setrlimit(RLIMIT_NOFILE, &few);
        return openPath(u"C:\\f").good() ? 0 : static_cast<int>(GetLastError());
    });
    EXPECT_EQ(error, static_cast<int>(ERROR_TOO_MANY_OPEN_FILES));
}

// Two opens go together only if each one's access is allowed by the other's share mode. A reader
// sharing read and write meets a writer sharing only write: the writer is allowed, but it does not
// allow the reader, so the second open fails.
TEST(CreateFile, sharesAsWindowsDoes) {
    const DWORD r = GENERIC_READ, w = GENERIC_WRITE, sr = FILE_SHARE_READ, sw = FILE_SHARE_WRITE;
    struct {
        DWORD firstAccess, firstShare, secondAccess, secondShare;
        bool together;
    } const cases[] = {
        {r, sr, r, sr, true},
        {r, 0, r, sr, false},
        {r, sr, r, 0, false},  // the second would forbid what the first does
        {r, sr, w, sr | sw, false},
        {r, sr | sw, w, sr, true},
        {r, sr | sw, w, sw, false},
        {w, sr | sw, w, sr | sw, true},
        {r | w, 0, READ_CONTROL, 0, true},  // asking about a file disturbs nobody
        {r | w, 0, FILE_WRITE_ATTRIBUTES, 0, true},
    };
    for (const auto& row : cases) {
        TestMachine box;
        box.write("f", "x");
        Handle first = openPath(u"C:\\f", row.firstAccess, OPEN_EXISTING, 0, row.firstShare);
        ASSERT_TRUE(first.good());
        const Handle second = openPath(u"C:\\f", row.secondAccess, OPEN_EXISTING, 0, row.secondShare);
        const DWORD error = GetLastError();
        // The difference of the two addresses is the row's index, printed when a check fails.
        EXPECT_EQ(second.good(), row.together) << &row - cases;
        EXPECT_EQ(error, row.together ? 0 : ERROR_SHARING_VIOLATION) << &row - cases;
        // Once the first handle is closed, the very same open must work. That shows that closing
        // gives up the claim and that the refused attempt left none of its own behind.
        first.close();
        if (second.good()) continue;
        EXPECT_TRUE(openPath(u"C:\\f", row.secondAccess, OPEN_EXISTING, 0, row.secondShare).good())
            << &row - cases;
    }
}

// CREATE_ALWAYS empties an existing file, so the sharing check has to come before the truncation.
// The reader shares only reading, which also rules out deleting and moving.
TEST(CreateFile, leavesAnExistingFileWholeWhenItIsBusy) {
    TestMachine box;
    box.write("f", "content");
    const Handle reader = openPath(u"C:\\f", GENERIC_READ, OPEN_EXISTING, 0, FILE_SHARE_READ);
    EXPECT_FALSE(openPath(u"C:\\f", GENERIC_WRITE, CREATE_ALWAYS, 0).good());
    EXPECT_EQ(GetLastError(), ERROR_SHARING_VIOLATION);
    EXPECT_FALSE(DeleteFileW(u"C:\\f"));
    EXPECT_EQ(GetLastError(), ERROR_SHARING_VIOLATION);
    EXPECT_FALSE(MoveFileW(u"C:\\f", u"C:\\g"));
    EXPECT_EQ(GetLastError(), ERROR_SHARING_VIOLATION);
    // Read through the handle that was open all along: the three refused calls changed neither the
    // content nor the reader's access to it.
    EXPECT_EQ(take(reader), "content");
}

// Linux gives the number of a file that is gone to the next one that is made.
TEST(CreateFile, aNewFileIsNeverBusy) {
    TestMachine box;
    std::vector<std::thread> threads;
    std::atomic<int> busy{0};
    // Each thread keeps to its own name, so names never collide. What can pass between threads is
    // the inode number of a file just deleted, and a claim still recorded under that number would
    // refuse the new file.
    for (const char16_t own : {u'a', u'b', u'c', u'd'})
        threads.emplace_back([&busy, name = std::u16string(u"C:\\") + own] {
            for (int round = 0; round < 2000; ++round)
                busy += !openPath(name, GENERIC_WRITE, CREATE_NEW, FILE_FLAG_DELETE_ON_CLOSE, 0).good();
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(busy, 0);
}

// The link must give way to a regular file of the same name. Following it would empty "target",
// which the open was not meant to touch.
TEST(CreateFile, replacesALinkInsteadOfWritingThroughIt) {
    TestMachine box;
    box.write("target", "precious");
    ASSERT_EQ(symlink("target", box.linuxPath("link").c_str()), 0);
    {
        const Handle file = openPath(u"C:\\link", GENERIC_WRITE, CREATE_ALWAYS, onObject);
        ASSERT_TRUE(file.good());
        EXPECT_TRUE(put(file, "new"));
    }
    EXPECT_EQ(box.read("target"), "precious");
    EXPECT_EQ(box.read("link"), "new");
    EXPECT_FALSE(std::filesystem::is_symlink(box.linuxPath("link")));
}

// Asking for WRITE_DAC announces that a protection will follow, so until then the file is open to
// its owner only (0600). Without it the usual rule applies: with a mask of 022, 0666 becomes 0644.
TEST(CreateFile, hidesNewContentUntilItsProtectionIsSet) {
    TestMachine box;
    const Handle guarded = openPath(u"C:\\guarded", GENERIC_WRITE | WRITE_DAC, CREATE_ALWAYS);
    const Handle open = openPath(u"C:\\open", GENERIC_WRITE, CREATE_ALWAYS);
    struct stat facts;
    ASSERT_EQ(stat(box.linuxPath("guarded").c_str(), &facts), 0);
    EXPECT_EQ(facts.st_mode & 0777, 0600u);
    ASSERT_EQ(stat(box.linuxPath("open").c_str(), &facts), 0);
    // The mask can only be read by setting it, so the second call puts it back at once. Both files
    // exist by now and are not affected by the moment without a mask.
    const mode_t mask = umask(0);
    umask(mask);
    EXPECT_EQ(facts.st_mode & 0777, 0666u & ~mask);
}

// A name must survive the whole circle: Linux name to Windows path, creation, listing, and use of
// the listed name to read, move and delete.
TEST(Files, namesThatLinuxAllowsWorkThroughEveryCall) {
    // These hold characters that Windows forbids or gives a meaning (the colon of a stream, the
    // backslash, wildcards, a final dot), a byte that is not valid UTF-8, and the longest name of
    // 255 bytes.
    const std::string names[] = {
        "with space", "a:b", "a\\b", "a*?", "dot.", "\"<>|", "line\nbreak", "caf\xE9", std::string(255, 'x'),
    };
    for (const std::string& name : names) {
        TestMachine box;
        const std::u16string path = windowsPathOf(box.linuxPath(name));
        ASSERT_TRUE(writePath(path, "data")) << name;
        ASSERT_TRUE(box.exists(name)) << name;
        WIN32_FIND_DATAW found;
        Handle search(FindFirstFileW(u"C:\\*", &found));
        ASSERT_TRUE(search.good()) << name;
        // Steps over "." and "..". None of the names above begins with a dot, and the box holds
        // one file, so the loop stops at that file.
        while (found.cFileName[0] == u'.' && FindNextFileW(search, &found)) {
        }
        const std::u16string listed = std::u16string(u"C:\\") + found.cFileName;
        EXPECT_EQ(listed, path) << name;
        EXPECT_EQ(readPath(listed), "data") << name;
        // There and back again, so that the odd name is tested both as source and as destination.
        EXPECT_TRUE(MoveFileW(listed.c_str(), u"C:\\moved")) << name;
        EXPECT_TRUE(MoveFileW(u"C:\\moved", listed.c_str())) << name;
        EXPECT_TRUE(box.exists(name)) << name;
        EXPECT_TRUE(DeleteFileW(listed.c_str())) << name;
        EXPECT_FALSE(box.exists(name)) << name;
    }
}

TEST(Files, pointersAndEndsAre64Bit) {
    TestMachine box;
    const Handle file = openPath(u"C:\\f", GENERIC_READ | GENERIC_WRITE, CREATE_ALWAYS);
    // The two halves make one distance: 2 * 2^32 + 5 = 0x200000005. Moving the pointer alone does
    // not change the size; SetEndOfFile makes the position the length.
    LONG high = 2;
    EXPECT_EQ(SetFilePointer(file, 5, &high, FILE_BEGIN), 5u);
    EXPECT_EQ(high, 2);
    EXPECT_TRUE(SetEndOfFile(file));
    LARGE_INTEGER size;
    ASSERT_TRUE(GetFileSizeEx(file, &size));
    EXPECT_EQ(size.QuadPart, 0x200000005);
    DWORD sizeHigh = 0;
    EXPECT_EQ(GetFileSize(file, &sizeHigh), 5u);
    EXPECT_EQ(sizeHigh, 2u);
    EXPECT_EQ(GetCompressedFileSizeW(u"C:\\f", nullptr), 0u);  // nothing is on disk yet
    // The length was set without writing, so the file is one big hole and is reported as sparse.
    EXPECT_EQ(GetFileAttributesW(u"C:\\f"), FILE_ATTRIBUTE_SPARSE_FILE);

    // 0x200000005 - 6 = 0x1FFFFFFFF, whose low half is 0xFFFFFFFF, the same value that reports a
    // failure. Only a last error of 0 tells the two apart, so success has to clear it.
    EXPECT_EQ(SetFilePointer(file, -6, nullptr, FILE_CURRENT), 0xFFFFFFFFu);
    EXPECT_EQ(GetLastError(), 0u);  // all ones is the position here
    EXPECT_FALSE(SetFilePointerEx(file, {-1}, nullptr, FILE_BEGIN));
    EXPECT_EQ(GetLastError(), ERROR_NEGATIVE_SEEK);

    // Both calls take their place in the file from this structure, so the read finds the three
    // bytes without a seek in between.
    OVERLAPPED at{3, 0};
    DWORD done = 0;
    ASSERT_TRUE(WriteFile(file, "abc", 3, &done, &at));
    char back[4] = {};
    ASSERT_TRUE(ReadFile(file, back, 3, &done, &at));
    EXPECT_STREQ(back, "abc");
    ASSERT_TRUE(SetFilePointerEx(file, {0}, nullptr, FILE_END));
    // Reading at the end succeeds with zero bytes; it is not an error.
    ASSERT_TRUE(ReadFile(file, back, 3, &done, nullptr));
    EXPECT_EQ(done, 0u);
}

// FILETIME counts steps of 100 ns from 1601, and 116444736000000000 is the start of 1970. One step
// before it is -1 s and 999999900 ns in Linux terms, so a conversion that rounds towards zero
// would go wrong there.
TEST(Files, keepTimesTo100Nanoseconds) {
    const std::uint64_t times[] = {
        116444736000000001,  // 1970 and a step
        116444735999999999,  // a step before
        133497123456789123,  // 2024
        95300000000000007,   // 1902
    };
    for (const std::uint64_t time : times) {
        TestMachine box;
        box.write("f", "x");
        // Three different values, so that two times stored in each other's place would be noticed.
        const FILETIME created = fileTime(time + 10), accessed = fileTime(time + 20),
                       written = fileTime(time);
        {
            const Handle file = openPath(u"C:\\f", FILE_WRITE_ATTRIBUTES);
            ASSERT_TRUE(SetFileTime(file, &created, &accessed, &written));
            // Null pointers and, below, default FILETIME values both mean "leave this time alone".
            // The values checked later must still be those of the first call.
            ASSERT_TRUE(SetFileTime(file, nullptr, nullptr, nullptr));
            const FILETIME absent;
            ASSERT_TRUE(SetFileTime(file, &absent, &absent, &absent));
        }
        // A second handle, so the times come from the file and not from anything the first handle
        // remembered.
        const Handle file = openPath(u"C:\\f", FILE_READ_ATTRIBUTES);
        FILETIME c, a, w;
        ASSERT_TRUE(GetFileTime(file, &c, &a, &w));
        EXPECT_EQ(c, created) << time;
        EXPECT_EQ(a, accessed) << time;
        EXPECT_EQ(w, written) << time;
        WIN32_FILE_ATTRIBUTE_DATA data;
        ASSERT_TRUE(GetFileAttributesExW(u"C:\\f", GetFileExInfoStandard, &data));
        EXPECT_EQ(data.ftCreationTime, created);
        EXPECT_EQ(data.ftLastWriteTime, written);
    }
}

TEST(Files, ordinaryOnesGetNoAttributeOfOurs) {
    TestMachine box;
    box.write("f", "x");
    FILETIME c, a, w;
    const Handle file = openPath(u"C:\\f", GENERIC_READ | GENERIC_WRITE);
    // What a restore does: the facts of the object, set again.
    ASSERT_TRUE(GetFileTime(file, &c, &a, &w));
    ASSERT_TRUE(SetFileTime(file, &c, &a, &w));
    ASSERT_TRUE(SetFileAttributesW(u"C:\\f", GetFileAttributesW(u"C:\\f")));
    // With a null buffer listxattr only answers the length of the list of names, so 0 means that
    // there is no extended attribute at all.
    EXPECT_EQ(listxattr(box.linuxPath("f").c_str(), nullptr, 0), 0);

    ASSERT_TRUE(SetFileAttributesW(u"C:\\f", FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_ARCHIVE));
    EXPECT_EQ(GetFileAttributesW(u"C:\\f"), FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_ARCHIVE);
    ASSERT_TRUE(SetFileAttributesW(u"C:\\f", FILE_ATTRIBUTE_NORMAL));
    EXPECT_EQ(GetFileAttributesW(u"C:\\f"), FILE_ATTRIBUTE_NORMAL);
    // Hidden and archive have no place in a Linux mode. Going back to NORMAL must leave nothing
    // behind that held them.
    EXPECT_EQ(listxattr(box.linuxPath("f").c_str(), nullptr, 0), 0);
}

TEST(Files, readOnlyOnesAreKept) {
    TestMachine box;
    box.write("f", "x");
    ASSERT_TRUE(SetFileAttributesW(u"C:\\f", FILE_ATTRIBUTE_READONLY));
    // The argument is evaluated before the body runs, so GetLastError sees the code of that very
    // call. A temporary Handle in the argument lives until the whole expression ends, so its
    // closing cannot disturb the code first.
    const auto denied = [](bool done) { return !done && GetLastError() == ERROR_ACCESS_DENIED; };
    EXPECT_TRUE(denied(DeleteFileW(u"C:\\f")));
    EXPECT_TRUE(denied(openPath(u"C:\\f", GENERIC_WRITE).good()));
    EXPECT_TRUE(denied(openPath(u"C:\\f", GENERIC_WRITE, CREATE_ALWAYS).good()));
    // CREATE_ALWAYS must have been refused before it emptied the file.
    EXPECT_EQ(readPath(u"C:\\f"), "x");
    ASSERT_TRUE(SetFileAttributesW(u"C:\\f", FILE_ATTRIBUTE_NORMAL));
    EXPECT_TRUE(DeleteFileW(u"C:\\f"));
}

TEST(Files, byteRangesBelongToTheHandle) {
    TestMachine box;
    box.write("f", "0123456789");
    Handle one = openPath(u"C:\\f", GENERIC_READ | GENERIC_WRITE);
    const Handle two = openPath(u"C:\\f", GENERIC_READ | GENERIC_WRITE);
    ASSERT_TRUE(LockFile(one, 0, 0, 1, 0));
    // A lock excludes its own handle too: taking the same byte twice fails even for the one that
    // holds it.
    for (const HANDLE handle : {HANDLE(one), HANDLE(two)}) {
        EXPECT_FALSE(LockFile(handle, 0, 0, 1, 0));
        EXPECT_EQ(GetLastError(), ERROR_LOCK_VIOLATION);
    }
    // Bytes 1 to 5 lie right beside the locked byte 0 without touching it.
    EXPECT_TRUE(LockFile(two, 1, 0, 5, 0));
    // Classic POSIX record locks would all fall here, since they go when the process closes any
    // descriptor of the file.
    openPath(u"C:\\f").close();  // closing another handle of the file frees nothing
    EXPECT_FALSE(LockFile(two, 0, 0, 1, 0));
    one.close();
    EXPECT_TRUE(LockFile(two, 0, 0, 1, 0));
    EXPECT_TRUE(UnlockFile(two, 0, 0, 1, 0));
    // The range was freed one line above, so nothing is left to unlock.
    EXPECT_FALSE(UnlockFile(two, 0, 0, 1, 0));
    EXPECT_EQ(GetLastError(), ERROR_NOT_LOCKED);
}

TEST(Files, directoriesComeAndGo) {
    TestMachine box;
    EXPECT_TRUE(CreateDirectoryW(u"C:\\d", nullptr));
    EXPECT_FALSE(CreateDirectoryW(u"C:\\d", nullptr));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    EXPECT_FALSE(CreateDirectoryW(u"C:\\x\\y", nullptr));
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
    // Gives the directory something to hold, which is what makes the removal fail until the file
    // is deleted.
    box.write("d/f", "x");
    EXPECT_FALSE(RemoveDirectoryW(u"C:\\d"));
    EXPECT_EQ(GetLastError(), ERROR_DIR_NOT_EMPTY);
    EXPECT_FALSE(RemoveDirectoryW(u"C:\\d\\f"));
    EXPECT_EQ(GetLastError(), ERROR_DIRECTORY);
    EXPECT_FALSE(DeleteFileW(u"C:\\d"));
    EXPECT_EQ(GetLastError(), ERROR_ACCESS_DENIED);
    EXPECT_TRUE(DeleteFileW(u"C:\\d\\f"));
    EXPECT_TRUE(RemoveDirectoryW(u"C:\\d"));
    EXPECT_FALSE(RemoveDirectoryW(u"C:\\d"));
    // Only the last name is missing here, hence "file not found"; for C:\x\y above it was the
    // folder in between.
    EXPECT_EQ(GetLastError(), ERROR_FILE_NOT_FOUND);
}

// Eight threads mix private files with one shared and one contested file. They only count failures
// and leave the checks to the main thread.
TEST(Files, serveManyThreadsAtOnce) {
    TestMachine box;
    box.write("shared", "content");
    std::vector<std::thread> threads;
    std::atomic<int> wrong{0};
    for (int number = 0; number < 8; ++number) {
        threads.emplace_back([&, number] {
            // One digit is enough for the name because the numbers stay below 8.
            const std::u16string own = u"C:\\own" + std::u16string(1, static_cast<char16_t>(u'0' + number));
            for (int round = 0; round < 200; ++round) {
                if (!writePath(own, "x") || readPath(u"C:\\shared") != "content") ++wrong;
                // Share mode 0 lets one thread in at a time. Losing the race is fine, but only
                // with a sharing violation. Each thread judges its own last error, so the code
                // must not be common to all threads.
                const Handle alone = openPath(u"C:\\busy", GENERIC_WRITE, OPEN_ALWAYS, 0, 0);
                if (!alone.good() && GetLastError() != ERROR_SHARING_VIOLATION) ++wrong;
                WIN32_FIND_DATAW found;
                const Handle search(FindFirstFileW(u"C:\\*", &found));
                if (!search.good() || !DeleteFileW(own.c_str())) ++wrong;
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(wrong, 0);
    // With every handle gone, an exclusive open must work, or a claim was left behind.
    EXPECT_TRUE(openPath(u"C:\\busy", GENERIC_WRITE, OPEN_EXISTING, 0, 0).good());
}

TEST(Files, temporaryNamesAreNew) {
    TestMachine box;
    WCHAR one[MAX_PATH], two[MAX_PATH];
    // A unique number of 0 asks the call to find a free name and create the file, so the second
    // call cannot get the same name. Three characters of the prefix count.
    EXPECT_NE(GetTempFileNameW(u"C:\\", u"zarx", 0, one), 0u);
    EXPECT_NE(GetTempFileNameW(u"C:\\", u"zarx", 0, two), 0u);
    EXPECT_NE(std::u16string(one), std::u16string(two));
    EXPECT_TRUE(std::u16string(one).starts_with(u"C:\\zar"));
    EXPECT_EQ(GetFileAttributesW(one), FILE_ATTRIBUTE_NORMAL);
    EXPECT_EQ(GetTempFileNameW(u"C:\\none", u"z", 0, one), 0u);
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
}

// The local databases reserve what they will need, and the disk may be full since.
TEST(Files, keepTheRoomThatTheyWereGiven) {
    TestMachine box;
    // Creates the folder that serves as the mount point.
    box.write("m/x", "");
    const auto reserve = [&] {
        // Shrinks the file system to 4 MiB so that the sizes below reach its limit. This works
        // only inside the mount made by withMount.
        if (mount("none", box.linuxPath("m").c_str(), "tmpfs", MS_REMOUNT, "size=4m") != 0)
            return cannotMount;
        const Handle file = openPath(u"C:\\m\\f", GENERIC_WRITE, CREATE_NEW);
        const auto gets = [&](LONGLONG megabytes) {
            const FILE_ALLOCATION_INFO room{{megabytes << 20}};
            return SetFileInformationByHandle(file, FileAllocationInfo, &room, sizeof room) != FALSE;
        };
        struct stat facts {};
        // Asking for 3 MiB twice must not add up, as 6 would not fit into 4. After 10 is refused,
        // the first 3 must still be there: 3145728 bytes, or 6144 blocks of 512. The order
        // matters, since GetLastError has to follow the refused request directly.
        const bool isKept = gets(3) && gets(3) && !gets(10) && GetLastError() == ERROR_DISK_FULL &&
                            stat(box.linuxPath("m/f").c_str(), &facts) == 0 &&
                            facts.st_blocks * 512 >= 3 << 20;
        return isKept ? 0 : 1;
    };
    const int error = withMount("tmpfs", box.linuxPath("m"), reserve);
    if (error == cannotMount) GTEST_SKIP() << "may not mount here";
    EXPECT_EQ(error, 0);
}

TEST(Files, aReadOnlyFileSystemGives19) {
    TestMachine box;
    box.write("m/x", "");
    // The name is free, so the only thing in the way is the read-only mount, where Linux answers
    // EROFS.
    const auto create = [] {
        return openPath(u"C:\\m\\f", GENERIC_WRITE, CREATE_NEW).good() ? 0 : GetLastError();
    };
    const int error = withMount("tmpfs", box.linuxPath("m"), create, MS_RDONLY);
    if (error == cannotMount) GTEST_SKIP() << "may not mount here";
    EXPECT_EQ(error, static_cast<int>(ERROR_WRITE_PROTECT));
}

}  // namespace
}  // namespace zar
