/*
 * Holds the answers of usedSpace and filePieces against real disks with ext4, xfs and btrfs. A
 * copy of just the used ranges must satisfy the file system's own checker and show the same files,
 * the ranges must cover a large file, and the pieces of a file, read from the device, must give
 * its text. Where a disk can't be made, the test is skipped from that type on.
 */
#include "platform/volumes/disks/used_space.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>

#include "platform/files/descriptor.h"
#include "platform/volumes/test_disk.h"

namespace zar {
namespace {

// A failed assertion leaves only this function, and the test that called it goes on.
void run(const std::string& command) {
    ASSERT_EQ(std::system((command + " >/dev/null 2>&1").c_str()), 0) << command;
}

TEST(UsedSpace, isAllThatACopyNeeds) {
    const std::pair<std::string, std::string> checkers[] = {
        {"ext4", "e2fsck -fn "}, {"xfs", "xfs_repair -n "}, {"btrfs", "btrfs check "}};
    for (const auto& [type, check] : checkers) {
        TestDisk disk(type);
        if (!disk.good()) GTEST_SKIP() << disk.needs();
        run("cp -r /usr/include/linux " + disk.directory() + "/one && rm -r " + disk.directory() +
            "/one/[a-k]*");
        std::vector<ByteRange> used;
        ASSERT_EQ(usedSpace(disk.directory(), used), 0u) << type;
        // Nothing changes on the disk while it is copied, and the second answer is for this last
        // state. The first one was for a file system that can still be written to.
        run("mount -o remount,ro " + disk.directory());
        ASSERT_EQ(usedSpace(disk.directory(), used), 0u) << type;

        std::string copy = std::filesystem::temp_directory_path() / "zar-copy-XXXXXX";
        const Descriptor to(mkstemp(copy.data())), from(::open(disk.device().c_str(), O_RDONLY | O_CLOEXEC));
        std::uint64_t all = 0;
        // What is not copied reads as zeros in this new file, so a range that was left out can
        // show in the checker or in the comparison.
        ASSERT_TRUE(to.resize(std::uint64_t{2} << 30));
        for (const ByteRange& range : used) {
            all += range.length;
            std::vector<BYTE> bytes(range.length);
            DWORD count = 0;
            if (!from.read(bytes, count, &range.start) || count == 0) continue;  // behind the end
            ASSERT_TRUE(to.write({bytes.data(), count}, count, &range.start));
        }
        // An answer that simply called the whole disk used would pass the other checks, but not
        // this limit of 200 MiB.
        EXPECT_LT(all, std::uint64_t{200} << 20) << type;
        run(check + copy);
        const std::string place = disk.directory() + ".copy";
        std::filesystem::create_directory(place);
        run("umount " + disk.directory());  // two of one identity can't be mounted at once
        // What was deleted above exists only in /usr and is filtered out; no other line of
        // differences may remain. The status of the pipe is that of the last grep, not of diff.
        run("mount -o ro,loop " + copy + " " + place + " && diff -r /usr/include/linux " + place +
            "/one | grep -v '^Only in /usr' | wc -l | grep -qx 0");
        run("umount " + place);
        std::filesystem::remove(place);
        std::filesystem::remove(copy);
    }
}

TEST(UsedSpace, holdsLargeFiles) {
    for (const std::string type : {"ext4", "xfs", "btrfs"}) {
        TestDisk disk(type);
        if (!disk.good()) GTEST_SKIP() << disk.needs();
        const std::string file = disk.directory() + "/file";
        run("fallocate -l 1200M " + file);  // fills whole groups
        std::vector<FilePiece> pieces;
        ASSERT_EQ(filePieces(file, pieces), 0u) << type;
        std::vector<ByteRange> used;
        ASSERT_EQ(usedSpace(disk.directory(), used), 0u) << type;
        // Ranges that touch have been joined, so a piece must fit into a single one.
        for (const FilePiece& piece : pieces)
            EXPECT_TRUE(std::ranges::any_of(used,
                                            [&](const ByteRange& range) {
                                                return range.start <= piece.place.start &&
                                                       piece.place.end() <= range.end();
                                            }))
                << type << " at " << piece.offset;
    }
}

TEST(UsedSpace, aFileLiesWhereItsPiecesSay) {
    for (const std::string type : {"ext4", "xfs", "btrfs"}) {
        TestDisk disk(type);
        if (!disk.good()) GTEST_SKIP() << disk.needs();
        const std::string file = disk.directory() + "/file";
        std::string text;
        // No two lines are alike, so pieces in the wrong order would show.
        for (int i = 0; i < 100000; ++i) text += std::to_string(i) + "\n";
        std::ofstream(file) << text;
        std::vector<FilePiece> pieces;
        ASSERT_EQ(filePieces(file, pieces), 0u) << type;
        ASSERT_FALSE(pieces.empty());
        const Descriptor device(::open(disk.device().c_str(), O_RDONLY | O_CLOEXEC));
        // The last piece may end with its block, behind the end of the text; the extra 1 MiB has
        // room for that.
        std::string found(text.size() + (1 << 20), 0);
        for (const FilePiece& piece : pieces) {
            DWORD count = 0;
            ASSERT_TRUE(
                device.read({reinterpret_cast<BYTE*>(found.data()) + piece.offset, piece.place.length}, count,
                            &piece.place.start));
        }
        found.resize(text.size());
        EXPECT_EQ(found, text) << type;
    }
}

}  // namespace
}  // namespace zar
