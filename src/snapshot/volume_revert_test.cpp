#include "snapshot/volume_revert.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "platform/snapshots/snapshot_set.h"
#include "platform/test_machine.h"
#include "platform/volumes/test_disk.h"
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

// One that looks at the volume when it is asked.
struct ScriptedStorage : StorageRevert {
    struct Seen {
        Rc prepared, reverted;
        int reverts = 0;
        bool wasMounted = false;
        std::string destroys;  // a device
    };
    ScriptedStorage(Seen& seen, const std::string& file) : seen(seen), file(file) {}
    Rc prepare(const std::string&) override { return seen.prepared; }
    Rc revert() override {
        ++seen.reverts;
        seen.wasMounted = std::filesystem::exists(file);
        if (!seen.destroys.empty()) std::ofstream(seen.destroys) << std::string(1 << 16, 'x');
        return seen.reverted;
    }
    Seen& seen;
    const std::string file;
};

TEST(VolumeRevert, aStorageSystemIsAskedOnceAndWithoutTheFileSystem) {
    const TestDisk disk("ext4");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    const TestMachine machine;
    const std::string file = disk.directory() + "/file";
    std::ofstream(file) << "content";
    ScriptedStorage::Seen seen;
    const auto revert = [&] { return VolumeRevert("", std::make_unique<ScriptedStorage>(seen, file)); };
    {
        VolumeRevert ofRun = revert();
        EXPECT_EQ(ofRun.run(disk.directory()), Rc());
        EXPECT_EQ(ofRun.run(disk.directory()), Rc());
        EXPECT_EQ(ofRun.run(disk.directory() + "/lost+found"), Rc(665)) << "no volume";
        EXPECT_EQ(seen.reverts, 1);
        EXPECT_FALSE(seen.wasMounted);
        EXPECT_TRUE(std::filesystem::exists(file));
    }
    seen.reverted = 6052;
    EXPECT_EQ(revert().run(disk.directory()), Rc(6052));
    EXPECT_TRUE(std::filesystem::exists(file));
    seen.prepared = 6111;
    EXPECT_EQ(revert().run(disk.directory()), Rc(6111));
    EXPECT_EQ(seen.reverts, 2);

    // Nothing is copied to where it was.
    seen.prepared = {};
    seen.reverted = 665;
    seen.destroys = disk.device();
    EXPECT_EQ(revert().run(disk.directory()), Rc(115));
}

}  // namespace zar
