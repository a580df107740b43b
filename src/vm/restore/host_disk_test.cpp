/*
 * Tests how a disk is filled, retried and given up, against a fake host that notes each write as
 * start and count. A test puts the host's next answers into a list; once that is used up, writes
 * succeed.
 */
#include "vm/restore/disk_transfer.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "vm/model/codes.h"
#include "vm/model/test_host.h"

namespace zar {
namespace {

using Writes = std::vector<std::pair<std::uint64_t, std::uint64_t>>;
Writes writes;
std::vector<Rc> answers;  // to the next writes

class HostDisks : public ::testing::Test {
protected:
    HostDisks() {
        writes.clear();
        answers.clear();
        host_.functions.vddksdkTransportModeByDiskHandle = [](OpenDisk*) { return std::string(" (san)"); };
        host_.functions.vddksdkWrite = [](OpenDisk*, std::uint64_t start, std::uint64_t count, const void*) {
            writes.emplace_back(start, count);
            if (answers.empty()) return Rc();
            const Rc rc = answers.front();
            answers.erase(answers.begin());
            return rc;
        };
        host_.begin();
    }

    FakeHost host_;
    HostDisk disk_{[] { return Rc(); }};
    const std::vector<std::uint8_t> bytes_ = std::vector<std::uint8_t>(512 * 512);
};

TEST_F(HostDisks, areFilledToTheEndOfTheirLastBlock) {
    // The data ends at sector 20488 and its 1 MB block at 22528. The write at 19976 ends at 20488,
    // so 2040 sectors of zeros follow: three times 512, then 504.
    constexpr std::uint64_t size = (10 << 20) + 4096;
    ASSERT_TRUE(disk_.open(nullptr, "[ssd] web.vmdk", size, 1).ok());
    ASSERT_TRUE(disk_.write(0, bytes_).ok());
    ASSERT_TRUE(disk_.write(19976, bytes_).ok());
    EXPECT_EQ(writes,
              (Writes{{0, 512}, {19976, 512}, {20488, 512}, {21000, 512}, {21512, 512}, {22024, 504}}));
}

TEST_F(HostDisks, areTriedAgainButNotWhenFull) {
    ASSERT_TRUE(disk_.open(nullptr, "[ssd] web.vmdk").ok());
    // The second try comes at once, without the ten seconds of delay, so this test doesn't wait.
    answers = {Rc(rc::hostRefused), Rc()};
    EXPECT_TRUE(disk_.write(0, bytes_).ok());
    answers = {rc::diskFull};
    EXPECT_EQ(disk_.write(512, bytes_), rc::diskFull);
    EXPECT_EQ(writes, (Writes{{0, 512}, {0, 512}, {512, 512}}));
}

TEST_F(HostDisks, areGivenUpWhenSomebodyEndsTheRestore) {
    HostDisk disk([] { return Rc(rc::abortedByUser); });
    ASSERT_TRUE(disk.open(nullptr, "[ssd] web.vmdk").ok());
    // Two refusals are needed: one for the write and one for its first retry. Only then is the
    // callback asked, and its answer is returned.
    answers = {Rc(rc::hostRefused), Rc(rc::hostRefused)};
    EXPECT_EQ(disk.write(0, bytes_), rc::abortedByUser);
}

}  // namespace
}  // namespace zar
