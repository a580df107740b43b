/*
 * Reads two disks from text and checks which of them a start still lacks, before and after the
 * second counts as new.
 */
#include "programs/lost_disks.h"

#include <gtest/gtest.h>

namespace zar {

TEST(LostDisks, aMachineNeedsThoseThatItStartsFrom) {
    // The place is written with the octal escape 040 for a blank, followed by a 2, and must come
    // out as "/srv/disk 2", not as two places.
    constexpr std::string_view beginning = "sda 8.6GB lost loader / /srv/disk\\0402\nsdb 88.1MB ";
    const struct {
        std::string_view sdb, missing;
    } cases[] = {
        {"lost - /boot", "sdb (88.1MB) with /boot"},
        {"here - /boot", ""},
        {"lost - /home", ""},
        {"lost - swap", ""},
        {"lost -", ""},
    };
    for (const auto& [sdb, missing] : cases) {
        std::vector<LostDisk> disks = readLostDisks(std::string(beginning) + std::string(sdb) + "\n");
        ASSERT_EQ(disks.size(), 2u);
        EXPECT_EQ(disks[0].text(), "sda (8.6GB) with / and /srv/disk 2");
        disks[0].isNew = true;
        EXPECT_EQ(disksMissingForStart(disks), missing) << sdb;
        disks[1].isNew = true;
        EXPECT_EQ(disksMissingForStart(disks), "") << sdb;
    }
}

}  // namespace zar
