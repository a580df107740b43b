#include "platform/files/links.h"

#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <thread>

#include "platform/files/directory_reader.h"
#include "platform/files/files.h"
#include "platform/files/object_ref.h"
#include "platform/names/fences.h"
#include "platform/security/posix_dacl.h"
#include "platform/streams/reparse.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/device_control.h"

namespace zar {
namespace {

TEST(HardLinks, areMadeWhereThereIsNothingYet) {
    TestMachine box;
    box.write("d/a", "x");
    box.write("e/other", "x");
    EXPECT_TRUE(CreateHardLinkW(u"C:\\e\\b", u"C:\\d\\a", nullptr));
    // The first call has made e\b, so the same call now meets a name that is taken.
    EXPECT_FALSE(CreateHardLinkW(u"C:\\e\\b", u"C:\\d\\a", nullptr));
    EXPECT_EQ(GetLastError(), ERROR_ALREADY_EXISTS);
    // Nothing made a folder x: a missing folder of the new name is told by another code than a
    // taken name.
    EXPECT_FALSE(CreateHardLinkW(u"C:\\x\\b", u"C:\\d\\a", nullptr));
    EXPECT_EQ(GetLastError(), ERROR_PATH_NOT_FOUND);
}

TEST(SymbolicLinks, comeBackByteForByte) {
    // Texts that a conversion to Windows form could harm: doubled slashes, dots, a space and a dot
    // at the end, characters that Windows forbids in names, and a lone byte E9, which is no valid
    // UTF-8, beside a valid two-byte letter. The last one is 4000 bytes long, with a slash after
    // the first 200.
    const std::string targets[] = {
        "f",
        "../a/./b",
        "/etc/passwd",
        "//x//y/",
        "with space. ",
        "a\\b:c*",
        "caf\xE9/\xC3\xBC",
        "/",
        "..",
        ".",
        "...",
        std::string(4000, 'x').replace(200, 1, "/"),
    };
    for (const std::string& target : targets) {
        std::string back;
        EXPECT_EQ(linkTextOf(reparseBlockOf(target), back), 0u) << target;
        EXPECT_EQ(back, target);
    }
    std::string text;
    std::vector<BYTE> block = reparseBlockOf("some/target");
    // A block cut at any length, from nothing to one byte short, must be refused and not read
    // beyond its end. The whole block is left out, since that one is valid.
    for (std::size_t size = 0; size < block.size(); ++size)
        EXPECT_NE(linkTextOf(std::span(block).first(size), text), 0u) << size;
}

// A backup would give her what it finds there as if it were hers.
TEST(SymbolicLinks, ofOthersLeadNoBackupElsewhere) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make links of others";
    TestMachine box;
    box.write("private/f", "root's");
    box.write("hers/f", "hers");
    constexpr uid_t anna = 12345;
    box.write("shared/f", "");  // with her, by a list
    // All three lead to the same private folder. They differ in who could have put them there:
    // "own" lies where root made it, "hers/led" in a folder that becomes hers, and "shared/led"
    // stays root's in a folder that she may write to.
    for (const char* const name : {"own", "hers/led", "shared/led"})
        ASSERT_EQ(symlink(box.linuxPath("private").c_str(), box.linuxPath(name).c_str()), 0);
    // With chown() the call for hers/led would go through the link and give her the private folder
    // itself.
    for (const char* const name : {"hers", "hers/led"})
        ASSERT_EQ(lchown(box.linuxPath(name).c_str(), anna, anna), 0);
    using Entry = PosixAclEntry;
    const Descriptor shared(::open(box.linuxPath("shared").c_str(), O_PATH | O_CLOEXEC));
    // Root still owns the folder. Her own entry gives her 7, and the mask of 7 takes nothing away
    // from it, so she can change names in there although the others have just 5.
    ASSERT_EQ(writeAcl(ObjectRef(shared.number(), true), AclUse::access,
                       {{Entry::owner, 7, 0},
                        {Entry::user, 7, anna},
                        {Entry::group, 5, 0},
                        {Entry::mask, 7, 0},
                        {Entry::other, 5, 0}}),
              0);
    // The error is expected twice for each way: for opening the file and for listing the folder.
    struct {
        const WCHAR *file, *folder;
        DWORD error;
    } const ways[] = {
        {u"C:\\hers\\f", u"C:\\hers", 0},
        {u"C:\\own\\f", u"C:\\own\\inside", 0},
        {u"C:\\hers\\led\\f", u"C:\\hers\\led\\inside", ERROR_UNTRUSTED_MOUNT_POINT},
        {u"C:\\shared\\led\\f", u"C:\\shared\\led\\inside", ERROR_UNTRUSTED_MOUNT_POINT},
    };
    // The folder that three of the ways reach through a link. It must be there before the loop,
    // else these would fail for want of it and not for the link.
    ASSERT_EQ(mkdir(box.linuxPath("private/inside").c_str(), 0700), 0);
    for (const auto& way : ways) {
        // The flag for reparse points concerns the last name of a path. Here that is a plain file,
        // so a link in the middle is still on the way and has to be judged.
        const HANDLE file = CreateFileW(way.file, GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
                                        FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, nullptr);
        // The last error means something after a failure only, so a success counts as 0, as in the
        // table.
        EXPECT_EQ(file == INVALID_HANDLE_VALUE ? GetLastError() : 0, way.error) << toUtf8(way.file);
        if (file != INVALID_HANDLE_VALUE) CloseHandle(file);
        DirectoryReader reader;
        // Even with Links::refuse the way through "own" is expected to open: what is refused are
        // links that somebody else could have put there.
        EXPECT_EQ(reader.open(way.folder, DirectoryReader::Links::refuse), way.error) << toUtf8(way.folder);
    }
}

TEST(SymbolicLinks, areReadSetAndTakenAway) {
    TestMachine box;
    ASSERT_EQ(symlink("target", box.linuxPath("link").c_str()), 0);
    box.write("plain", "");
    box.write("full", "x");
    ASSERT_TRUE(CreateDirectoryW(u"C:\\dir", nullptr));
    BYTE block[16384];
    DWORD size = 0;
    const Handle link = openPath(u"C:\\link", FILE_READ_ATTRIBUTES, OPEN_EXISTING, onObject);
    ASSERT_TRUE(
        DeviceIoControl(link, FSCTL_GET_REPARSE_POINT, nullptr, 0, block, sizeof block, &size, nullptr));
    // The tag fills the first four bytes of the block, lowest byte first, so these two are its
    // lowest and its highest byte.
    EXPECT_EQ(block[0], 0x0C);
    EXPECT_EQ(block[3], 0xA0);
    // Sends the block that was read from C:\link, so that what one link gave makes the next. The
    // error is taken before the handle closes at the end of the lambda, as closing could change
    // it.
    const auto control = [&](const char16_t* name, DWORD code, DWORD length) {
        const Handle file = openPath(name, GENERIC_READ | GENERIC_WRITE, OPEN_EXISTING, onObject);
        return DeviceIoControl(file, code, block, length, nullptr, 0, nullptr, nullptr) ? 0 : GetLastError();
    };
    // An empty file and an empty folder can both become links, as no content is lost by it.
    EXPECT_EQ(control(u"C:\\plain", FSCTL_SET_REPARSE_POINT, size), 0u);
    EXPECT_EQ(control(u"C:\\dir", FSCTL_SET_REPARSE_POINT, size), 0u);
    EXPECT_EQ(std::filesystem::read_symlink(box.linuxPath("plain")), "target");
    EXPECT_EQ(std::filesystem::read_symlink(box.linuxPath("dir")), "target");
    // A link has no room for the content of a file, so the call must fail and leave that content
    // as it was.
    EXPECT_EQ(control(u"C:\\full", FSCTL_SET_REPARSE_POINT, size), ERROR_NOT_SUPPORTED);
    EXPECT_EQ(box.read("full"), "x");
    EXPECT_EQ(control(u"C:\\full", FSCTL_DELETE_REPARSE_POINT, 0), ERROR_NOT_A_REPARSE_POINT);
    // Without its target the link becomes an empty file of the same name. The check follows links,
    // but nothing is called "target" here, so a link that was left would not pass as a regular
    // file.
    EXPECT_EQ(control(u"C:\\link", FSCTL_DELETE_REPARSE_POINT, 0), 0u);
    EXPECT_TRUE(std::filesystem::is_regular_file(box.linuxPath("link")));
    const Handle full = openPath(u"C:\\full");
    EXPECT_FALSE(
        DeviceIoControl(full, FSCTL_GET_REPARSE_POINT, nullptr, 0, block, sizeof block, &size, nullptr));
    EXPECT_EQ(GetLastError(), ERROR_NOT_A_REPARSE_POINT);
    // These are link, plain, full and dir. A fifth would be something that was left over from
    // exchanging a file for a link.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(box.linuxPath("")), {}), 4);
}

TEST(SymbolicLinks, keepTheAttributesThatLinksCanHave) {
    TestMachine box;
    box.write("f", "");
    const std::string path = box.linuxPath("f");
    // Linux lets symbolic links carry attributes in "trusted." but not in "user.", so just the
    // first of the two can outlast the change into a link.
    if (setxattr(path.c_str(), "trusted.note", "kept", 4, 0) != 0) GTEST_SKIP() << "needs root";
    ASSERT_EQ(setxattr(path.c_str(), "user.note", "lost", 4, 0), 0);
    std::vector<BYTE> block = reparseBlockOf("target");
    const Handle file = openPath(u"C:\\f", GENERIC_READ | GENERIC_WRITE, OPEN_EXISTING, onObject);
    ASSERT_TRUE(DeviceIoControl(file, FSCTL_SET_REPARSE_POINT, block.data(), static_cast<DWORD>(block.size()),
                                nullptr, 0, nullptr, nullptr));
    char value[8];
    // Asks the link itself and not its target. 4 is the length of "kept".
    EXPECT_EQ(lgetxattr(path.c_str(), "trusted.note", value, sizeof value), 4);
}

// Who restores one goes on with it, and gives it its owner.
TEST(SymbolicLinks, areThemselvesWhateverSomebodyPutsInTheirPlace) {
    TestMachine box;
    const std::string link = box.linuxPath("link"), other = box.linuxPath("other");
    // Swaps the two names without pause. The calls fail while one of them is missing, which does
    // no harm. The thread is declared after the paths and the machine, so it is stopped and joined
    // before these go.
    const std::jthread somebody([&](const std::stop_token& ends) {
        while (!ends.stop_requested())
            renameat2(AT_FDCWD, other.c_str(), AT_FDCWD, link.c_str(), RENAME_EXCHANGE);
    });
    std::vector<BYTE> block = reparseBlockOf("target");
    for (int round = 0; round < 300; ++round) {
        // Written again in each round, since a swap may have moved what was there to the other
        // name.
        box.write("other", "private");
        const Handle file = openPath(u"C:\\link", GENERIC_READ | GENERIC_WRITE, CREATE_ALWAYS, onObject);
        // Losing the race is allowed and ends the round. What may not happen is a success whose
        // handle then means the other file.
        if (!DeviceIoControl(file, FSCTL_SET_REPARSE_POINT, block.data(), static_cast<DWORD>(block.size()),
                             nullptr, 0, nullptr, nullptr))
            continue;
        BY_HANDLE_FILE_INFORMATION facts;
        // Asked by handle, not by name, since the name may mean something else again by now.
        ASSERT_TRUE(GetFileInformationByHandle(file, &facts));
        EXPECT_TRUE(facts.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) << round;
    }
}

TEST(SymbolicLinks, areFollowedAsFarAsThePathExists) {
    TestMachine machine;
    machine.write("real/sub/file", "");
    std::filesystem::create_directory_symlink("real", machine.linuxPath("link"));
    // What exists is resolved and the rest is added as it was typed: in link\gone\file the link
    // becomes "real", and "gone\file" follows unchanged. A path with no link in it, or on a drive
    // that isn't there, comes back as it is.
    const std::pair<std::u16string_view, std::u16string_view> cases[] = {
        {u"C:\\link", u"C:\\real"},
        {u"C:\\link\\sub", u"C:\\real\\sub"},
        {u"C:\\link\\gone\\file", u"C:\\real\\gone\\file"},
        {u"C:\\nowhere", u"C:\\nowhere"},
        {u"C:\\", u"C:\\"},
        {u"Q:\\x", u"Q:\\x"},
    };
    for (const auto& [typed, real] : cases) EXPECT_EQ(followLinks(typed), real) << toUtf8(typed);
}

// What has another name there may lie elsewhere by the time it is used.
TEST(SymbolicLinks, giveNoOtherNamesInsideAFence) {
    TestMachine machine;
    machine.write("open/real/file", "");
    std::filesystem::create_directory_symlink("real", machine.linuxPath("open/link"));
    EXPECT_EQ(followTrustedLinks(u"C:\\open\\link"), u"C:\\open\\real");
    EXPECT_EQ(fileToReplace(u"C:\\open\\link\\file"), u"C:\\open\\real\\file");
    // In force until the end of the test. The two calls from above are made again and must now
    // give back what they were given.
    const Fences fence({machine.linuxPath("open")});
    EXPECT_EQ(followTrustedLinks(u"C:\\open\\link"), u"C:\\open\\link");
    EXPECT_EQ(fileToReplace(u"C:\\open\\link\\file"), u"C:\\open\\link\\file");
}

TEST(SymbolicLinks, leadWhereTheirMakerIsTrusted) {
    TestMachine machine;
    machine.write("real/sub/file", "");
    std::filesystem::create_directory_symlink("real", machine.linuxPath("own"));
    std::filesystem::create_directory_symlink("real", machine.linuxPath("others"));
    // An empty optional stands for a path that leads through a link of somebody who isn't trusted.
    const auto expect = [](const char16_t* typed, std::optional<std::u16string> place) {
        EXPECT_EQ(trustedPathOf(typed), place) << toUtf8(typed);
    };
    expect(u"C:\\own\\sub\\file", u"C:\\real\\sub\\file");
    expect(u"C:\\own", u"C:\\real");
    expect(u"C:\\own\\gone\\file", u"C:\\real\\gone\\file");
    expect(u"C:\\", u"C:\\");
    // A fence around everything. Unlike followTrustedLinks() in the test above, trustedPathOf() is
    // still expected to resolve links here.
    const Fences atWork({"/"});
    DWORD error = 0;
    const FolderPtr open = Folder::open(u"C:\\real\\sub", Folder::Links::refuse, error);
    ASSERT_TRUE(open) << error;
    // A name below a folder that is already open must be usable as a path within the fence, too.
    EXPECT_EQ(LinuxPath(open->nameOf(u"file")).error(), 0u);
    expect(u"C:\\own\\sub", u"C:\\real\\sub");
    // Only root can give the link away. For anybody else the test ends here, with what was checked
    // so far.
    if (lchown(machine.linuxPath("others").c_str(), 1234, 1234) != 0) return;
    expect(u"C:\\others\\sub", std::nullopt);
    EXPECT_NE(LinuxPath(u"C:\\others\\sub\\file").error(), 0u);
}

}  // namespace
}  // namespace zar
