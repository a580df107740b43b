/*
 * Checks what is read from disk files, and the way of a disk from creation to reading it back. The
 * small VHD and ISO files are put together byte by byte, so their offsets can be compared with the
 * readers; VHDX files come from VhdxFile and makeChild. The HyperVDisk tests create, attach, write
 * and detach, and then look at the file by another route, with qemu-img as well where it is
 * installed. They need the library and the file subsystem set up before the first disk call.
 */
#include "disks/vhdx/virtual_disks.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "disks/vhdx/hyperv_disk.h"
#include "disks/vhdx/plain_disk.h"
#include "disks/vhdx/test_disks.h"
#include "platform/text/text.h"
#include "system/machine/file_subsystem.h"
#include "system/machine/test_network.h"

namespace zar {
namespace {

// Writes over what is there and fills a gap with zeros, but never shortens: putting 8 bytes at 512
// into an empty string gives 520 bytes. Parts may therefore be put in any order.
void put(std::string& file, std::size_t at, std::string_view bytes) {
    if (file.size() < at + bytes.size()) file.resize(at + bytes.size());
    file.replace(at, bytes.size(), bytes);
}
// Takes one byte per round, the lowest first for little-endian and the highest first for
// big-endian: 0x1234 in 2 bytes gives 34 12 or 12 34.
void putNumber(std::string& file, std::size_t at, std::uint64_t value, unsigned size, ByteOrder order) {
    std::string bytes;
    for (unsigned i = 0; i < size; ++i)
        bytes += static_cast<char>(value >> 8 * (order == ByteOrder::little ? i : size - 1 - i));
    put(file, at, bytes);
}
// Puts a zero behind each character, which is little-endian UTF-16 as long as the text is ASCII.
std::string wide(std::string_view text) {
    std::string bytes;
    for (const char c : text) (bytes += c) += '\0';
    return bytes;
}

// Lays out a VHD of 4608 bytes: the header at 512, the parent's path at 2048 and the footer at
// 4096. What isn't set here stays zero.
std::string vhd(int kind, std::string_view parent = {}) {
    std::string file;
    const auto number = [&](std::size_t at, std::uint64_t value, unsigned size) {
        putNumber(file, at, value, size, ByteOrder::big);
    };
    put(file, 512, "cxsparse");
    // The block size, 2 MiB.
    number(512 + 32, 2 << 20, 4);
    // The first entry of the table that readParents walks: its length is at +8 and its offset at
    // +16. The length counts bytes, so the 11 characters of .\fixed.vhd make 22.
    put(file, 512 + 576, "W2ru");
    number(512 + 576 + 8, 2 * parent.size(), 4);
    number(512 + 576 + 16, 2048, 8);
    put(file, 2048, wide(parent));
    // Fills up to 4096, so that the file has its full length whatever the parent's path needs.
    file.resize(4096);
    put(file, 4096, "conectix");
    // The footer says where the header lies, how large the disk is (5 MiB) and of which kind: 2
    // for fixed, 4 for differencing.
    number(4096 + 16, 512, 8);
    number(4096 + 48, 5 << 20, 8);
    number(4096 + 60, static_cast<std::uint64_t>(kind), 4);
    file.resize(4096 + 512);
    return file;
}

void makeDisk(std::u16string_view path) {
    NewVhdx disk;
    disk.size = 3 << 20;
    disk.blockSize = 2 << 20;
    // A failed ASSERT leaves only this helper; the test goes on and fails where it misses the
    // disk.
    ASSERT_TRUE(VhdxFile::create(path, disk).ok());
}

TEST(VirtualDisks, headersTellKindSizesAndParent) {
    TestComputer computer;
    // 17 sectors of 2048 bytes. The mark stands at the second byte of sector 16, and the number at
    // +80 is the count of sectors, so the expected size is that of the whole image.
    std::string iso(17 * 2048, '\0');
    put(iso, 16 * 2048 + 1, "CD001");
    putNumber(iso, 16 * 2048 + 80, 17, 4, ByteOrder::little);
    computer.write("fixed.vhd", vhd(2));
    computer.write("child.vhd", vhd(4, ".\\fixed.vhd"));
    computer.write("disc.iso", iso);
    computer.write("none", "nothing of the kind");
    std::filesystem::create_directory(computer.linuxPath("sub"));
    makeDisk(u"C:\\base.vhdx");
    makeChild(u"C:\\sub\\child.avhdx", u"C:\\base.vhdx");

    // One object serves for the calls below, which also shows that each call clears what the last
    // one left.
    VirtualDiskDetails disk;
    ASSERT_TRUE(GetVirtualDiskDetails(u"C:\\child.vhd", disk).ok());
    EXPECT_EQ(disk.format, VirtualDiskFormat::vhd);
    EXPECT_EQ(disk.virtualSize, 5u << 20);
    EXPECT_EQ(disk.blockSize, 2u << 20);
    EXPECT_TRUE(disk.isDifferencing);
    // The file only says .\fixed.vhd; the full path comes from the folder of the child.
    EXPECT_EQ(disk.parent, u"C:\\fixed.vhd");

    ASSERT_TRUE(GetVirtualDiskDetails(u"C:\\sub\\child.avhdx", disk).ok());
    EXPECT_EQ(disk.format, VirtualDiskFormat::vhdx);
    EXPECT_EQ(disk.kind, VirtualDiskKind::differencing);
    EXPECT_EQ(disk.virtualSize, 3u << 20);
    // The child has blocks of its own size, 1 MiB against the 2 MiB of its base, while the size of
    // the disk is that of the base.
    EXPECT_EQ(disk.blockSize, 1u << 20);
    EXPECT_EQ(disk.parent, u"C:\\base.vhdx");

    ASSERT_TRUE(GetVirtualDiskDetails(u"C:\\disc.iso", disk).ok());
    EXPECT_EQ(disk.format, VirtualDiskFormat::iso);
    EXPECT_EQ(disk.virtualSize, iso.size());
    // This file can be opened but has none of the formats, so the failure differs from that of a
    // missing file.
    EXPECT_EQ(GetVirtualDiskDetails(u"C:\\none", disk), rc::ioFailure);
    EXPECT_EQ(GetVirtualDiskDetails(u"C:\\missing", disk), rc::notFound);
    EXPECT_EQ(GetVirtualDiskDetails(u"", disk), rc::invalidParameter);
}

// A chain ends at the disk without a parent, at a parent that is missing, or with a failure when a
// disk comes up twice.
TEST(VirtualDisks, chainsEnd) {
    TestComputer computer;
    makeDisk(u"C:\\base.vhdx");
    makeChild(u"C:\\one.avhdx", u"C:\\base.vhdx");
    makeChild(u"C:\\two.avhdx", u"C:\\one.avhdx");
    // Names itself by a detour, so the loop is noticed at once only if the path is tidied up
    // before it is compared.
    computer.write("self.vhd", vhd(4, ".\\x\\..\\self.vhd"));
    computer.write("left.vhd", vhd(4, "right.vhd"));
    computer.write("right.vhd", vhd(4, "left.vhd"));

    std::vector<VirtualDiskDetails> chain;
    ASSERT_TRUE(fsGetVirtualDiskChain(u"C:\\two.avhdx", chain).ok());
    ASSERT_EQ(chain.size(), 3u);
    EXPECT_EQ(chain[2].path, u"C:\\base.vhdx");
    EXPECT_EQ(fsGetVirtualDiskChain(u"C:\\self.vhd", chain), rc::ioFailure);
    EXPECT_EQ(fsGetVirtualDiskChain(u"C:\\left.vhd", chain), rc::ioFailure);

    // Without the middle disk the walk stops after the first and still succeeds. The caller tells
    // a broken chain by a last disk that is differencing but has no parent found.
    std::filesystem::remove(computer.linuxPath("one.avhdx"));
    ASSERT_TRUE(fsGetVirtualDiskChain(u"C:\\two.avhdx", chain).ok());
    ASSERT_EQ(chain.size(), 1u);
    EXPECT_TRUE(chain[0].isDifferencing);
    EXPECT_FALSE(chain[0].parentFound);
}

// As a restore does it.
TEST(HyperVDisk, isMadeWrittenAndReadBack) {
    const TestComputer computer;
    // Has to outlive the disk calls below, as virtdisk.dll is in place only while this object
    // lives.
    const VirtualDiskLibrary library;
    FileSubsystem subsystem;
    const Present<FileSubsystem> present(subsystem);
    static_cast<void>(subsystem.init());
    const std::u16string path = u"C:\\new.vhdx";

    HyperVDisk disk;
    EXPECT_EQ(disk.CreateHypervVhd(path, 2 << 20, 0, 512, 4096, DiskFileKind::vhdx, DiskStyle::dynamic),
              rc::invalidParameter)
        << "too small";
    // The odd sizes are meant: blocks of 1.5 MiB and sectors of 1024 and 520 bytes are asked for,
    // yet the disk is made and shows blocks of 32 MiB and sectors of 512 further down.
    ASSERT_TRUE(
        disk.CreateHypervVhd(path, 40 << 20, 3 << 19, 1024, 520, DiskFileKind::vhdx, DiskStyle::dynamic)
            .ok());
    constexpr std::string_view item = "{01234567-89ab-cdef-0123-456789abcdef}";
    EXPECT_EQ(disk.SetVirtualDiskMetadata("", {}), rc::invalidParameter);
    ASSERT_TRUE(disk.SetVirtualDiskMetadata(item, std::vector<std::uint8_t>{1}).ok());
    // The same item again, with other data. The check at the end finds one item with three bytes,
    // so the second call replaces the first.
    ASSERT_TRUE(disk.SetVirtualDiskMetadata(item, std::vector<std::uint8_t>{1, 2, 3}).ok());
    disk.CloseDiskHandle();

    ASSERT_TRUE(disk.OpenHypervVhd(path, disk.m_vhdDiskHandle).ok());
    // An open disk takes no data before it is attached.
    EXPECT_TRUE(disk.WriteHypervVhd(disk.m_vhdDiskHandle, 0, std::vector<std::uint8_t>(512)).failed())
        << "not attached";
    ASSERT_TRUE(disk.AttachHypervVhd(disk.m_vhdDiskHandle, false).ok());
    ASSERT_TRUE(disk.GetHypervVhdInfo(disk.m_vhdDiskHandle).ok());
    EXPECT_EQ(disk.m_virtualSize, 40u << 20);
    EXPECT_EQ(disk.m_blockSize, 32u << 20);
    EXPECT_EQ(disk.m_sectorSize, 512u);
    const auto bytes = randomBytes(1 << 20, 4);
    // Places count in sectors of 512 bytes: 32 << 11 is 32 MiB, and 8 sectors less is 4096 bytes
    // before it. The write thus crosses from the first block of 32 MiB into the second.
    EXPECT_TRUE(disk.WriteHypervVhd(disk.m_vhdDiskHandle, (32 << 11) - 8, bytes).ok());
    // 40 << 11 sectors are 40 MiB, the first place that is no longer on the disk.
    EXPECT_TRUE(disk.WriteHypervVhd(disk.m_vhdDiskHandle, 40 << 11, bytes).failed()) << "behind the disk";
    ASSERT_TRUE(disk.DetachHypervVhd(disk.m_vhdDiskHandle).ok());
    EXPECT_EQ(disk.m_vhdDiskHandle, INVALID_HANDLE_VALUE);

    // Reads the disk anew after the detach, so the bytes must have reached the file. The offset is
    // the one from above, now in bytes.
    const auto all = contentOf(path);
    ASSERT_EQ(all.size(), 40u << 20);
    EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), all.begin() + (32 << 20) - 4096));
    VirtualDiskDetails details;
    ASSERT_TRUE(GetVirtualDiskDetails(path, details).ok());
    ASSERT_EQ(details.metadata.size(), 1u);
    EXPECT_EQ(details.metadata[0].data, (std::vector<std::uint8_t>{1, 2, 3}));
    if (haveCommand("qemu-img")) {
        EXPECT_TRUE(run("qemu-img check -f vhdx " + computer.linuxPath("new.vhdx")));
    }
}

TEST(HyperVDisk, mayHaveAnOlderFormat) {
    const TestComputer computer;
    const VirtualDiskLibrary library;
    FileSubsystem subsystem;
    const Present<FileSubsystem> present(subsystem);
    static_cast<void>(subsystem.init());
    const auto bytes = randomBytes(1 << 20, 5);
    // Both styles must behave alike for the caller; only the kind that is read back differs.
    for (const DiskStyle style : {DiskStyle::fixed, DiskStyle::dynamic}) {
        const std::string name = style == DiskStyle::fixed ? "fixed.vhd" : "dynamic.vhd";
        const std::u16string path = u"C:\\" + toUtf16(name);
        HyperVDisk disk;
        // Zeros for the block and sector sizes leave the choice to the format.
        ASSERT_TRUE(disk.CreateHypervVhd(path, 5 << 20, 0, 0, 0, DiskFileKind::vhd, style).ok());
        EXPECT_TRUE(disk.SetVirtualDiskParent(path).failed()) << "it has none";
        disk.CloseDiskHandle();
        ASSERT_TRUE(disk.OpenHypervVhd(path, disk.m_vhdDiskHandle).ok());
        ASSERT_TRUE(disk.AttachHypervVhd(disk.m_vhdDiskHandle, false).ok());
        // Starts 4096 bytes before the 2 MiB mark and runs across it.
        ASSERT_TRUE(disk.WriteHypervVhd(disk.m_vhdDiskHandle, (2 << 11) - 8, bytes).ok());
        EXPECT_TRUE(disk.WriteHypervVhd(disk.m_vhdDiskHandle, 5 << 11, bytes).failed()) << "behind the disk";
        ASSERT_TRUE(disk.GetHypervVhdInfo(disk.m_vhdDiskHandle).ok());
        EXPECT_EQ(disk.m_virtualSize, 5u << 20);
        ASSERT_TRUE(disk.DetachHypervVhd(disk.m_vhdDiskHandle).ok());

        PlainDisk again;
        ASSERT_EQ(again.open(path), Rc());
        // Starts out as zeros, so the comparison also proves that places which were not written
        // read as zeros.
        std::vector<std::uint8_t> all(5 << 20), expected(5 << 20);
        ASSERT_EQ(again.read(0, all), Rc());
        std::ranges::copy(bytes, expected.begin() + (2 << 20) - 4096);
        EXPECT_TRUE(all == expected);
        VirtualDiskDetails details;
        ASSERT_TRUE(GetVirtualDiskDetails(path, details).ok());
        EXPECT_EQ(details.kind,
                  style == DiskStyle::fixed ? VirtualDiskKind::fixed : VirtualDiskKind::dynamic);
        if (!haveCommand("qemu-img")) continue;
        // The stream is a temporary that closes at the end of this statement, so the file is
        // complete when qemu-img reads it.
        std::ofstream(computer.linuxPath("raw"), std::ios::binary)
            .write(reinterpret_cast<const char*>(expected.data()), expected.size());
        // qemu-img calls the VHD format vpc.
        EXPECT_TRUE(run("qemu-img compare -f vpc -F raw " + computer.linuxPath(name) + " " +
                        computer.linuxPath("raw")));
    }

    // Here the count of sectors at +80 stays zero, and the image must still be read back whole.
    std::string image(17 * 2048, '\0');
    put(image, 16 * 2048 + 1, "CD001");
    computer.write("disc.iso", image);
    HyperVDisk disk;
    ASSERT_TRUE(disk.OpenHypervVhd(u"C:\\disc.iso", disk.m_vhdDiskHandle).ok());
    // An image can't be written, so attaching it for writing fails. The handle stays good, and the
    // read-only attach after it works.
    EXPECT_TRUE(disk.AttachHypervVhd(disk.m_vhdDiskHandle, false).failed());
    ASSERT_TRUE(disk.AttachHypervVhd(disk.m_vhdDiskHandle, true).ok());
    std::vector<std::uint8_t> start;
    ASSERT_TRUE(disk.ReadHypervVhd(disk.m_vhdDiskHandle, start).ok());
    EXPECT_EQ(std::string(start.begin(), start.end()), image);
    disk.CloseDiskHandle();
    // Cut off at 4096 bytes, long before sector 16 at 32768 where the mark of an image stands, so
    // nothing is left to know it by.
    computer.write("none", image.substr(0, 4096));
    EXPECT_TRUE(disk.OpenHypervVhd(u"C:\\none", disk.m_vhdDiskHandle).failed());
}

}  // namespace
}  // namespace zar
