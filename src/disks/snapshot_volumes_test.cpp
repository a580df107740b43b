/*
 * Checks how CopySnapList() fills a list of volume pairs: merging adds only pairs that aren't
 * there yet, while a source that already has another target makes the call fail with 6054.
 */
#include "disks/snapshot_volumes.h"

#include <gtest/gtest.h>

namespace zar {
namespace {

krvSnapVolumeList_t pair(std::u16string source, std::u16string target) {
    krvSnapVolumeList_t node;
    node.sourceName = std::move(source);
    node.targetName = std::move(target);
    return node;
}

TEST(SnapVolumeLists, mergeLeavesOutWhatIsThereAndRefusesAnotherPartner) {
    SnapVolumeList list = {pair(u"C:", u"one")};
    EXPECT_EQ(
        CopySnapList({pair(u"C:", u"one"), pair(u"D:", u"two"), pair(u"D:", u"two")}, list, SnapMerge::merge),
        Rc());
    ASSERT_EQ(list.size(), 2u);
    EXPECT_EQ(list[1].origTargetName, u"two");
    // E: is new and stands before the clash on C:, so the unchanged length shows that no part of a
    // refused merge stays.
    EXPECT_EQ(CopySnapList({pair(u"E:", u"three"), pair(u"C:", u"four")}, list, SnapMerge::merge), Rc(6054));
    EXPECT_EQ(list.size(), 2u);
    // Replacing, unlike merging, keeps both of two equal pairs.
    EXPECT_EQ(CopySnapList({pair(u"C:", u"x"), pair(u"C:", u"x")}, list, SnapMerge::replace), Rc());
    EXPECT_EQ(list.size(), 2u);
}

}  // namespace
}  // namespace zar
