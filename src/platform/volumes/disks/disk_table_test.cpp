/*
 * Checks theDisks() against a real block device with ext4 on it, and readMappedTable() against
 * plain text. The device tests map the disk's directory to D:, get the disk's number from volume()
 * and go on with that number, while lsblk and blkid give a second opinion on size and identity.
 * They skip themselves where the machine cannot provide such a disk. The identity test overwrites
 * both ends of the device, so its file system is gone afterwards.
 */
#include "platform/volumes/disks/disk_table.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/processes/process.h"
#include "platform/test_machine.h"
#include "platform/text/text.h"
#include "platform/volumes/test_disk.h"

namespace zar {
namespace {

// Empty when run() gives no result; find() then misses its text and stoull throws, so the test
// fails instead of passing unnoticed.
std::string said(std::u16string_view command) {
    Program program = commandLine(command);
    program.output = Program::Output::capture;
    const auto result = run(program);
    return result ? result->output : std::string();
}

TEST(Disks, areThoseThatTheMachineLists) {
    TestDisk disk("ext4");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine box;
    box.machine().paths().mapDrive(u'D', disk.directory());
    VolumeOnDisks volume;
    ASSERT_EQ(theDisks().volume(u"D:\\", volume), 0u);
    ASSERT_EQ(volume.extents.size(), 1u);
    const std::uint32_t number = volume.extents[0].disk;
    EXPECT_EQ(theDisks().deviceOf(number), disk.device());
    // -b asks for bytes and -n drops the heading, so the output is one number; stoull stops at the
    // line end.
    const std::string listed = said(u"lsblk -bdno SIZE " + toUtf16(disk.device()));
    EXPECT_EQ(volume.length, std::stoull(listed));
    EXPECT_EQ(volume.extents[0].place, (ByteRange{0, volume.length}));
    EXPECT_TRUE(volume.device.starts_with(u"HarddiskVolume"));
    InquiryData data;
    ASSERT_EQ(theDisks().inquiry(number, 0x80, data), 0u);
    // Byte 3 of a vital product data page is its length, so the serial number page must hold
    // something.
    EXPECT_GT(data[3], 0);
    EXPECT_EQ(theDisks().inquiry(number, 0x83, data), ERROR_INVALID_FUNCTION);
    EXPECT_TRUE(theDisks().deviceOf(10000).empty());
}

TEST(Disks, keepTheIdentityThatTheyAreGiven) {
    TestDisk disk("ext4");
    if (!disk.good()) GTEST_SKIP() << disk.needs();
    TestMachine box;
    box.machine().paths().mapDrive(u'D', disk.directory());
    VolumeOnDisks volume;
    ASSERT_EQ(theDisks().volume(u"D:\\", volume), 0u);
    const std::uint32_t number = volume.extents[0].disk;
    // Opened before the unmount: a loop device that clears itself would go once it is neither
    // mounted nor open, and put() writes through this descriptor.
    const Descriptor stays(::open(disk.device().c_str(), O_RDWR | O_CLOEXEC));
    ASSERT_EQ(umount(disk.directory().c_str()), 0) << "its bytes are free now";
    const auto put = [&](std::string_view bytes, std::uint64_t at) {
        DWORD count = 0;
        ASSERT_TRUE(stays.write({reinterpret_cast<const BYTE*>(bytes.data()), bytes.size()}, count, &at));
    };
    DiskLayout layout, after;
    // Zeros over the first two sectors remove an old table; the two bytes at 510 then make sector
    // 0 an MBR without partitions.
    put(std::string(1024, 0), 0);
    put("\x55\xAA", 510);
    ASSERT_EQ(theDisks().layout(number, layout), 0u);
    ASSERT_EQ(layout.style, PartitionStyle::mbr);
    layout.signature = 0x12345678;
    EXPECT_EQ(theDisks().setLayout(number, layout), 0u);
    EXPECT_EQ(theDisks().layout(number, after), 0u);
    EXPECT_EQ(after.signature, 0x12345678u);
    EXPECT_NE(said(u"blkid -p -o export " + toUtf16(disk.device())).find("PTUUID=12345678"),
              std::string::npos);

    // The two headers of a table without partitions; their checksums come with the new identity.
    const std::uint64_t last = volume.length / 512 - 1;
    const auto header = [&](std::uint64_t here, std::uint64_t other, std::uint64_t entries) {
        std::string bytes("EFI PART\0\0\1\0\x5C\0\0\0", 16);
        bytes.resize(512);
        const std::uint32_t shape[] = {128, 128}, sum = 0xAB54D286;  // of 128 empty entries
        const std::uint64_t places[] = {here, other, 34, last - 33};
        std::memcpy(bytes.data() + 24, places, sizeof places);
        std::memcpy(bytes.data() + 72, &entries, sizeof entries);
        std::memcpy(bytes.data() + 80, shape, sizeof shape);
        std::memcpy(bytes.data() + 88, &sum, sizeof sum);
        put(bytes, here * 512);
    };
    // The entry of type 0xEE that covers the disk from sector 1 on; the mark at 510 is still there
    // from the MBR part.
    std::string protective(16, 0);
    protective[4] = static_cast<char>(0xEE);
    protective[8] = 1;
    std::memset(protective.data() + 12, 0xFF, 4);
    put(protective, 446);
    put(std::string(32 * 512, 0), 1024);
    // 128 entries of 128 bytes fill 32 sectors: 2 to 33 behind the first header, last - 32 to last
    // - 1 before the second. That leaves 34 to last - 33 as the usable sectors.
    put(std::string(32 * 512, 0), (last - 32) * 512);
    header(1, last, 2);
    header(last, 1, last - 32);
    ASSERT_EQ(theDisks().layout(number, layout), 0u);
    ASSERT_EQ(layout.style, PartitionStyle::gpt);
    layout.guid = "00112233-4455-6677-8899-aabbccddeeff";
    EXPECT_EQ(theDisks().setLayout(number, layout), 0u);
    EXPECT_EQ(theDisks().layout(number, after), 0u);
    EXPECT_EQ(after.guid, layout.guid);
    EXPECT_NE(said(u"blkid -p -o export " + toUtf16(disk.device())).find("PTUUID=" + layout.guid),
              std::string::npos);
    layout.guid = "no GUID";
    EXPECT_EQ(theDisks().setLayout(number, layout), ERROR_INVALID_PARAMETER);
}

TEST(Disks, tellHowADeviceIsPutTogether) {
    const MappedTable spanned = readMappedTable("0 2048 linear 8:3 100\n2048 1000 linear 8:17 0\n");
    ASSERT_EQ(spanned.lines.size(), 2u);
    EXPECT_TRUE(spanned.linear);
    EXPECT_EQ(spanned.lines[0].device, "8:3");
    // The table counts sectors of 512 bytes: 100 * 512 = 51200 and 2048 * 512 = 1048576. The start
    // is the one on 8:3, not the one in the device put together.
    EXPECT_EQ(spanned.lines[0].place, (ByteRange{51200, 1048576}));
    EXPECT_FALSE(readMappedTable("0 4096 striped 2 128 8:3 0 8:17 0\n").linear);
}

}  // namespace
}  // namespace zar
