/*
 * Checks two helpers for snapshot volumes: how CopySnapList joins lists of pairs, and how
 * scIsNasQtree tells a filer's whole volume from a part of it.
 */
#include "snapshot/volume_list.h"

#include <gtest/gtest.h>

#include "snapshot/nas_volumes.h"

namespace zar {
namespace {

krvSnapVolumeList_t pair(std::u16string source, std::u16string target) {
    krvSnapVolumeList_t node;
    node.sourceName = std::move(source);
    node.targetName = std::move(target);
    return node;
}

// The second D: pair is dropped because the first has just been added, so one and two make two
// entries.
TEST(SnapVolumeLists, mergeLeavesOutWhatIsThereAndRefusesAnotherPartner) {
    SnapVolumeList list = {pair(u"C:", u"one")};
    EXPECT_EQ(
        CopySnapList({pair(u"C:", u"one"), pair(u"D:", u"two"), pair(u"D:", u"two")}, list, SnapMerge::merge),
        Rc());
    ASSERT_EQ(list.size(), 2u);
    EXPECT_EQ(list[1].origTargetName, u"two");
    // E: is new and stands before the pair that clashes, yet the list keeps its two entries: a
    // refused merge adds nothing.
    EXPECT_EQ(CopySnapList({pair(u"E:", u"three"), pair(u"C:", u"four")}, list, SnapMerge::merge), Rc(6054));
    EXPECT_EQ(list.size(), 2u);
    // Replacing looks for no duplicates; both equal pairs arrive.
    EXPECT_EQ(CopySnapList({pair(u"C:", u"x"), pair(u"C:", u"x")}, list, SnapMerge::replace), Rc());
    EXPECT_EQ(list.size(), 2u);
}

// With NFS the export path decides and the name stays; otherwise the volume's own path decides,
// and a whole one is cut to its last part.
TEST(FilerVolumes, wholeOnesAreToldFromParts) {
    const struct {
        bool nfs;
        std::u16string volume, exported;
        FilerVolume kind;
        std::u16string after;
    } cases[] = {
        {true, u"vol0", u"/vol/vol0", FilerVolume::whole, u"vol0"},
        {true, u"vol0", u"/vol/vol0/tree", FilerVolume::part, u"vol0"},
        {true, u"vol0", u"/elsewhere", FilerVolume::whole, u"vol0"},
        {false, u"C:\\vol\\vol0", u"share", FilerVolume::whole, u"vol0"},
        {false, u"C:\\vol\\vol0\\dir", u"share", FilerVolume::part, u"C:\\vol\\vol0\\dir"},
        {false, u"", u"share", FilerVolume::invalid, u""},
    };
    for (const auto& c : cases) {
        // A copy, since the call may rewrite its argument.
        std::u16string volume = c.volume;
        EXPECT_EQ(scIsNasQtree(c.nfs, volume, c.exported), c.kind);
        EXPECT_EQ(volume, c.after);
    }
}

}  // namespace
}  // namespace zar
