#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <random>
#include <thread>

#include "base/crc32.h"
#include "platform/files/directory_reader.h"
#include "platform/registry/hives/hive_file.h"
#include "platform/registry/hives/offline_registry.h"
#include "platform/registry/registry.h"
#include "platform/test_machine.h"
#include "vm/mount/codes.h"
#include "vm/mount/directory_repair.h"
#include "vm/mount/disk_volumes.h"
#include "vm/mount/file_systems.h"
#include "vm/mount/guest_places.h"
#include "vm/mount/mount_list.h"
#include "vm/mount/offloaded_volumes.h"
#include "vm/mount/target_mounter.h"
#include "vm/mount/test_agent.h"
#include "vm/mount/volume_mounting.h"

namespace zar {
namespace {

using Bytes = std::vector<std::uint8_t>;

void put(Bytes& disk, std::size_t at, std::uint64_t value, std::size_t size) {
    for (std::size_t i = 0; i < size; ++i) disk[at + i] = static_cast<std::uint8_t>(value >> (8 * i));
}
void put(Bytes& disk, std::size_t at, std::string_view text) {
    std::memcpy(&disk[at], text.data(), text.size());
}

// The reader refers to the image instead of copying it, so the image must outlive it. Since `at`
// is compared first, the subtraction can't wrap round.
ReadableDisk readable(std::uint32_t number, const Bytes& disk) {
    return {number, disk.size(), [&disk](std::uint64_t at, std::span<std::uint8_t> room) {
                if (at > disk.size() || room.size() > disk.size() - at) return false;
                std::copy_n(disk.begin() + static_cast<std::ptrdiff_t>(at), room.size(), room.begin());
                return true;
            }};
}

// `table`, `start` and `count` are in sectors. Entry 1 of table 100 lies at 51200 + 446 + 16 =
// 51662. Writing an entry again replaces it, which the tests use to change a chain.
void partition(Bytes& disk, std::size_t table, unsigned index, unsigned type, unsigned start,
               unsigned count) {
    const std::size_t at = table * 512 + 446 + std::size_t{16} * index;
    put(disk, at + 4, type, 1);
    put(disk, at + 8, start, 4);
    put(disk, at + 12, count, 4);
    put(disk, table * 512 + 510, 0xAA55, 2);
}

// A primary partition, and two logical ones.
Bytes mbrDisk() {
    Bytes disk(512 * 1000);
    put(disk, 440, 0x1234ABCD, 4);
    partition(disk, 0, 0, 0x83, 10, 50);
    // The extended partition at sector 100 holds a chain of tables. A logical partition counts
    // from its own table, 100 + 1 = 101 and 300 + 1 = 301, but a link counts from the extended
    // partition, so 200 leads to 100 + 200 = 300.
    partition(disk, 0, 1, 0x05, 100, 800);
    partition(disk, 100, 0, 0x83, 1, 99);
    partition(disk, 100, 1, 0x05, 200, 100);
    partition(disk, 300, 0, 0x83, 1, 300);
    return disk;
}

// A disk of LVM without partitions, whose text stands at its first sectors.
Bytes lvmDisk(std::string_view id, const std::string& text) {
    Bytes disk(512 * 1000);
    put(disk, 512, "LABELONE");
    put(disk, 512 + 20, 32, 4);
    put(disk, 512 + 24, "LVM2 001");
    put(disk, 512 + 32, id);
    put(disk, 512 + 32 + 40, 100 * 512, 8);     // data
    put(disk, 512 + 32 + 40 + 32, 8 * 512, 8);  // texts
    put(disk, 512 + 32 + 40 + 40, 512 + 4096, 8);
    put(disk, 8 * 512 + 4, " LVM2 x[5A%r0N*>");
    put(disk, 8 * 512 + 40, 4096, 8);  // it goes on where the ring begins
    put(disk, 8 * 512 + 48, text.size(), 8);
    // The area is 4608 bytes long and the text begins at 4096 in it, so 512 bytes fit and the rest
    // goes on at 512, which is sector 9. The text therefore needs 512 to 4096 characters: substr
    // throws for less, and more would run into its own beginning.
    put(disk, 8 * 512 + 4096, text.substr(0, 512));
    put(disk, 9 * 512, std::string_view(text).substr(512));
    return disk;
}

const std::string idA = "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa", idB = "bbbbbbbbbbbbbbbbbbbbbbbbbbbbbbbb";
// An extent is 8 sectors and data begins at sector 100. So root has 5 extents of pv0 from 100 + 2
// * 8 = 116, then 7 of pv1 from 100. The mirror has two stripes and no type, and comes out without
// parts; the pool is not listed at all.
std::string lvmText() {
    return "my-vg {\nid = \"g\"\nseqno = 3\nextent_size = 8 # sectors\nphysical_volumes {\n"
           "pv0 {\nid = \"aaaaaa-aaaa-aaaa-aaaa-aaaa-aaaa-aaaaaa\"\npe_start = 100\n}\n"
           "pv1 {\nid = \"bbbbbb-bbbb-bbbb-bbbb-bbbb-bbbb-bbbbbb\"\npe_start = 100\n}\n}\n"
           "logical_volumes {\nroot {\nstatus = [\"READ\", \"WRITE\", \"VISIBLE\"]\n"
           "segment1 {\nstart_extent = 0\nextent_count = 5\ntype = \"striped\"\nstripe_count = 1\nstripes = "
           "[\n\"pv0\", 2\n]\n}\n"
           "segment2 {\nstart_extent = 5\nextent_count = 7\ntype = \"striped\"\nstripe_count = 1\nstripes = "
           "[\n\"pv1\", 0\n]\n}\n}\n"
           "mirror {\nstatus = [\"VISIBLE\"]\nsegment1 {\nstart_extent = 0\nextent_count = 1\nstripe_count = "
           "2\n}\n}\n"
           "pool {\nstatus = [\"VISIBLE\"]\nsegment1 {\ntype = \"thin-pool\"\n}\n}\n}\n}\n";
}

TEST(DiskVolumes, arePartitionsAndLogicalVolumes) {
    const Bytes mbr = mbrDisk(), a = lvmDisk(idA, lvmText()), b = lvmDisk(idB, lvmText()), plain(4096);
    const std::vector<ReadableDisk> disks = {readable(1, mbr), readable(2, a), readable(101, b),
                                             readable(102, plain)};
    const std::vector<DiskVolume> volumes = findVolumes(disks);
    // The first number of a part is the position in `disks`, not the number of the disk: disk102
    // is at 3. Disks 2 and 101 don't appear by name, since they are members of the group.
    struct {
        const char *name, *partition;
        std::vector<VolumePart> parts;
        std::string_view kind = {};
    } const expected[] = {
        {"disk1p1", "1234abcd-01", {{0, 10 * 512, 50 * 512}}},
        {"disk1p5", "1234abcd-05", {{0, 101 * 512, 99 * 512}}},
        {"disk1p6", "1234abcd-06", {{0, 301 * 512, 300 * 512}}},
        {"disk102", "", {{3, 0, 4096}}},
        {"my--vg-root", "", {{1, 116 * 512, 40 * 512}, {2, 100 * 512, 56 * 512}}},
        {"my--vg-mirror", "", {}, volumeKind::logical},  // is named, for nobody could miss it otherwise
    };
    ASSERT_EQ(volumes.size(), std::size(expected));
    for (std::size_t i = 0; i < volumes.size(); ++i) {
        EXPECT_EQ(volumes[i].name, expected[i].name);
        EXPECT_EQ(volumes[i].partition, expected[i].partition) << volumes[i].name;
        EXPECT_EQ(volumes[i].parts, expected[i].parts) << volumes[i].name;
        EXPECT_EQ(volumes[i].kind, expected[i].kind) << volumes[i].name;
    }
    // Without its text nobody knows what this one holds.
    Bytes lost = a;
    // This breaks the mark of the text area's header, while the label in sector 1 still says LVM,
    // so the disk must not pass for a plain one.
    put(lost, 8 * 512 + 4, "XXXX");
    const std::vector<ReadableDisk> other = {readable(7, lost)};
    const std::vector<DiskVolume> unknown = findVolumes(other);
    ASSERT_EQ(unknown.size(), 1u);
    EXPECT_EQ(unknown[0].name, "disk7");
    EXPECT_EQ(unknown[0].kind, volumeKind::logical);
}

// Linux finds them all, and so does the machine.
TEST(DiskVolumes, areFoundWhereverTheirTablesLead) {
    const auto names = [](const std::vector<const Bytes*>& disks) {
        std::vector<ReadableDisk> readables;
        for (const Bytes* const disk : disks)
            readables.push_back(readable(static_cast<std::uint32_t>(readables.size() + 1), *disk));
        std::string all;
        for (const DiskVolume& volume : findVolumes(readables)) all += volume.name + ' ';
        return all;
    };
    Bytes backwards = mbrDisk();  // a partition was made in a gap
    // From 100 + 50 the chain goes on at sector 150, before the table that leads there. Numbers
    // follow the chain and not the place on the disk, so this one is 7.
    partition(backwards, 300, 1, 0x05, 50, 40);
    partition(backwards, 150, 0, 0x83, 1, 30);
    EXPECT_EQ(names({&backwards}), "disk1p1 disk1p5 disk1p6 disk1p7 ");
    // Table 150 leads back to 100 + 200 = 300, which was read before. The search must end there,
    // with the same partitions as without the ring.
    partition(backwards, 150, 1, 0x05, 200, 100);  // a ring
    EXPECT_EQ(names({&backwards}), "disk1p1 disk1p5 disk1p6 disk1p7 ");
    Bytes deleted = mbrDisk();  // its first logical one, whose table still leads to the others
    // Partitions are counted, not tables: the one at 301, until now 6, becomes 5.
    partition(deleted, 100, 0, 0, 0, 0);
    EXPECT_EQ(names({&deleted}), "disk1p1 disk1p5 ");
    partition(deleted, 100, 0, 0x05, 200, 100);
    partition(deleted, 100, 1, 0, 0, 0);
    EXPECT_EQ(names({&deleted}), "disk1p1 disk1p5 ");
    // A copy of a disk has its identity, too.
    const Bytes a = lvmDisk(idA, lvmText()), b = lvmDisk(idB, lvmText());
    // Disks 3 and 4 carry the same LVM identifiers as 1 and 2. They must form a group of their
    // own, and the ~2 keeps the names apart.
    EXPECT_EQ(names({&a, &b, &a, &b}), "my--vg-root my--vg-mirror my--vg-root~2 my--vg-mirror~2 ");
}

// A thousand partitions are one place, with a long text of LVM.
TEST(DiskVolumes, overEachOtherTakeNoMemory) {
    constexpr unsigned count = 1000, first = 300;
    // 1000 entries of 128 bytes from byte 1024 on end at 129024, before sector 300 at 153600. The
    // member behind them claims a text of 1 MiB, so reading it anew for each partition would take
    // about 1000 MiB.
    Bytes member = lvmDisk(idA, lvmText()), disk(first * 512);
    member.resize(2 << 20);
    put(member, 512 + 32 + 40 + 40, 3 << 19, 8);
    put(member, 8 * 512 + 48, 1 << 20, 8);
    partition(disk, 0, 0, 0xEE, 1, 1);
    put(disk, 512, "EFI PART");
    put(disk, 512 + 72, 2, 8);
    put(disk, 512 + 80, count, 4);
    put(disk, 512 + 84, 128, 4);
    for (std::size_t i = 0; i < count; ++i) {
        put(disk, 1024 + 128 * i, std::string(16, 'x'));
        put(disk, 1024 + 128 * i + 32, first, 8);
        put(disk, 1024 + 128 * i + 40, first + member.size() / 512 - 1, 8);
    }
    disk.insert(disk.end(), member.begin(), member.end());
    std::uint64_t taken = 0;
    ReadableDisk counted = readable(1, disk);
    // The old reader is copied into the lambda before the new one takes its place; a reference
    // would make it call itself without end.
    counted.read = [&, read = counted.read](std::uint64_t at, std::span<std::uint8_t> room) {
        taken += room.size();
        return read(at, room);
    };
    EXPECT_EQ(findVolumes(std::span(&counted, 1)).size(), count);
    EXPECT_GT(taken, 10u << 20);
    EXPECT_LT(taken, 100u << 20);
}

// A disk of 1000 sectors with the newer table, whose copy lies at its end.
Bytes gptDisk(unsigned firstOfCopy) {
    // The first table says sector 100 and the copy `firstOfCopy`, so the start of the volume found
    // tells which was used. The label tells either from the older table, which has none.
    Bytes disk(512 * 1000);
    partition(disk, 0, 0, 0x83, 100, 10);  // for systems that read only the older one
    partition(disk, 0, 3, 0xEE, 1, 99);
    const auto table = [&](std::size_t header, std::size_t entries, unsigned first) {
        put(disk, entries * 512, std::string(16, 'x'));
        put(disk, entries * 512 + 32, first, 8);
        put(disk, entries * 512 + 40, first + 9, 8);
        // Two characters in UTF-16, a line break and an m. The length is given because the text
        // would otherwise end at its first zero byte.
        put(disk, entries * 512 + 56, std::string_view("\n\0m\0", 4));
        put(disk, header * 512, "EFI PART");
        put(disk, header * 512 + 12, 92, 4);
        put(disk, header * 512 + 72, entries, 8);
        put(disk, header * 512 + 80, 4, 4);
        put(disk, header * 512 + 84, 128, 4);
        const auto sum = [&](std::size_t at, std::size_t size) {
            return ~clmCalcCRC32(std::span(disk).subspan(at, size), ~0u);
        };
        // The order matters: this sum covers the four entries and is itself part of the 92 bytes
        // that the header's sum covers. That one is taken while its own field at 16 is still zero.
        put(disk, header * 512 + 88, sum(entries * 512, 512), 4);
        put(disk, header * 512 + 16, sum(header * 512, 92), 4);
    };
    table(1, 2, 100);
    table(999, 998, firstOfCopy);
    return disk;
}

TEST(DiskVolumes, comeFromTheTableThatIsWhole) {
    // One bit is flipped in each place. 512 + 73 moves the entries from sector 2 to 258, and 1024
    // + 33 the start from 100 to 356; the sums reveal it and the copy is used. Under "both" the
    // name gets a third character, 1, in either table; the first table then still serves, and the
    // label stays m.
    struct {
        const char* damaged;
        std::vector<std::size_t> places;
        std::uint64_t start;  // in sectors
    } const cases[] = {{"nothing", {}, 100},        {"mark", {512}, 200},
                       {"header", {512 + 73}, 200}, {"entries", {1024 + 33}, 200},
                       {"copy", {999 * 512}, 100},  {"both", {1024 + 60, 998 * 512 + 60}, 100}};
    for (const auto& c : cases) {
        Bytes disk = gptDisk(200);
        for (const std::size_t place : c.places) disk[place] ^= 1;
        const std::vector<ReadableDisk> disks = {readable(1, disk)};
        const std::vector<DiskVolume> volumes = findVolumes(disks);
        ASSERT_EQ(volumes.size(), 1u) << c.damaged;
        EXPECT_EQ(volumes[0].name, "disk1p1") << c.damaged;
        EXPECT_EQ(volumes[0].parts.front().at, c.start * 512) << c.damaged;
        EXPECT_EQ(volumes[0].partitionLabel, "m") << c.damaged;  // fits into a line
    }
}

TEST(FileSystems, areKnownOrNamed) {
    const TestMachine machine;
    const auto typeOf = [&](const std::function<void(Bytes&)>& write) {
        Bytes volume(8 << 20);
        write(volume);
        machine.write("volume", std::string(volume.begin(), volume.end()));
        return readFileSystemFacts(machine.linuxPath("volume")).type;
    };
    // A block that describes a RAID member. It states its own sector: 8 for byte 4096, 16368 for
    // the one 8192 bytes before the end.
    const auto raid = [](Bytes& volume, std::size_t at, unsigned level) {
        put(volume, at, 0xA92B4EFC, 4);
        put(volume, at + 4, 1, 4);
        put(volume, at + 72, level, 4);
        put(volume, at + 144, at / 512, 8);
    };
    constexpr std::size_t end = (8 << 20) - 8192;
    EXPECT_EQ(typeOf([](Bytes&) {}), "");
    // One byte somewhere must turn no type into unknown, or a volume with contents in a form not
    // known here would pass for an empty one.
    EXPECT_EQ(typeOf([](Bytes& volume) { volume[5 << 20] = 1; }), "unknown");
    EXPECT_EQ(typeOf([](Bytes& volume) { put(volume, 0x438, 0xEF53, 2); }), "ext4");
    EXPECT_EQ(typeOf([&](Bytes& volume) { raid(volume, 4096, 1); }), "raid");
    EXPECT_EQ(typeOf([&](Bytes& volume) { raid(volume, end, 5); }), "raid");
    EXPECT_EQ(typeOf([&](Bytes& volume) {
                  put(volume, 0x438, 0xEF53, 2);
                  raid(volume, end, 1);  // a mirror's part can be read by itself
              }),
              "ext4");
}

TEST(DiskVolumes, ofDamagedDisksLieWithinThem) {
    // A fixed seed makes a failure repeat itself. About half of the changes are aimed at the first
    // 20 sectors, where the main table, the LVM label and its text lie.
    std::minstd_rand random(7);
    for (int round = 0; round < 3000; ++round) {
        Bytes mbr = mbrDisk(), a = lvmDisk(idA, lvmText()), b = lvmDisk(idB, lvmText());
        for (int i = 0; i < 6; ++i)
            for (Bytes* disk : {&mbr, &a, &b})
                (*disk)[random() % (random() % 2 ? 20 * 512 : disk->size())] =
                    static_cast<std::uint8_t>(random() >> 9);
        const std::vector<ReadableDisk> disks = {readable(1, mbr), readable(2, a), readable(3, b)};
        for (const DiskVolume& volume : findVolumes(disks))
            for (const VolumePart& part : volume.parts) {
                ASSERT_LE(part.at, disks[part.disk].size);
                ASSERT_LE(part.size, disks[part.disk].size - part.at) << volume.name;
            }
    }
}

TEST(GuestPlaces, areThoseOfTheTable) {
    // A place names its volume by the position in this list. LABEL=same fits two, so it gives 5
    // and, as another candidate, 6. An empty LABEL= must not find the volumes without a label.
    const std::vector<MountableVolume> volumes = {
        {"disk1p1", "", {"ext4", "aaaa", ""}},
        {"disk1p2", "cccc-02", {"xfs", "bbbb", "data"}},
        {"disk101p1", "", {"ext4", "dddd", ""}},
        {"my--vg-root", "LVM-gv", {"ext4", "eeee", ""}},
        {"disk2", "", {"btrfs", "ffff", "two words"}, 0, "My data"},
        {"disk3", "", {"ext4", "1111", "same"}},
        {"disk4", "", {"ext4", "2222", "same"}},
    };
    // Identifiers are compared without regard to case. \040 is the table's own escape, \x20 that
    // of names below by-partlabel, and an unfinished \x2 matches nothing. Here sda1 is disk101p1,
    // while vda2 is disk1p2 and vdb is disk2.
    struct {
        const char* line;
        // Folders come out tidied, /srv//a/ as /srv/a, and a path with .. is dropped. /var comes
        // before /var/lib whatever the order of the lines, for mounting it later would cover the
        // other. A subvolume's name beats its number, but / is no name, so subvolid=5,subvol=/
        // leaves 5.
        std::vector<GuestPlace> places;
    } const cases[] = {
        {"UUID=AAAA / ext4 defaults 0 1", {{0, "/", ""}}},
        {"UUID=\"aaaa\"\t/srv//a/ ext4", {{0, "/srv/a", ""}}},
        {"PARTUUID=CCCC-02 /home xfs", {{1, "/home", ""}}},
        {"LABEL=data /home xfs", {{1, "/home", ""}}},
        {"PARTLABEL=My\\040data /b btrfs", {{4, "/b", ""}}},
        {"/dev/disk/by-partlabel/My\\x20data /b btrfs", {{4, "/b", ""}}},
        {"/dev/disk/by-partlabel/My\\x2 /b btrfs", {}},
        {"PARTLABEL= /b btrfs", {}},
        {"LABEL=same /b ext4", {{5, "/b", "", "", {6}}}},
        {"/dev/sda1 /a ext4", {{2, "/a", ""}}},
        {"/dev/vda2 /a\\040b ext4", {{1, "/a b", ""}}},
        {"/dev/my-vg/root / ext4", {{3, "/", ""}}},
        {"/dev/mapper/my--vg-root / ext4", {{3, "/", ""}}},
        {"/dev/disk/by-id/dm-name-my--vg-root / ext4", {{3, "/", ""}}},
        {"/dev/disk/by-id/dm-uuid-LVM-gv / ext4", {{3, "/", ""}}},
        {"/dev/disk/by-id/dm-uuid- / ext4", {}},
        {"/dev/vdb /b btrfs noatime,subvol=/@home", {{4, "/b", "@home"}}},
        {"/dev/vdb /b btrfs subvolid=257,subvol=@home", {{4, "/b", "@home"}}},
        {"/dev/vdb /b btrfs subvolid=257", {{4, "/b", "", "257"}}},
        {"/dev/vdb /b btrfs subvolid=5,subvol=/", {{4, "/b", "", "5"}}},
        {"UUID=aaaa /var/lib ext4\nUUID=bbbb /var xfs", {{1, "/var", ""}, {0, "/var/lib", ""}}},
        {"UUID=aaaa /../etc ext4", {}},
        {"UUID=aaaa none swap sw", {}},
        {"#UUID=aaaa / ext4", {}},
        {"UUID= / ext4", {}},
        {"LABEL= / ext4\n\n/dev/\n/dev/vd / a", {}},
        {"nas:/export /mnt nfs", {}},
    };
    for (const auto& c : cases) EXPECT_EQ(readGuestPlaces(c.line, volumes), c.places) << c.line;
}

TEST(MountList, keepsWhatIsSeen) {
    const TestMachine machine;
    vmFileLevelRestoreLocalData list(u"C:\\list.xml");
    vmFileLevelRestoreDataSet first, second;
    first.VMName = "a\"b & <c>\n\xE6\x97\xA5";
    first.SnapShot = {"12/24/2026", "18:30:00"};
    first.Volumes = {{"/run/x", "/mnt/then"}, {"/run/y", "/mnt/then/home"}};
    ASSERT_EQ(list.SaveData(first), Rc());
    ASSERT_EQ(list.SaveData(second), Rc());
    EXPECT_EQ(second.MountID, 2u);
    // Its MountID was set by the first SaveData, so this replaces the record, and two remain.
    first.MountPoint = "/mnt/then";
    ASSERT_EQ(list.SaveData(first), Rc());

    vmFileLevelRestoreLocalData other(u"C:\\list.xml");
    ASSERT_EQ(other.ReadData(), Rc());
    ASSERT_EQ(other.dataSets().size(), 2u);
    const vmFileLevelRestoreDataSet* const read = other.FindDataSetByMountID(1);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->VMName, first.VMName);
    EXPECT_EQ(read->SnapShot.Time, "18:30:00");
    EXPECT_EQ(read->MountPoint, "/mnt/then");
    ASSERT_EQ(read->Volumes.size(), 2u);
    EXPECT_EQ(read->Volumes[1].MountDir, "/mnt/then/home");
    ASSERT_EQ(other.RemoveDataSetByMountID(1), Rc());
    EXPECT_FALSE(other.FindDataSetByMountID(1));

    // A damaged one is left as it is.
    machine.write("list.xml", "<vmFileLevelRestoreData><DataSet>");
    // SaveData has to read the file before it writes. If it took unreadable text for an empty
    // list, the records of the other mounts would be lost.
    EXPECT_NE(list.SaveData(first), Rc());
    EXPECT_EQ(machine.read("list.xml"), "<vmFileLevelRestoreData><DataSet>");
}

TEST(MountList, takesWhatIsReportedOfADisk) {
    vmFileLevelRestoreDataSet seen;
    seen.Disks = {{"", "web-1", ""}, {"", "web-2", ""}};
    EXPECT_EQ(seen.UpdateDiskStatus({"", "web-2", "", targetStatus::skipped, "no room"}), Rc());
    EXPECT_EQ(seen.Disks[0].connectionStatus, "");
    EXPECT_EQ(seen.Disks[1].connectionStatus, targetStatus::skipped);
    EXPECT_EQ(seen.Disks[1].errorText, "no room");
    EXPECT_EQ(seen.UpdateDiskStatus({"", "web-3", ""}), rc::targetUnknown);
}

// Stands in for the functions that touch real disks. MountAllDisks mounts nothing but adds two
// records: / as mounted, and /srv with the status the test has chosen. That status is kept as a
// pointer, so its text must outlive the object.
struct VolumesOfGuest : IvmFileLevelRestoreInterface {
    explicit VolumesOfGuest(const char* status) : status(status) {}
    std::string hostName() const override { return {}; }
    Rc CheckISCSIServiceStatus(std::string&) override { return {}; }
    Rc GetiSCSIInitiatorName(std::string&) override { return {}; }
    Rc checkFolder(const std::string&) override { return {}; }
    Rc ConnectiSCSITargets(vmFileLevelRestoreDataSet&, vmFileLevelRestoreParameter&) override { return {}; }
    Rc MountAllDisks(vmFileLevelRestoreDataSet& seen, const vmFileLevelRestoreParameter&) override {
        for (const char* const place : {"/", "/srv"}) {
            vmFileLevelRestoreVolumeData& volume = seen.Volumes.emplace_back();
            volume.OriginalMountPoint = place;
            volume.MountDir = seen.MountPoint + (seen.Volumes.size() == 1 ? "" : place);
            volume.VolumeMountStatus = seen.Volumes.size() == 1 ? volumeStatus::mounted : status;
        }
        return {};
    }
    Rc CreateShares(vmFileLevelRestoreDataSet&, const vmFileLevelRestoreParameter&) override { return {}; }
    Rc RemoveShares(const vmFileLevelRestoreDataSet&) override { return {}; }
    Rc UnmountDisks(vmFileLevelRestoreDataSet&) override { return {}; }
    Rc DisconnectiSCSITargets(vmFileLevelRestoreDataSet&, const vmFileLevelRestoreParameter&) override {
        return {};
    }
    const char* const status;
};

// Its folder is there, and empty.
TEST(OffloadedVolumes, thatCanNotBeShownDoNotLookDeleted) {
    const TestMachine machine;
    machine.write("web/srv/file", "");
    machine.write("home/list", "");
    setenv("ZAR_HOME", machine.linuxPath("home").c_str(), 1);
    vmEntry entry;
    entry.krvNodeName = u"WEB";
    entry.vmMountpointDirString = u"C:\\web";
    const auto readable = [] { return DirectoryReader().open(u"C:\\web\\srv") == 0; };
    for (const char* const status :
         {volumeStatus::failed, volumeStatus::mounted, volumeStatus::unsupported}) {
        const bool wasSeen = status == volumeStatus::unsupported;
        OffloadedVolumes volumes(std::make_unique<VolumesOfGuest>(status));
        ASSERT_EQ(volumes.vmVddkStartOffloadMount(entry, {}), Rc());
        EXPECT_EQ(volumes.missing().size(), wasSeen ? 1u : 0u) << status;
        EXPECT_EQ(readable(), !wasSeen) << status;
        EXPECT_EQ(volumes.vmVddkEndOffloadMount(), Rc());
        EXPECT_TRUE(readable()) << status;
    }
    unsetenv("ZAR_HOME");
}

TEST(OffloadedVolumes, waitForWhoOnlyEndsWhatWasLeft) {
    const TestMachine machine;
    machine.write("home/list", "");
    setenv("ZAR_HOME", machine.linuxPath("home").c_str(), 1);
    vmEntry entry;
    entry.krvNodeName = u"WEB";
    entry.vmMountpointDirString = u"C:\\web";
    psLockFile cleanUp;
    ASSERT_EQ(cleanUp.open(u"C:\\web%lock"), Rc());
    ASSERT_EQ(cleanUp.lock(psLockFile::Wait::no), Rc());
    // Counts the descriptors of this process that lead to files named web%, such as the lock. One
    // may be gone before its link is read; the error code then gives an empty name instead of an
    // exception.
    const auto opened = [] {
        std::size_t count = 0;
        std::error_code gone;
        for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd"))
            count += std::filesystem::read_symlink(file, gone).filename().string().starts_with("web%");
        return count;
    };
    ASSERT_EQ(opened(), 1u);
    std::atomic<bool> isOver = false;
    // Lets go of the lock once a second descriptor shows that the start has opened the same file,
    // so the start has to cope with a lock held until then. isOver ends the loop if the start
    // returns without opening it, or join would hang.
    std::thread other([&] {
        while (opened() < 2 && !isOver) std::this_thread::yield();
        cleanUp.close();
    });
    OffloadedVolumes volumes(std::make_unique<VolumesOfGuest>(volumeStatus::mounted));
    EXPECT_EQ(volumes.vmVddkStartOffloadMount(entry, {}), Rc()) << volumes.errorText();
    isOver = true;
    other.join();
    EXPECT_EQ(volumes.vmVddkEndOffloadMount(), Rc());
    unsetenv("ZAR_HOME");
}

TEST(MountAgent, datesAreRead) {
    const dsDate date = dateOfAgent("2026-Dec-24 18:30:05");
    EXPECT_EQ(dateForAgent(date), "2026-Dec-24 18:30:05");
    // A date is taken as a whole or not at all: other forms of the month and a last character that
    // is no digit give the zero date.
    for (const char* const text :
         {"", "2026-12-24 18:30:05", "2026-Dez-24 18:30:05", "last snapshot", "2026-Dec-24 18:30:0x"})
        EXPECT_TRUE(dateOfAgent(text).isZero()) << text;
}

TEST(MountAgent, tellsWhatItIsAbout) {
    struct {
        const char *line, *masked;
    } const lines[] = {
        {"add krv: node=A pass= as_node=B -date", "add krv: node=A as_node=B -date"},
        {"add krv: node=A pass=secret", "add krv: node=A "},
        {"view", "view"},
    };
    // The password goes together with its name. An empty one must not swallow the next word, and
    // as_node= stays.
    for (const auto& c : lines) EXPECT_EQ(maskPasswordInCommandLine(c.line), c.masked) << c.line;
    EXPECT_EQ(WardelforVEMounter::getQJSmessage("QJC0123I a\nQJC0123E b\n QJC0123E c\nQJC0124E d"),
              "\tQJC0123E b\n\tQJC0124E d\n");
    EXPECT_EQ(WardelforVEMounter::getQJSmessage("A sentence.\n"), "A sentence.\n");
    EXPECT_EQ(WardelforVEMounter::resultText(AgentStatus::mountedAlready), "Volume already mounted");
}

TEST(TargetMounter, asksAnyAgent) {
    const TestMachine machine;
    // For view the script prints the file `shown`; for other commands it writes its arguments to
    // `asked`, with | behind each, and ends with the number in `status`. So the test sets answers
    // and reads questions through files.
    installAgent(machine, R"--(#!/bin/sh
cd "$(dirname "$0")"
case $3 in
    view) cat shown ;;
    *) printf '%s|' "$@" >asked; exit $(cat status) ;;
esac
)--");
    machine.write("agent/shell/status", "0");
    machine.write("agent/shell/shown", "web-70\nother\n");
    vmFileLevelRestoreMounter mounter;
    ASSERT_EQ(mounter.init(), Rc());
    const vmFileLevelRestoreDiskData target = describeTarget("web-7", "HOST");
    EXPECT_EQ(targetOfSpecification(target.FullName), "web-7");
    EXPECT_EQ(targetOfSpecification("web-7"), "web-7");
    std::string why;
    // The quote, the & and the $(x) must reach the agent as one argument and unchanged, which they
    // would not if a shell read the command line.
    const MountTarget wanted{target, u"we\"b & $(x)", {2026, 12, 24, 18, 30, 5}, {u"-storage=/srv"}};
    EXPECT_EQ(mounter.showDisks(wanted, why), Rc());
    const std::string asked = machine.read("agent/shell/asked");
    EXPECT_TRUE(asked.starts_with("-c|mount|add|-rep|")) << asked;
    for (const char* const part :
         {"|-vmname|we\"b & $(x)|-date|2026-Dec-24 18:30:05|", "|-target|ISCSI:target=web-7 initiator=HOST|",
          "|-expireprotect|no|", "|-storage=/srv|"})
        EXPECT_NE(asked.find(part), asked.npos) << part << " in " << asked;
    EXPECT_EQ(asked.find("-disk"), asked.npos);
    MountTarget ofOneDisk = wanted;
    ofOneDisk.target.label = "Hard Disk 2";
    EXPECT_EQ(mounter.showDisks(ofOneDisk, why), Rc());
    EXPECT_NE(machine.read("agent/shell/asked").find("|-disk|Hard Disk 2|"), asked.npos);
    machine.write("agent/shell/status", "5");
    EXPECT_EQ(mounter.showDisks(wanted, why), rc::targetFailed);

    // Another one with a longer name is none, and who can't tell does not say no.
    machine.write("agent/shell/asked", "");
    EXPECT_EQ(mounter.isDiskMounted("web-7"), IsMounted::no);
    // `shown` has web-70 but no web-7, so there is nothing to hide, and the agent isn't asked to:
    // `asked` stays empty.
    EXPECT_EQ(mounter.hideDisks("web", target, InUse::goes), Rc());
    EXPECT_EQ(machine.read("agent/shell/asked"), "");
    // Without the list the script's cat fails, and the answer is unknown. Hiding is then tried all
    // the same, as the target may be there, and the status 5 set above comes back as a failure.
    std::filesystem::remove(machine.linuxPath("agent/shell/shown"));
    EXPECT_EQ(mounter.isDiskMounted("web-7"), IsMounted::unknown);
    EXPECT_EQ(mounter.hideDisks("web", target, InUse::goes), rc::targetFailed);
    EXPECT_TRUE(machine.read("agent/shell/asked").ends_with("|-force|"));
}

TEST(MountPlace, tellsWhichFoldersWereMadeForIt) {
    const dsDate date{2026, 12, 20, 18, 30, 5};
    const std::string place = mountPlace("/mnt/web", "audit", u"a/web", date);
    EXPECT_EQ(place, "/mnt/web/audit/a%2Fweb/2026-12-20-18_30_05");
    vmFileLevelRestoreDataSet dataSet;
    dataSet.VMName = "a/web";
    dataSet.MountPoint = place;
    EXPECT_EQ(foldersAbove(dataSet), (std::vector<std::string>{"/mnt/web/audit/a%2Fweb", "/mnt/web/audit"}));
    dataSet.MountTag = "audit";
    EXPECT_EQ(foldersAbove(dataSet),
              (std::vector<std::string>{"/mnt/web/audit/a%2Fweb", "/mnt/web/audit", "/mnt/web"}));
    // The date is cut off, then a%2Fweb, which leaves /mnt/audit, then audit. /mnt itself is left
    // out, since it was there as the top and not made for this mount.
    dataSet.MountPoint = mountPlace("/mnt", "audit", u"a/web", date);
    EXPECT_EQ(foldersAbove(dataSet), (std::vector<std::string>{"/mnt/audit/a%2Fweb", "/mnt/audit"}));
    dataSet.VMName = "web";
    // The first two and the last don't end with a date, and the third has no machine before it.
    // Ending with the machine's name, as /mnt/web does, is not enough to count as made for the
    // mount.
    for (const char* const named : {"/mnt/web", "/mnt/web/then", "/2026-12-20-18_30_05", "web"}) {
        dataSet.MountPoint = named;
        EXPECT_TRUE(foldersAbove(dataSet).empty()) << named;
    }
}

TEST(DriveLetters, comeFromTheMachinesRegistry) {
    Hive hive;
    const auto devices = std::make_shared<HiveKey>();
    devices->name = u"mounteddevices";
    // The disk's signature with its lowest byte first, then the start of the partition in bytes,
    // 0x100000, in eight bytes. The number of the partition, 02, plays no part.
    const std::vector<std::uint8_t> mbr = identificationOf("1234abcd-02", 0x100000);
    EXPECT_EQ(mbr, (std::vector<std::uint8_t>{0xCD, 0xAB, 0x34, 0x12, 0, 0, 0x10, 0, 0, 0, 0, 0}));
    // With the newer table the partition's identifier follows DMIO:ID:. Its first three groups are
    // turned round, c12a7328 to 28 73 2A C1, and the last two are not.
    const std::vector<std::uint8_t> gpt = identificationOf("c12a7328-f81f-11d2-ba4b-00a0c93ec93b", 0);
    EXPECT_EQ(std::string(gpt.begin(), gpt.end()),
              "DMIO:ID:\x28\x73\x2A\xC1\x1F\xF8\xD2\x11\xBA\x4B" + std::string("\0\xA0\xC9\x3E\xC9\x3B", 6));
    // Three values, but two letters: the name with Volume stands for no letter and must be passed
    // over. The lower-case name of the key matches too, as registry names ignore case.
    for (const auto& [name, data] :
         {std::pair(u"\\DosDevices\\C:", mbr), {u"\\DosDevices\\E:", gpt}, {u"\\??\\Volume{1}", mbr}})
        devices->values.push_back({name, REG_BINARY, data});
    hive.top->keys.push_back(devices);
    const std::vector<BYTE> file = writeHive(hive, HiveFormat::from51);
    const std::vector<RegHiveData> letters = readDriveLetters(file);
    ASSERT_EQ(letters.size(), 2u);
    EXPECT_EQ(letters[0].letter, 'C');
    EXPECT_EQ(letters[1].identification, gpt);

    std::mt19937 random(7);
    // Four bytes change in each round, and each fourth file is cut off as well, possibly to
    // nothing. No reading may crash or give more than the three values written above.
    for (int round = 0; round < 10000; ++round) {
        std::vector<BYTE> damaged = file;
        for (int i = 0; i < 4; ++i) damaged[random() % damaged.size()] = static_cast<BYTE>(random());
        if (round % 4 == 0) damaged.resize(random() % damaged.size());
        EXPECT_LE(readDriveLetters(damaged).size(), 3u);
    }
}

// Nobody can tell which of the two runs, and the older one would take the place of the machine's backup.
TEST(VolumeMounting, backsUpNeitherADiskNorItsCopy) {
    const TestMachine machine;
    const std::string folder = machine.folder() + "/C";
    // Disk 1 holds a table that mounts LABEL=twin as /, which is the disk itself; disk 2 is copied
    // byte by byte and so has the same label and UUID. Nothing on them tells them apart.
    const std::string made =
        "cd '" + folder +
        "' && mkdir -p twin/etc target seen && echo 'LABEL=twin / ext4' >twin/etc/fstab && "
        "truncate -s 8M target/disk1 && mke2fs -q -t ext4 -L twin -d twin target/disk1 && "
        "cp target/disk1 target/disk2 && printf 'disk1\\t\\ndisk2\\t\\n' >target/volumes";
    if (!maySystemMount() || std::system(("PATH=$PATH:/usr/sbin; " + made).c_str()) != 0)
        GTEST_SKIP() << "needs root and mke2fs";
    const std::string target = folder + "/target", seen = folder + "/seen";
    const std::vector<MountableVolume> volumes = readVolumes(target);
    ASSERT_EQ(volumes.size(), 2u);
    EXPECT_EQ(volumes[1].facts.label, "twin");
    const auto records = mountVolumes(target, volumes, seen, {}, MountedFor::backup);
    ASSERT_EQ(records.size(), 2u);
    for (const vmFileLevelRestoreVolumeData& record : records)
        EXPECT_EQ(record.VolumeMountStatus, volumeStatus::failed) << record.mountErrorText;
    for (const std::string& place : placesOfFilesIn(target)) (void)endMount(place);
}

TEST(VolumeMounting, backsUpNoVolumeThatMayBeACopy) {
    const TestMachine machine;
    const std::string folder = machine.folder() + "/C";
    // Disks 2 and 3 share the label goods but differ in UUID and contents. The table asks for
    // LABEL=goods, which fits both; choosing one might back up the wrong files, so both have to
    // fail.
    const std::string made =
        "cd '" + folder +
        "' && mkdir -p root/etc root/srv 2 3 target seen && truncate -s 8M target/disk1 target/disk2 "
        "target/disk3 && "
        "printf 'LABEL=root / ext4\\nLABEL=goods /srv ext4\\n' >root/etc/fstab && echo 3 >3/day && "
        "mke2fs -q -t ext4 -L root -d root target/disk1 && mke2fs -q -t ext4 -L goods -d 2 target/disk2 && "
        "mke2fs -q -t ext4 -L goods -d 3 target/disk3 && printf 'disk1\\ndisk2\\ndisk3\\n' >target/volumes";
    if (!maySystemMount() || std::system(("PATH=$PATH:/usr/sbin; " + made).c_str()) != 0)
        GTEST_SKIP() << "needs root and mke2fs";
    const std::string target = folder + "/target";
    const auto records = mountVolumes(target, readVolumes(target), folder + "/seen", {}, MountedFor::backup);
    ASSERT_EQ(records.size(), 3u);
    for (const std::size_t copy : {1, 2})
        EXPECT_EQ(records[copy].VolumeMountStatus, volumeStatus::failed) << records[copy].mountErrorText;
    for (const std::string& place : placesOfFilesIn(target)) (void)endMount(place);
}

// One day the first of two data disks is away.
TEST(VolumeMounting, namesWhatNoTableNamesByWhatItIs) {
    const TestMachine machine;
    const std::string folder = machine.folder() + "/C";
    // Disks 2 and 3 have neither a label nor a line in the table, so nothing but their UUIDs names
    // them. `whole` keeps the root's image as it was before the first mount.
    const std::string made =
        "cd '" + folder +
        "' && mkdir -p root/etc target seen && echo 'LABEL=root / ext4' >root/etc/fstab && "
        "truncate -s 8M target/disk1 target/disk2 target/disk3 && mke2fs -q -t ext4 -L root -d root "
        "target/disk1 && "
        "mke2fs -q -t ext4 target/disk2 && mke2fs -q -t ext4 target/disk3 && "
        "printf 'disk1\\ndisk2\\ndisk3\\n' >target/volumes && cp target/disk1 whole";
    if (!maySystemMount() || std::system(("PATH=$PATH:/usr/sbin; " + made).c_str()) != 0)
        GTEST_SKIP() << "needs root and mke2fs";
    const std::string target = folder + "/target", seen = folder + "/seen";
    std::vector<MountableVolume> volumes = readVolumes(target);
    ASSERT_EQ(volumes.size(), 3u);
    // If folders were numbered in order, disk 3 would move to another one as soon as disk 2 is
    // away, and its files would look deleted. With the UUID the path is the same in both rounds.
    const std::string last = seen + "/Volume-" + volumes[2].facts.uuid;
    for (const bool isAway : {false, true}) {
        if (isAway) volumes.erase(volumes.begin() + 1);
        // The folders are made in it.
        std::filesystem::copy_file(folder + "/whole", target + "/disk1",
                                   std::filesystem::copy_options::overwrite_existing);
        const auto records = mountVolumes(target, volumes, seen, {}, MountedFor::backup);
        EXPECT_EQ(records.back().MountDir, last) << isAway;
        for (const std::string& place : placesOfFilesIn(target)) (void)endMount(place);
    }
}

// A Windows disk is made by mounting it, so that a part of it needs root.
TEST(DomainController, learnsFromItsRestoredDiskThatItsDirectoryIsACopy) {
    TestMachine machine;
    const std::string folder = machine.linuxPath("");
    const auto runs = [&folder](const std::string& commands) {
        return std::system(("cd '" + folder + "' && { " + commands + "; } >said 2>&1").c_str()) == 0;
    };
    if (geteuid() != 0 ||
        !runs("test -c /dev/fuse && which qemu-storage-daemon qemu-img mkntfs ntfs-3g sfdisk"))
        GTEST_SKIP() << "needs root, FUSE and the programs for NTFS and QEMU's disks";

    ORHKEY hive = nullptr, key = nullptr;
    constexpr char16_t parameters[] = u"ControlSet001\\Services\\NTDS\\Parameters";
    // This is 1, lowest byte first: Select\Default then means ControlSet001, where the key for
    // NTDS was made.
    const BYTE current[] = {1, 0, 0, 0};
    ASSERT_EQ(ORCreateHive(&hive), 0U);
    ASSERT_EQ(ORCreateKey(hive, parameters, nullptr, 0, {}, &key, nullptr), 0U);
    ORCloseKey(key);
    ASSERT_EQ(ORCreateKey(hive, u"Select", nullptr, 0, {}, &key, nullptr), 0U);
    ASSERT_EQ(ORSetValue(key, u"Default", REG_DWORD, current, sizeof current), 0U);
    ORCloseKey(key);
    ASSERT_EQ(ORSaveHive(hive, u"C:\\hive", 6, 1), 0U);
    ORCloseHive(hive);

    // The second partition of the second disk has the system. What writes there outlives its mount, and each
    // copy of that: other tests begin with copies of all that is mounted where they come from.
    const std::string made =
        "truncate -s 20M system && mkntfs -F -q system && mkdir -p spot shown && "
        "unshare -m sh -c '{ ntfs-3g -o no_detach system spot & } && "
        "until mountpoint -q spot || ! kill -0 $!; do sleep 0.02; done && "
        "mkdir -p spot/Windows/System32/config && cp hive spot/Windows/System32/config/SYSTEM && "
        "umount spot && wait $!' && truncate -s 32M raw && "
        "printf '2048,8192\\n10240,40960\\n' | sfdisk -q raw && "
        "dd if=system of=raw bs=512 seek=10240 conv=notrunc && qemu-img convert -O qcow2 raw 'a,b' && "
        "qemu-img create -f qcow2 other 10M";
    // The hive goes into an NTFS volume within a mount namespace of its own. With no_detach, wait
    // returns when ntfs-3g has ended; copying the image earlier might miss what it still had to
    // write. The loop also ends if the program dies. The second partition starts at 2048 + 8192 =
    // 10240 and has 40960 sectors, just the 20 MiB of `system`. The comma in a,b matters because
    // QEMU separates options by commas.
    ASSERT_TRUE(runs(made)) << machine.read("said");
    RepairOnDisks repair;
    // The first disk is empty, so the repair has to go on and find the system on the second.
    EXPECT_TRUE(repair
                    .PerformRegistryModification("dc", {folder + "/other", folder + "/a,b"},
                                                 u"winLonghorn64Guest", u"C:\\shown")
                    .ok());
    // The volume is cut out of the image again and read by ntfscat, without a mount. SYSTEM.KRVREG
    // must equal the hive as it was before the change.
    ASSERT_TRUE(
        runs("qemu-img convert -O raw 'a,b' raw && dd if=raw of=system bs=512 skip=10240 count=40960 && "
             "ntfscat system Windows/System32/config/SYSTEM >after && "
             "ntfscat system Windows/System32/config/SYSTEM.KRVREG | cmp - hive"))
        << machine.read("said");
    DWORD mark = 0, size = sizeof mark;
    ASSERT_EQ(OROpenHive(u"C:\\after", &hive), 0U);
    EXPECT_EQ(ORGetValue(hive, parameters, u"Database Restored From Backup Copy", nullptr, &mark, &size), 0U);
    EXPECT_EQ(mark, 1U);
    ORCloseHive(hive);

    // Without a disk that has a system nothing can be marked, and this must not look like a
    // success: the restored directory would go on as if it were the original.
    EXPECT_FALSE(
        repair.PerformRegistryModification("dc", {folder + "/other"}, u"winLonghorn64Guest", u"C:\\shown")
            .ok());
    EXPECT_FALSE(runs("findmnt | grep \"$PWD\""));  // nothing is left of what was shown
}

}  // namespace
}  // namespace zar
