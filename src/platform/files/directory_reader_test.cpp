/*
 * Checks that a walk which only comes along never waits for a user's file system that gives no
 * answer. The test prepares a folder, then lets a process of its own mount and walk there, so that
 * a hang costs only that process; its exit code names the step that failed, 0 is success and 77 a
 * machine that can't mount.
 */
#include "platform/files/directory_reader.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "platform/files/files.h"
#include "platform/test_files.h"
#include "platform/test_machine.h"
#include "platform/volumes/test_silent_mount.h"

namespace zar {
namespace {

int walkWhereNobodyAnswers(const std::string& mount) {
    constexpr int isMissing = 77;
    using enum DirectoryReader::Links;
    DirectoryReader reader, below;
    DirectoryEntry entry;
    if (!mountSilent(mount)) return isMissing;
    if (reader.open(u"C:\\hers", refuse, DirectoryReader::Network::comeAlong) != 0) return 1;
    if (!reader.next(entry) || entry.name != u"mnt" || entry.error != 0) return 2;
    // The owner is the one the test gave the folder before the mount covered it, so these facts
    // come without an answer from the mounted file system.
    if (entry.posix.owner != 12345 || !entry.plain) return 3;
    if (reader.next(entry) || reader.error() != 0) return 4;
    const Handle folder(CreateFileW(u"C:\\hers\\mnt", GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING,
                                    FILE_FLAG_BACKUP_SEMANTICS | FILE_FLAG_OPEN_REPARSE_POINT, nullptr));
    if (!folder.good()) return 7;
    // Opening the mount itself succeeds, but the walk ends at once and without an error.
    if (below.open(u"C:\\hers\\mnt", refuse, DirectoryReader::Network::comeAlong) != 0) return 5;
    return below.leavesOutNetwork() && !below.next(entry) && below.error() == 0 ? 0 : 6;
}

TEST(DirectoryReader, asksNoFileSystemThatAUserServes) {
    if (geteuid() != 0) GTEST_SKIP() << "needs root";
    const TestMachine box;
    const std::string mount = box.linuxPath("hers/mnt");
    std::filesystem::create_directories(mount);
    ASSERT_EQ(chown(mount.c_str(), 12345, 12345), 0);
    const int answer = answerOfProcess([&] { return walkWhereNobodyAnswers(mount); });
    ASSERT_NE(answer, -1) << "it waited for an answer";
    if (answer == 77) GTEST_SKIP() << "needs FUSE and mounts of its own";
    EXPECT_EQ(answer, 0);
}

}  // namespace
}  // namespace zar
