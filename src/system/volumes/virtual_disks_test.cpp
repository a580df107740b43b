/*
 * Builds small disk images in memory, writes them to a test computer and checks what
 * GetVirtualDiskDetails and fsGetVirtualDiskChain make of them. The builders vhd and vhdx place
 * just the fields these tests need at fixed offsets and leave the rest zero; both go through
 * putNumber and put, with big-endian numbers for VHD and little-endian ones for VHDX. The tests
 * cover header fields and parent paths, chains that end, break or loop, and randomly damaged
 * images.
 */
#include "system/volumes/virtual_disks.h"
#include "base/codes.h"

#include <gtest/gtest.h>

#include <random>

#include "base/text/bytes.h"
#include "system/machine/test_network.h"

namespace zar {
namespace {

// Overwrites in place and never shortens the file. A write beyond the end first grows it with zero
// bytes, so fields may be placed in any order.
void put(std::string& file, std::size_t at, std::string_view bytes) {
    if (file.size() < at + bytes.size()) file.resize(at + bytes.size());
    file.replace(at, bytes.size(), bytes);
}
// The shift picks the byte for position i: the value 0x0102 in two bytes becomes 02 01 in little
// order and 01 02 in big order.
void putNumber(std::string& file, std::size_t at, std::uint64_t value, unsigned size, ByteOrder order) {
    std::string bytes;
    for (unsigned i = 0; i < size; ++i)
        bytes += static_cast<char>(value >> 8 * (order == ByteOrder::little ? i : size - 1 - i));
    put(file, at, bytes);
}
// Gives UTF-16LE for ASCII text only, as the high byte is always zero.
std::string wide(std::string_view text) {
    std::string bytes;
    for (const char c : text) (bytes += c) += '\0';
    return bytes;
}

// The dynamic header lies at 512, the parent's name at 2048 and the footer in the last 512 bytes,
// from 4096 to 4608. Kind 2 is a fixed disk and kind 4 a differencing one.
std::string vhd(int kind, std::string_view parent = {}) {
    std::string file;
    const auto number = [&](std::size_t at, std::uint64_t value, unsigned size) {
        putNumber(file, at, value, size, ByteOrder::big);
    };
    put(file, 512, "cxsparse");
    number(512 + 32, 2 << 20, 4);
    put(file, 512 + 576, "W2ru");
    // The length counts bytes, two for each character.
    number(512 + 576 + 8, 2 * parent.size(), 4);
    number(512 + 576 + 16, 2048, 8);
    put(file, 2048, wide(parent));
    // Fixes the place of the footer whatever the length of the parent's name; a name of more than
    // 1024 characters would be cut here.
    file.resize(4096);
    put(file, 4096, "conectix");
    number(4096 + 16, 512, 8);
    number(4096 + 48, 5 << 20, 8);
    number(4096 + 60, static_cast<std::uint64_t>(kind), 4);
    file.resize(4096 + 512);
    return file;
}

// With a user's item "abc", and a parent when there is one.
std::string vhdx(std::string_view parent = {}) {
    // Values start 64 KiB behind the metadata table, so that its rows can grow without reaching
    // them.
    constexpr std::size_t metadata = 1 << 20, values = metadata + 65536;
    std::string file = "vhdxfile";
    const auto number = [&](std::size_t at, std::uint64_t value, unsigned size) {
        putNumber(file, at, value, size, ByteOrder::little);
    };
    put(file, 192 << 10, "regi");
    number((192 << 10) + 8, 1, 4);
    put(file, (192 << 10) + 16, "\x06\xA2\x7C\x8B\x90\x47\x9A\x4B\xB8\xFE\x57\x5F\x05\x0F\x88\x6E");
    number((192 << 10) + 32, metadata, 8);
    file.resize(256 << 10);

    int items = 0;
    std::size_t end = values;
    // Appends a row to the table and its value behind the earlier values. Rows start at metadata +
    // 32, because the first 32 bytes are the table's header. Offsets count from the start of the
    // metadata: the first value stands at 65536 and, being 8 bytes long, puts the second at 65544.
    const auto item = [&](std::string_view id, const std::string& value, unsigned flags) {
        const std::size_t row = metadata + 32 * static_cast<std::size_t>(++items);
        put(file, row, id);
        number(row + 16, end - metadata, 4);
        number(row + 20, value.size(), 4);
        number(row + 24, flags, 4);
        put(file, end, value);
        end += value.size();
        // Rewritten after each item, so the count is right with a parent (4) and without one (3).
        number(metadata + 10, static_cast<std::uint64_t>(items), 2);
    };
    put(file, metadata, "metadata");
    // The value is 0x200000 in little-endian order, a block size of 2 MiB. The explicit length 8
    // is needed since the literal starts with a zero byte and would otherwise give an empty
    // string.
    item("\x37\x67\xA1\xCA\x36\xFA\x43\x4D\xB3\xB6\x33\xF0\xAA\x44\xE7\x6B",
         std::string("\0\0\x20\0\0\0\0\0", 8), 4);
    item("\x24\x42\xA5\x2F\x1B\xCD\x76\x48\xB2\x11\x5D\xBE\xD8\x3B\xF4\xB8",
         std::string("\0\0\x10\0\0\0\0\0", 8), 6);
    item("0123456789abcdef", "abc", 1);
    if (!parent.empty()) {
        // A locator with one pair of key and value. The key starts at 32 and takes 26 bytes for
        // its 13 characters, so the value starts at 58.
        std::string locator;
        putNumber(locator, 18, 1, 2, ByteOrder::little);
        putNumber(locator, 20, 32, 4, ByteOrder::little);
        putNumber(locator, 24, 58, 4, ByteOrder::little);
        putNumber(locator, 28, 26, 2, ByteOrder::little);
        putNumber(locator, 30, 2 * parent.size(), 2, ByteOrder::little);
        put(locator, 32, wide("relative_path"));
        put(locator, 58, wide(parent));
        item("\x2D\x5F\xD3\xA8\x0B\xB3\x4D\x45\xAB\xF7\xD3\xD8\x48\x34\xAB\x0C", locator, 4);
    }
    return file;
}

TEST(VirtualDisks, headersTellKindSizesAndParent) {
    TestComputer computer;
    // Sixteen empty sectors of 2048 bytes come before the volume descriptor. Its block count of 17
    // gives 17 * 2048 = 34816 bytes, the size of the whole image.
    std::string iso(17 * 2048, '\0');
    put(iso, 16 * 2048 + 1, "CD001");
    putNumber(iso, 16 * 2048 + 80, 17, 4, ByteOrder::little);
    computer.write("fixed.vhd", vhd(2));
    computer.write("child.vhd", vhd(4, ".\\fixed.vhd"));
    computer.write("base.vhdx", vhdx());
    computer.write("sub/child.avhdx", vhdx("..\\base.vhdx"));
    computer.write("disc.iso", iso);
    computer.write("none", "nothing of the kind");

    VirtualDiskDetails disk;
    ASSERT_TRUE(GetVirtualDiskDetails(u"C:\\child.vhd", disk).ok());
    EXPECT_EQ(disk.format, VirtualDiskFormat::vhd);
    EXPECT_EQ(disk.virtualSize, 5u << 20);
    EXPECT_EQ(disk.blockSize, 2u << 20);
    EXPECT_TRUE(disk.isDifferencing);
    // The relative parent comes back as a full path, resolved from the child's own directory; for
    // the child in sub below, ".." leads up to the root.
    EXPECT_EQ(disk.parent, u"C:\\fixed.vhd");

    ASSERT_TRUE(GetVirtualDiskDetails(u"C:\\sub\\child.avhdx", disk).ok());
    EXPECT_EQ(disk.format, VirtualDiskFormat::vhdx);
    EXPECT_EQ(disk.kind, VirtualDiskKind::differencing);
    EXPECT_EQ(disk.virtualSize, 1u << 20);
    EXPECT_EQ(disk.blockSize, 2u << 20);
    EXPECT_EQ(disk.parent, u"C:\\base.vhdx");
    // One entry although the file has four items: the block size, disk size and locator, which
    // lack flag 1, are not listed as metadata.
    ASSERT_EQ(disk.metadata.size(), 1u);
    // The first three groups of a GUID are stored little-endian, so the bytes "0123" print as
    // 33323130, while the last eight bytes keep their order.
    EXPECT_EQ(disk.metadata[0].guid, u"{33323130-3534-3736-3839-616263646566}");
    EXPECT_EQ(disk.metadata[0].data, (std::vector<std::uint8_t>{'a', 'b', 'c'}));

    ASSERT_TRUE(GetVirtualDiskDetails(u"C:\\disc.iso", disk).ok());
    EXPECT_EQ(disk.format, VirtualDiskFormat::iso);
    EXPECT_EQ(disk.virtualSize, iso.size());
    // Unrecognized content, a missing file and an empty path have to stay distinguishable by their
    // codes.
    EXPECT_EQ(GetVirtualDiskDetails(u"C:\\none", disk), rc::ioFailure);
    EXPECT_EQ(GetVirtualDiskDetails(u"C:\\missing", disk), rc::notFound);
    EXPECT_EQ(GetVirtualDiskDetails(u"", disk), rc::invalidParameter);
}

TEST(VirtualDisks, chainsEnd) {
    TestComputer computer;
    computer.write("base.vhdx", vhdx());
    computer.write("one.avhdx", vhdx("base.vhdx"));
    computer.write("two.avhdx", vhdx(".\\one.avhdx"));
    computer.write("orphan.avhdx", vhdx("gone.vhdx"));
    // Leads back to itself by a detour through x, so comparing the stored names as text would not
    // reveal the loop. The directory x is made below so that the detour exists.
    computer.write("self.vhdx", vhdx(".\\x\\..\\self.vhdx"));
    computer.write("left.vhdx", vhdx("right.vhdx"));
    computer.write("right.vhdx", vhdx("left.vhdx"));
    std::filesystem::create_directory(computer.linuxPath("x"));

    std::vector<VirtualDiskDetails> chain;
    ASSERT_TRUE(fsGetVirtualDiskChain(u"C:\\two.avhdx", chain).ok());
    // The chain runs from the disk asked for to its base: two, one, base.
    ASSERT_EQ(chain.size(), 3u);
    EXPECT_EQ(chain[2].path, u"C:\\base.vhdx");
    // A missing parent is no failure: the chain ends at the child, which says so in parentFound.
    // The size of 1 also shows that the earlier three entries were replaced.
    ASSERT_TRUE(fsGetVirtualDiskChain(u"C:\\orphan.avhdx", chain).ok());
    ASSERT_EQ(chain.size(), 1u);
    EXPECT_TRUE(chain[0].isDifferencing);
    EXPECT_FALSE(chain[0].parentFound);
    EXPECT_EQ(fsGetVirtualDiskChain(u"C:\\self.vhdx", chain), rc::ioFailure);
    EXPECT_EQ(fsGetVirtualDiskChain(u"C:\\left.vhdx", chain), rc::ioFailure);
}

TEST(VirtualDisks, damagedHeadersAreHarmless) {
    TestComputer computer;
    computer.write("base.vhdx", vhdx());
    // The fixed seed makes a failing run repeatable.
    std::mt19937 random(3);
    for (const std::string& whole : {vhd(4, "base.vhdx"), vhdx("base.vhdx")})
        for (int i = 0; i < 300; ++i) {
            std::string damaged = whole;
            for (int byte = 0; byte < 40; ++byte) {
                // Most of a VHDX is empty: hit the tables.
                const std::size_t table = whole.size() < 10000 ? 0 : random() % 2 ? 192 << 10 : 1 << 20;
                damaged[(table + random() % 200) % damaged.size()] = static_cast<char>(random());
            }
            computer.write("damaged", damaged);
            VirtualDiskDetails disk;
            // The result doesn't matter, since some damage leaves a readable image; the test fails
            // if the reader crashes or hangs.
            static_cast<void>(GetVirtualDiskDetails(u"C:\\damaged", disk));
        }
}

}  // namespace
}  // namespace zar
