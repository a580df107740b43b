#include "disks/disk_mapper.h"

#include <gtest/gtest.h>

#include <cstring>

#include "base/codes.h"
#include "base/current.h"
#include "disks/codes.h"
#include "disks/nas_volumes.h"
#include "disks/virtual_disks.h"
#include "disks/volume_map_file.h"
#include "platform/errors.h"
#include "platform/network/network.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/test_disk.h"

namespace zar {
namespace {

// Disks that answer what a test puts there.
struct CannedDisks : DiskTable {
    DWORD sectorSize(std::uint32_t disk, std::uint32_t& bytes) override {
        bytes = 512;
        return disk < count ? 0 : ERROR_FILE_NOT_FOUND;
    }
    DWORD layout(std::uint32_t disk, DiskLayout& layout) override {
        layout = layouts[disk];
        return 0;
    }
    DWORD setLayout(std::uint32_t disk, const DiskLayout& layout) override {
        if (disk == broken) return ERROR_ACCESS_DENIED;
        layouts[disk] = layout;
        return 0;
    }
    DWORD logicalUnit(std::uint32_t disk, std::uint32_t& number) override {
        number = disk;
        return 0;
    }
    DWORD inquiry(std::uint32_t disk, std::optional<BYTE> page, InquiryData& data) override {
        data.fill(0);
        const std::string text = page ? " S" + std::to_string(disk) + " " : "K4B2 more";
        if (page) data[3] = static_cast<BYTE>(text.size());
        std::memcpy(data.data() + (page ? 4 : 16), text.data(), text.size());
        return 0;
    }
    DWORD volume(std::u16string_view, VolumeOnDisks& found) override {
        found = onDisks;
        return 0;
    }
    DWORD usedSpace(std::u16string_view, std::vector<ByteRange>& ranges) override {
        ranges = used;
        return 0;
    }

    std::uint32_t count = 3, broken = 99;
    std::array<DiskLayout, 3> layouts{};
    VolumeOnDisks onDisks{u"HarddiskVolume1", 1000 * 512, {{1, {63 * 512, 1000 * 512}}}, 4096};
    std::vector<ByteRange> used;
};

class DiskMapping : public testing::Test {
protected:
    TestMachine machine_;
    CannedDisks disks_;
    const Present<DiskTable> present_{disks_};
    PsDiskMapper mapper_;
};

TEST_F(DiskMapping, givesPlacesAcrossTheExtentsOfAVolume) {
    disks_.onDisks = {u"Volume1", 1000 * 512, {{1, {10 * 512, 600 * 512}}, {2, {50 * 512, 400 * 512}}}, 4096};
    ASSERT_EQ(mapper_.dmSetEntityName(u"C:"), Rc());
    dmExtMap map;
    ASSERT_EQ(mapper_.dmGenLogicalExtMap(1, 590, 20, map), Rc());
    ASSERT_EQ(map.size(), 2u);
    EXPECT_EQ(map[0].physicalStart, 600u);
    EXPECT_EQ(map[0].length, 10u);
    EXPECT_EQ(map[1].physicalStart, 50u);
    EXPECT_EQ(map[1].diskNumber, 2u);
    EXPECT_EQ(mapper_.dmGenLogicalExtMap(3, 0, 1, map), rc::diskRangeInvalid);
    EXPECT_EQ(mapper_.dmGenLogicalExtMap(1, 0, 0, map), rc::diskRangeInvalid);
}

TEST_F(DiskMapping, knowsVolumesByTheWayTheyAreMade) {
    const ByteRange all{0, 1000 * 512};
    const struct {
        const char16_t* device;
        std::vector<DiskExtent> extents;
        int mirrors;
        Rc mapped;
    } cases[] = {
        {u"HarddiskVolume1", {{0, all}}, 1, Rc()},
        {u"Volume1", {{0, all}, {1, all}}, 2, Rc()},
        {u"Volume1", {{0, all}, {1, all}, {2, all}}, 3, rc::mirrorNotMappable},
        {u"Stripe1", {{0, {0, 500 * 512}}, {1, {0, 500 * 512}}}, 1, rc::volumeNotMappable},
    };
    for (const auto& c : cases) {
        disks_.onDisks = {c.device, all.length, c.extents, 4096};
        ASSERT_EQ(mapper_.dmSetEntityName(u"\\\\localhost\\c$", 64), Rc());
        const dmVolConfig* volume = nullptr;
        ASSERT_EQ(mapper_.dmGetVolConfig(volume), Rc());
        EXPECT_EQ(volume->mirrorCount, c.mirrors);
        EXPECT_EQ(volume->stripeSize, volume->striped ? 128u : 0u);
        dmExtMap map;
        EXPECT_EQ(mapper_.dmGenerateBlockMap(1, map), c.mapped);
    }
}

TEST_F(DiskMapping, joinsUsedBlocksOverShortGaps) {
    disks_.used = {{0, 4096}, {3 * 4096, 100}, {8 * 4096, 4096}};
    ASSERT_EQ(mapper_.dmSetEntityName(u"C:"), Rc());
    std::vector<dmUsedBlock> runs;
    ASSERT_EQ(mapper_.dmCollectUsedBlkInfo(4, runs), Rc());
    EXPECT_EQ(runs, (std::vector<dmUsedBlock>{{0, 8}, {24, 8}, {64, 8}}));
    ASSERT_EQ(mapper_.dmCollectUsedBlkInfo(5, runs), Rc());
    EXPECT_EQ(runs, (std::vector<dmUsedBlock>{{0, 32}, {64, 8}}));
    ASSERT_EQ(mapper_.dmCollectUsedBlkInfo(0, runs), Rc());
    EXPECT_EQ(runs, (std::vector<dmUsedBlock>{{0, 72}}));
    disks_.used.clear();
    ASSERT_EQ(mapper_.dmCollectUsedBlkInfo(0, runs), Rc());
    EXPECT_EQ(runs, (std::vector<dmUsedBlock>{{0, 1000}}));
}

TEST_F(DiskMapping, findsDisksBySerialNumberAndGivesThemTheirIdentity) {
    disks_.layouts[0].style = PartitionStyle::mbr;
    disks_.layouts[1].style = PartitionStyle::gpt;
    dmDiskList all;
    ASSERT_EQ(mapper_.dmGetDisksInSystem(all), Rc());
    ASSERT_EQ(all.size(), 3u);
    EXPECT_EQ(all[0].diskName, u"Harddisk2");
    EXPECT_EQ(all[0].storageKind, 5);

    dmDiskList wanted(2);
    wanted[0].serialNumber = u"S1";
    wanted[1].serialNumber = u"S9";
    EXPECT_EQ(mapper_.dmGetDiskInfo(wanted), rc::diskMissing);
    EXPECT_EQ(wanted[0].diskNumber, 1u);
    EXPECT_TRUE(wanted[1].diskName.empty());

    wanted = all;
    wanted[2].signature = 77;
    wanted[1].gptId = u"{00112233-4455-6677-8899-aabbccddeeff}";
    EXPECT_EQ(mapper_.dmConfigureDisks(wanted), Rc());
    EXPECT_EQ(disks_.layouts[0].signature, 77u);
    EXPECT_EQ(disks_.layouts[1].guid, "00112233-4455-6677-8899-aabbccddeeff");
    disks_.broken = 1;
    wanted[2].signature = 78;
    EXPECT_EQ(mapper_.dmConfigureDisks(wanted), rc::mapperCallFailed);
    EXPECT_EQ(disks_.layouts[0].signature, 78u) << "one failure does not stop the others";
    EXPECT_EQ(mapper_.dmResetSnapFlag(wanted), Rc()) << "none belongs to a cluster";
}

TEST_F(DiskMapping, setsAndClearsTheFlagsOfVolumes) {
    ASSERT_EQ(mapper_.dmSetEntityName(u"C:"), Rc());
    const std::u16string device = getKernelDeviceForVolume(u"C:");
    bool isSnapshot = true;
    EXPECT_EQ(mapper_.dmVerifySnapshotVolume(u"C:\\", isSnapshot), Rc());
    EXPECT_FALSE(isSnapshot);
    ASSERT_EQ(virtualDisks().setFlags(device, volumeFlag::ofSnapshots), Rc());
    EXPECT_EQ(mapper_.dmVerifySnapshotVolume(u"C:", isSnapshot), Rc());
    EXPECT_TRUE(isSnapshot);
    EXPECT_EQ(mapper_.dmUpdateVolProp(0x10), Rc());
    EXPECT_EQ(virtualDisks().flags(device), 0u);
    EXPECT_EQ(
        mapper_.dmVerifySnapshotVolume(u"\\\\?\\GLOBALROOT\\Device\\HarddiskVolumeShadowCopy3", isSnapshot),
        Rc());
    EXPECT_TRUE(isSnapshot);
}

TEST(DiskMapper, answersForRealDisks) {
    TestDisk disk("ext4");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine machine;
    machine.machine().paths().mapDrive(u'D', disk.directory());
    std::ofstream(disk.directory() + "/file") << std::string(100000, 'x');
    PsDiskMapper mapper;
    ASSERT_EQ(mapper.dmSetEntityName(u"D:\\file"), Rc());
    dmExtMap map;
    ASSERT_EQ(mapper.dmGenerateBlockMap(1, map), Rc());
    EXPECT_EQ(mapper.entityType(), EntityType::file);
    std::uint64_t blocks = 0;
    for (const dmExtMapEntry& entry : map) blocks += entry.length;
    EXPECT_EQ(blocks, 196u);
    std::vector<dmUsedBlock> used;
    ASSERT_EQ(mapper.dmCollectUsedBlkInfo(32, used), Rc());
    EXPECT_GT(used.size(), 1u);
    EXPECT_EQ(mapper.dmSetEntityName(u"nowhere"), Rc());
    EXPECT_EQ(mapper.dmGenerateBlockMap(1, map), rc::mapMissing);
}

TEST(ScsiIdentity, isReadFromThePagesOfADisk) {
    const auto page = [](std::string_view bytes) {
        InquiryData data{};
        data[3] = static_cast<BYTE>(bytes.size());
        std::memcpy(data.data() + 4, bytes.data(), bytes.size());
        return data;
    };
    using namespace std::string_view_literals;
    EXPECT_EQ(serialOfPage80(page("  AB 12  ")), "AB 12");
    EXPECT_EQ(serialOfPage80(page("AB\0CD"sv)), "AB");
    EXPECT_EQ(serialOfPage80(page("AB\x01")), "");
    EXPECT_EQ(getVLQSerial(page("\0\1\0\2xy\0\3\0\3\x60\x05\xFF"sv)), "6005FF");
    EXPECT_EQ(getVLQSerial(page("\0\3\0\x50\1"sv)), "") << "longer than the page";
    EXPECT_EQ(getVLQSerial(page("")), "");
}

TEST(VolumeMap, comesBackAsItWasWritten) {
    TestMachine machine;
    WinMDCtlFile out;
    out.map = {{u"C:", u"\\\\?\\Volume{1}", {{u"S1", u"T1"}, {std::u16string(5000, u'S'), u"T2"}}},
               {u"D: data", u"E:", {}}};
    ASSERT_EQ(out.ctlWriteConfigToFile(u"C:\\map"), Rc());
    WinMDCtlFile in;
    ASSERT_EQ(in.ctlReadConfigFromFile(u"C:\\map"), Rc());
    ASSERT_EQ(in.map.size(), 2u);
    ASSERT_TRUE(in.find(u"C:", u"\\\\?\\Volume{1}"));
    EXPECT_EQ(in.map[0].luns, out.map[0].luns);
    EXPECT_TRUE(in.find(u"D: data", u"E:"));

    out.map[0].luns[0].source = u"S 1";
    EXPECT_EQ(out.ctlWriteConfigToFile(u"C:\\map"), rc::invalidParameter);
    for (const char* damaged : {"VOLUME_INFO_BEGIN:\n", "vol_source_target_pair: a;b\n",
                                "VOLUME_INFO_BEGIN: C:\nvol_source_target_pair: a\n"}) {
        machine.write("map", damaged);
        EXPECT_EQ(in.ctlReadConfigFromFile(u"C:\\map"), Rc(115)) << damaged;
    }
    EXPECT_EQ(in.ctlReadConfigFromFile(u"C:\\none"), Rc(104));
}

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
        std::u16string volume = c.volume;
        EXPECT_EQ(scIsNasQtree(c.nfs, volume, c.exported), c.kind);
        EXPECT_EQ(volume, c.after);
    }
}

struct FilerTable : NetworkTable {
    std::vector<Connection> connections() override { return {{u"Z:", u"\\\\Filer\\Share"}}; }
    std::vector<Share> shares(std::u16string_view) override {
        Share share;
        share.name = u"share";
        share.path = path;
        return {share};
    }
    std::u16string path;
};

TEST(FilerVolumes, areFoundBehindDrives) {
    TestMachine machine;
    FilerTable filer;
    const Present<NetworkTable> present(filer);
    PsDiskMapper mapper;
    ASSERT_EQ(mapper.dmSetEntityName(u"z:\\docs"), Rc());
    const std::pair<const char16_t*, const char16_t*> paths[] = {{u"C:\\vol\\vol0\\data", u"vol0\\data"},
                                                                 {u"C:\\data", u"data"},
                                                                 {u"D:\\x", u"D:\\x"},
                                                                 {u"C:\\", u"share"}};
    for (const auto& [path, volume] : paths) {
        filer.path = path;
        dmVolConfig found;
        ASSERT_EQ(mapper.dmMapNasVolume(found), Rc());
        EXPECT_EQ(found.remoteHost, u"filer");
        EXPECT_EQ(found.deviceName, u"share");
        EXPECT_EQ(found.remoteVolume, volume);
    }
    filer.path = u"C:\\vol\\vol0";
    NasVolume volume;
    EXPECT_EQ(nsGetNasVolumeInfo(false, u"Z:", volume), Rc());
    EXPECT_EQ(volume.volume, u"vol0");
    EXPECT_EQ(nsGetNasVolumeInfo(false, u"C:\\here", volume), Rc());
    EXPECT_TRUE(volume.filer.empty());
    EXPECT_EQ(mapper.dmRemoteUnmount(u"Y:"), Rc()) << "it was not connected";
    EXPECT_EQ(mapper.dmRemoteMount(u"", u"Y:"), rc::diskRangeInvalid);
}

}  // namespace
}  // namespace zar
