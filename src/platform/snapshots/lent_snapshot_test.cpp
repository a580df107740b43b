#include "platform/snapshots/lent_snapshot.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "platform/errors.h"
#include "platform/test_machine.h"

namespace zar {
namespace {

// The text comes from another machine: it must not lead to anything but the snapshot's disk.
TEST(LentSnapshot, takesNoTextThatLeadsElsewhere) {
    TestMachine machine;
    const struct {
        const char* what;
        const char* text;
    } cases[] = {
        {"nothing", ""},
        {"a live directory", "piece\ndisk /dev/null\nof /\ncopy x\nat /srv\n"},
        {"a maker that nobody knows", "piece nobody\ndisk /dev/null\nof /\ncopy x\nat /srv\n"},
        {"a way out of the disk", "piece btrfs\ndisk /dev/null\nof /\ncopy ../../etc\nat /srv\n"},
        {"a way out of the tree", "piece btrfs\ndisk /dev/null\nof /\ncopy x\nat /srv/../../etc\n"},
        {"a directory that may be a link",
         "piece btrfs\ndisk /dev/null\nof /\ncopy x\npart /link\nat /srv\n"},
    };
    for (const auto& c : cases) {
        LentSnapshot snapshot(c.text);
        EXPECT_EQ(snapshot.open(), DWORD{ERROR_NOT_SUPPORTED}) << c.what;
        EXPECT_TRUE(snapshot.device().empty()) << c.what;
    }
}

// Its owner decides by them whether the sender may have it read.
TEST(LentSnapshot, saysWhatWouldBeRead) {
    if (geteuid() != 0) GTEST_SKIP() << "only root takes snapshots";
    TestMachine machine;
    const std::vector<std::string> read = {"/etc"};
    EXPECT_EQ(LentSnapshot("piece clones\ndisk /dev/null\nof /srv/open\ncopy /etc\nat /srv\n").disks(), read);
}

}  // namespace
}  // namespace zar
