#include "snapshot/volume_revert.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/snapshots/snapshot_set.h"
#include "snapshot/test_snapshot.h"

namespace zar {

TestSnapshot::TestSnapshot(std::u16string_view drive) {
    set_ = std::make_shared<SnapshotSet>();
    SnapshotSet& set = *set_;
    set.keep();
    EXPECT_EQ(set.add(drive, {}), 0u);
    EXPECT_EQ(set.take(), 0u);
    id = set.id();
    device = set.snapshots()[0].device;
}

TestSnapshot::~TestSnapshot() {
    set_.reset();
    for (const SetRecord& record : SnapshotSet::kept())
        EXPECT_TRUE(record.id != id || SnapshotSet::remove(record) == 0);
}

TEST(VolumeRevert, isRefusedWithoutItsSnapshot) {
    EXPECT_EQ(VolumeRevert("none").run("/nowhere"), Rc(665));
}

}  // namespace zar
