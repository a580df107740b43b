/*
 * Tests the notes about stores on real files: the takeover of the three earlier ones, writes that
 * fail, and several writers at once. The fixture lays out the earlier files when a test asks for
 * them, and `all` is the text that they must turn into.
 */
#include "session/conversation/stores_of_home.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <thread>

#include "platform/test_machine.h"

namespace zar {
namespace {

constexpr const char* earlierNotes[][2] = {
    {"stores", "disk 4711 /mnt/disk\n/mnt/disk/backups\n/srv/away\n"},
    {"stores.own",
     "? /srv/away\n# Backups that were begun here\n! 0123456789abcdef\n0123456789abcdef ANNA\n"},
    {"stores.seen", "ZARSERVER-1@77 8\n"}};

class KnownToHome : public testing::Test {
protected:
    void SetUp() override { std::filesystem::create_directory(home); }
    void makeEarlier() const {
        for (const auto& [name, notes] : earlierNotes) machine.write("home/" + std::string(name), notes);
    }
    bool hasEarlier() const {
        return std::filesystem::exists(home + "/stores") || std::filesystem::exists(home + "/stores.own") ||
               std::filesystem::exists(home + "/stores.seen");
    }

    const TestMachine machine;
    const std::string home = machine.linuxPath("home");
    const StoresOfHome stores{home};
    // In the order of the takeover: what was begun, the folders, how far things had come. The line
    // "? /srv/away" becomes no fact itself, but gives its folder the "?", while the other folder
    // gets "-".
    const std::string all =
        "0123456789abcdef asked\n0123456789abcdef own ANNA\n- disk 4711 /mnt/disk\n- at /mnt/disk/backups\n"
        "? at /srv/away\n- seen 8 ZARSERVER-1@77\n";
};

TEST_F(KnownToHome, isTakenOverFromEarlierVersionsOnce) {
    makeEarlier();
    const StoreFacts before = stores.facts();  // also where nothing can be written
    EXPECT_TRUE(hasEarlier());
    // An edit that does nothing is enough to take the earlier files over.
    ASSERT_EQ(stores.change([](StoreFacts&) {}), Rc());
    EXPECT_FALSE(hasEarlier());
    EXPECT_EQ(machine.read("home/known-stores"), all);
    EXPECT_EQ(stores.facts(), before);
    EXPECT_TRUE(before.isOwn("0123456789abcdef", u"anna"));
    EXPECT_FALSE(before.isOwn("0123456789abcdef"));
    EXPECT_TRUE(before.isEarlier("ZARSERVER-1@77", 7));
    EXPECT_FALSE(before.isEarlier("ZARSERVER-1@77", 8));

    // Somebody was killed before the old files went, or an earlier version has come back for a while.
    ASSERT_EQ(stores.change([](StoreFacts& facts) {
        // These two displace "? at /srv/away" and the count of 8. The earlier files that come back
        // say "?" and 8 once more, and must win over neither.
        facts.put({"fedcba9876543210", "at", "/srv/away"});
        facts.put({"fedcba9876543210", "seen", "ZARSERVER-1@77", 9});
    }),
              Rc());
    const std::string newer = machine.read("home/known-stores");
    makeEarlier();
    ASSERT_EQ(stores.change([](StoreFacts&) {}), Rc());
    EXPECT_EQ(machine.read("home/known-stores"), newer);
    EXPECT_FALSE(hasEarlier());
}

TEST_F(KnownToHome, staysWholeOnAFullDisk) {
    makeEarlier();
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    // A write beyond the limit raises SIGXFSZ, which would end the process. Ignored, it lets the
    // write fail with an error.
    const auto ignored = std::signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit goes down to 10 bytes, so that it can be raised again. It holds for the
    // whole process, and is lifted before the results are checked.
    const rlimit full{.rlim_cur = 10, .rlim_max = before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const Rc earlier = stores.change([](StoreFacts&) {});
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_TRUE(earlier.failed());
    EXPECT_TRUE(hasEarlier());
    ASSERT_EQ(stores.change([](StoreFacts&) {}), Rc());
    setrlimit(RLIMIT_FSIZE, &full);
    const Rc later = stores.change([](StoreFacts& facts) { facts.put({"fedcba9876543210", "own", ""}); });
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, ignored);
    EXPECT_TRUE(later.failed());
    EXPECT_EQ(machine.read("home/known-stores"), all);
}

TEST_F(KnownToHome, keepsWhatSeveralCommandsNoteAtOnce) {
    constexpr int commands = 4, notes = 10;
    makeEarlier();
    std::vector<std::thread> running;
    for (int command = 0; command < commands; ++command)
        running.emplace_back([&, command] {
            for (int note = 0; note < notes; ++note) {
                EXPECT_EQ(stores.change([&](StoreFacts& facts) {
                    // Each command and note make a fact of their own that displaces no other, so a
                    // lost change shows in the count.
                    facts.put({std::to_string(command), "own", std::to_string(note)});
                }),
                          Rc());
                EXPECT_TRUE(stores.facts().find("at", "/srv/away"));  // nobody sees it half taken over
            }
        });
    for (std::thread& command : running) command.join();
    // 4 * 10 notes and the 6 lines of `all` make 46.
    EXPECT_EQ(stores.facts().size(), static_cast<std::size_t>(commands * notes + 6));
}

}  // namespace
}  // namespace zar
