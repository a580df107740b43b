/*
 * Races a second thread that reads ahead against finish() and checks that both lists come out
 * whole, wherever the takeover falls. The same directory is read a hundred times, and then once
 * more with the shared count already too high for reading ahead to take anything. Either way the
 * count must end as it began.
 */
#include "backup/walk/directory_reading.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/messages/test_messages.h"
#include "filedata/test_objects.h"
#include "object/file_names.h"
#include "platform/test_files.h"

namespace zar {
namespace {

TEST(DirectoryReading, losesNothingWhenTheWalkTakesOver) {
    TestMachine machine;
    TestMessages messages;
    FsTypes types;
    const Present<FsTypes> presentTypes(types);
    constexpr std::size_t files = 500;
    for (std::size_t i = 0; i < files; ++i) machine.write("t/f" + std::to_string(i), "");
    machine.write("t/d/x", "");

    EntriesAhead ahead{0};
    for (int round = 0; round < 100; ++round) {
        // Declared before the thread: the jthread joins when the round ends, before the reading
        // that it uses is destroyed.
        DirectoryReading reading({.scan = {.directory = fmNewFileSpec(u"C:", u"\\t", u"")}});
        std::jthread other([&] { reading.readAhead(ahead); });
        // From 0 to 990 microseconds, so that the walk comes at another point of the reading in
        // each round.
        std::this_thread::sleep_for(std::chrono::microseconds(10 * round));
        ASSERT_EQ(reading.finish(ahead), Rc());
        ASSERT_EQ(reading.files.entries.size(), files);
        ASSERT_EQ(reading.directories.size(), 1u);
        ASSERT_TRUE(std::ranges::is_sorted(reading.files.entries, {},
                                           [](const auto& entry) { return entry->name(); }));
    }
    EXPECT_EQ(ahead, 0u);

    // A directory of any size waits until there is room for it.
    ahead = 1'000'000;
    DirectoryReading reading({.scan = {.directory = fmNewFileSpec(u"C:", u"\\t", u"")}});
    reading.readAhead(ahead);
    EXPECT_TRUE(reading.files.entries.empty());
    EXPECT_EQ(reading.finish(ahead), Rc());
    EXPECT_EQ(reading.files.entries.size(), files);
    EXPECT_EQ(ahead, 1'000'000u);
}

}  // namespace
}  // namespace zar
