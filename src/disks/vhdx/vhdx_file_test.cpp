/*
 * Checks reading and writing of VHDX files in two ways: against qemu's tools, which must read what
 * is written here and the other way round, and against files damaged or built by hand. Each test
 * makes a TestMachine first, and a file called "disk" there is C:\disk to the code under test and
 * linuxPath("disk") to qemu. Tests that need qemu skip themselves where it is missing. The damaged
 * files keep to a rule of their own: opening or reading them must fail or stay within bounds,
 * whatever lengths they claim.
 */
#include "disks/vhdx/vhdx_file.h"

#include <gtest/gtest.h>

#include "base/codes.h"
#include "base/crc32.h"
#include "disks/vhdx/codes.h"
#include "disks/vhdx/format.h"
#include "disks/vhdx/log.h"
#include "disks/vhdx/test_disks.h"
#include "disks/vhdx/vhdx.h"

namespace zar {
namespace {

constexpr std::uint64_t megabyte = 1 << 20;

// Files of the machine are read as strings, so bytes become one before the two are compared.
std::string text(const std::vector<std::uint8_t>& bytes) {
    return {bytes.begin(), bytes.end()};
}

// Each random write goes to the disk and to the plain copy in wanted. The disk must then equal the
// copy when read here, and again when qemu converts it, so that a mistake made alike in writing
// and reading shows up too.
TEST(VhdxFile, qemuReadsWhatIsWritten) {
    if (!haveCommand("qemu-img")) GTEST_SKIP() << "qemu-img is missing";
    const TestMachine machine;
    struct {
        std::string name;
        bool fixed;
        std::uint32_t blockSize;
        std::uint64_t size;
    } const cases[] = {
        {"dynamic", false, 32 << 20, 70 * megabyte},
        {"small-blocks", false, 1 << 20, 9 * megabyte + 512 * 7},
        {"fixed", true, 2 << 20, 9 * megabyte + 512},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::u16string path = u"C:\\" + std::u16string(c.name.begin(), c.name.end());
        NewVhdx disk;
        disk.size = c.size;
        disk.blockSize = c.blockSize;
        disk.fixed = c.fixed;
        ASSERT_TRUE(VhdxFile::create(path, disk).ok());
        std::vector<std::uint8_t> wanted(c.size);
        // The seed is fixed, so a failure comes again with the same writes.
        std::mt19937 random(5);
        for (int i = 0; i < 20; ++i) {
            // Writes are whole sectors within the disk. They have up to 5000 sectors, 2560000
            // bytes, so with blocks of one megabyte a single write can touch four of them.
            const std::size_t at = random() % (c.size / 512) * 512;
            const std::size_t count = std::min<std::size_t>(c.size - at, 512 * (1 + random() % 5000));
            const auto bytes = randomBytes(count, random());
            std::ranges::copy(bytes, wanted.begin() + static_cast<std::ptrdiff_t>(at));
            writeTo(path, at, bytes);
        }
        EXPECT_TRUE(contentOf(path) == wanted);
        const std::string file = machine.linuxPath(c.name);
        EXPECT_TRUE(run("qemu-img check -f vhdx " + file));
        ASSERT_TRUE(run("qemu-img convert -f vhdx -O raw " + file + " " + file + ".raw"));
        // Only the bytes of the disk count, so a raw file with padding behind them passes as well.
        EXPECT_TRUE(machine.read(c.name + ".raw").substr(0, c.size) == text(wanted));
    }
}

TEST(VhdxFile, readsWhatQemuWrites) {
    if (!haveCommand("qemu-io")) GTEST_SKIP() << "qemu-utils is missing";
    const TestMachine machine;
    struct {
        std::string name, options, size;
    } const cases[] = {
        {"fixed", "subformat=fixed", "5M"},
        {"dynamic", "subformat=dynamic,block_size=1M", "20480512"},
        {"empty", "subformat=dynamic", "3T"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const std::string file = machine.linuxPath(c.name);
        ASSERT_TRUE(run("qemu-img create -f vhdx -o " + c.options + " " + file + " " + c.size));
        const std::u16string path = u"C:\\" + std::u16string(c.name.begin(), c.name.end());
        // Three terabytes are too many to convert or to hold in memory, so only the size and the
        // last 4096 bytes are looked at.
        if (c.name == "empty") {
            DiskChain chain;
            ASSERT_TRUE(chain.open(path).ok());
            EXPECT_EQ(chain.size(), std::uint64_t{3} << 40);
            // Filled with ones, so that the zeros expected below must come from the read.
            std::vector<std::uint8_t> last(4096, 1);
            ASSERT_TRUE(chain.read(chain.size() - last.size(), last).ok());
            EXPECT_EQ(last, std::vector<std::uint8_t>(4096));
            continue;
        }
        // The second write begins 1k into the fifth megabyte and ends at 4100k, so it fills
        // neither its block nor a round number of kilobytes.
        ASSERT_TRUE(run("qemu-io -f vhdx -c 'write -P 7 1M 600k' -c 'write -P 9 4097k 3k' " + file));
        ASSERT_TRUE(run("qemu-img convert -f vhdx -O raw " + file + " " + file + ".raw"));
        EXPECT_TRUE(text(contentOf(path)) == machine.read(c.name + ".raw"));
    }
}

// qemu-io writes its log first, and is killed. The block table gets its old bytes again, and the headers say
// that the log counts.
TEST(VhdxFile, theLogIsTakenAsWritten) {
    if (!haveCommand("qemu-io")) GTEST_SKIP() << "qemu-utils is missing";
    const TestMachine machine;
    const std::string file = machine.linuxPath("disk");
    ASSERT_TRUE(run("qemu-img create -f vhdx -o block_size=1M " + file + " 8M"));
    // Taken before the write, as its block table does not know the new data yet.
    const std::string before = machine.read("disk");
    // The result is not looked at, since the abort makes the command fail by intention.
    run("qemu-io -f vhdx -c 'write -P 5 3M 600k' -c abort " + file);
    std::string after = machine.read("disk");

    VhdxFile closed;
    ASSERT_TRUE(closed.open(u"C:\\disk").ok());
    const VhdxFacts facts = closed.facts();
    // Without an entry at the start of the log there would be no identity to copy into the headers
    // below.
    ASSERT_EQ(after.substr(facts.logAt, 4), "loge");
    after.replace(facts.blockTableAt, facts.blockTableLength, before, facts.blockTableAt,
                  facts.blockTableLength);
    for (const std::uint64_t place : vhdx::headerPlaces) {
        // A header names its log at byte 48 and an entry does so at byte 32. Only entries with the
        // header's identity count, so copying it brings the log back to life.
        after.replace(place + 48, 16, after, facts.logAt + 32, 16);
        // The checksum is taken with zeros in its own field, so they must be there before the sum
        // is.
        after.replace(place + 4, 4, std::string(4, '\0'));
        const auto* const header = reinterpret_cast<const std::uint8_t*>(after.data()) + place;
        const std::uint32_t sum = ~crc32c({header, vhdx::headerSize}, ~0u);
        for (unsigned i = 0; i < 4; ++i) after[place + 4 + i] = static_cast<char>(sum >> 8 * i);
    }
    machine.write("disk", after);
    machine.write("judge", after);
    // The repair changes its file, so qemu works on a copy, and "disk" keeps its log for the code
    // under test.
    ASSERT_TRUE(run("qemu-img check -r all -f vhdx " + machine.linuxPath("judge")));
    ASSERT_TRUE(run("qemu-img convert -f vhdx -O raw " + machine.linuxPath("judge") + " " + file + ".raw"));
    const std::string wanted = machine.read("disk.raw");
    // Shows that the log did carry the write. Otherwise two disks full of zeros would be equal and
    // prove nothing.
    ASSERT_EQ(wanted[3 * megabyte], 5);

    EXPECT_TRUE(text(contentOf(u"C:\\disk")) == wanted);
    EXPECT_TRUE(machine.read("disk") == after) << "reading changes nothing";
    // Reading left the log in the file, but a write must take it in for good: the check after it
    // runs without repair, and everything behind the written sector must be as before.
    writeTo(u"C:\\disk", 0, std::vector<std::uint8_t>(512, 8));
    EXPECT_TRUE(run("qemu-img check -f vhdx " + file));
    EXPECT_TRUE(text(contentOf(u"C:\\disk")).substr(512) == wanted.substr(512));
}

// Each sector says that it begins an entry as long as the log, so that each would be summed up with all
// others.
TEST(VhdxFile, aLogOfEndlessEntriesIsRefused) {
    const TestMachine machine;
    constexpr std::uint32_t length = 8 * megabyte;
    const VhdxGuid identity = vhdx::metadata;
    std::vector<std::uint8_t> log(length);
    for (std::size_t at = 0; at < length; at += vhdx::logSector) {
        // An entry's head has 64 bytes. Its checksum stays zero here, so a reader that sums up
        // before it judges would go over the whole log again for each sector.
        const std::span<std::uint8_t> room(&log[at], 64);
        ByteWriter entry(room, ByteOrder::little);
        entry.u32(vhdx::signature("loge"));
        entry.u32(0);
        entry.u32(length);
        entry.u32(0);
        entry.u64(1);
        entry.u64(0);
        identity.write(entry);
    }
    PlacedFile file;
    ASSERT_TRUE(file.open(u"C:\\log", PlacedFile::Use::create).ok());
    ASSERT_TRUE(file.resize(megabyte + length).ok());
    ASSERT_TRUE(file.write(megabyte, log).ok());
    EXPECT_EQ(VhdxLog().read(file, megabyte, length, identity), rc::ioFailure);
}

// One whole entry, whose zeros would fill every disk.
TEST(VhdxFile, aLogWritesNoMoreThanTheFileHolds) {
    const TestMachine machine;
    const VhdxGuid identity = vhdx::metadata;
    std::vector<std::uint8_t> log(vhdx::logSector);
    const std::uint64_t size = 3 * megabyte;
    ByteWriter entry(log, ByteOrder::little);
    entry.u32(vhdx::signature("loge"));
    entry.u32(0);
    entry.u32(vhdx::logSector);
    entry.u32(0);
    entry.u64(1);
    entry.u32(1);
    entry.u32(0);
    identity.write(entry);
    // Both sizes that the entry names are the file's own, so that the length of the zeros is the
    // one thing out of bounds.
    entry.u64(size);
    entry.u64(size);
    entry.u32(vhdx::signature("zero"));
    entry.u32(0);
    // The zeros begin at two megabytes and claim 2^60 bytes, of which the file has room for one
    // megabyte.
    entry.u64(std::uint64_t{1} << 60);
    entry.u64(2 * megabyte);
    entry.u64(1);
    const std::uint32_t sum = ~crc32c(log, ~0u);
    // Put in last, as the sum covers the whole entry with zeros in this field.
    ByteWriter(std::span<std::uint8_t>(log).subspan(4), ByteOrder::little).u32(sum);
    PlacedFile file;
    ASSERT_TRUE(file.open(u"C:\\log", PlacedFile::Use::create).ok());
    ASSERT_TRUE(file.resize(size).ok());
    ASSERT_TRUE(file.write(megabyte, log).ok());
    // Something other than zero at the very end, to show that the zeros are written up to there.
    ASSERT_TRUE(file.write(size - 8, randomBytes(8, 1)).ok());
    VhdxLog read;
    ASSERT_TRUE(read.read(file, megabyte, megabyte, identity).ok());
    ASSERT_FALSE(read.empty());
    ASSERT_TRUE(read.takeIn(file).ok());
    // The size must stay, since following the claimed length would make the file grow until the
    // disk is full.
    EXPECT_EQ(file.size(), size);
    EXPECT_EQ(file.part(size - 8, 8), std::vector<std::uint8_t>(8));
}

// All items of its metadata are one megabyte, which lies there once.
TEST(VhdxFile, itemsOverEachOtherTakeNoMemory) {
    const TestMachine machine;
    NewVhdx disk;
    disk.size = 3 * megabyte;
    ASSERT_TRUE(VhdxFile::create(u"C:\\disk", disk).ok());
    VhdxFile whole;
    ASSERT_TRUE(whole.open(u"C:\\disk").ok());
    const VhdxFacts facts = whole.facts();
    std::string bytes = machine.read("disk");
    std::vector<std::uint8_t> table(vhdx::tableSize);
    std::copy_n(bytes.begin() + static_cast<std::ptrdiff_t>(facts.metadataAt), table.size(), table.begin());
    // The count has two bytes at 10, but the low one is enough: a new disk without a parent has
    // five items.
    const std::size_t own = table[10];
    const std::span<std::uint8_t> entries(table);
    ByteWriter(entries.subspan(10), ByteOrder::little).u16(vhdx::mostEntries);
    for (std::size_t i = own; i < vhdx::mostEntries; ++i) {
        // Rows have 32 bytes and follow a head of 32. Each new one claims the whole metadata
        // region from its start, so a reader that copied them all would need as many megabytes as
        // there are rows.
        ByteWriter item(entries.subspan(32 + 32 * i), ByteOrder::little);
        VhdxGuid id = vhdx::metadata;
        id.write(item);
        item.u32(0);
        item.u32(static_cast<std::uint32_t>(facts.metadataLength));
        item.u32(vhdx::isUsers);
    }
    std::ranges::copy(table, bytes.begin() + static_cast<std::ptrdiff_t>(facts.metadataAt));
    machine.write("disk", bytes);
    EXPECT_EQ(VhdxFile().open(u"C:\\disk"), rc::ioFailure);
}

// Two kinds of damage: files cut short, which must not open, and random bytes in the structures,
// which may or may not be noticed but must not crash or hang the reader.
TEST(VhdxFile, damagedFilesAreRefusedAtOnce) {
    const TestMachine machine;
    NewVhdx disk;
    disk.size = 3 * megabyte;
    disk.blockSize = 1 << 20;
    ASSERT_TRUE(VhdxFile::create(u"C:\\base", disk).ok());
    writeTo(u"C:\\base", 0, randomBytes(4096, 1));
    makeChild(u"C:\\child", u"C:\\base");
    writeTo(u"C:\\child", 512, randomBytes(1024, 2));
    const std::string whole = machine.read("child");

    // The first cut is an empty file, and the last is still shorter than the whole one.
    for (std::size_t size = 0; size < whole.size(); size += 200000) {
        machine.write("cut", whole.substr(0, size));
        EXPECT_FALSE(OpenVhdxFile(u"C:\\cut")) << size;
    }
    // Where the structure is: identifier, headers, regions, metadata, block table.
    constexpr std::size_t places[] = {0,         64 << 10, 128 << 10,         192 << 10,
                                      256 << 10, 2 << 20,  (2 << 20) + 65536, 3 << 20};
    std::mt19937 random(7);
    const std::string name = machine.linuxPath("child");
    for (int i = 0; i < 400; ++i) {
        std::fstream file(name, std::ios::binary | std::ios::in | std::ios::out);
        // Four bytes change within the first 256 of one structure, which is also the range that
        // Heals puts back.
        const std::size_t place = places[random() % std::size(places)];
        for (int byte = 0; byte < 4; ++byte)
            file.seekp(static_cast<std::streamoff>(place + random() % 256)).put(static_cast<char>(random()));
        // Closed now, so that the damage is in the file before the chain opens it.
        file.close();
        // Puts the bytes back at the end of the round, also when continue leaves it early, so
        // damage does not add up. It is declared before the chain and so runs after the chain is
        // gone.
        const struct Heals {
            ~Heals() {
                std::fstream out(name, std::ios::binary | std::ios::in | std::ios::out);
                out.seekp(static_cast<std::streamoff>(place)).write(whole.data() + place, 256);
            }
            const std::string &name, &whole;
            std::size_t place;
        } heals{name, whole, place};
        DiskChain chain;
        if (chain.open(u"C:\\child").failed()) continue;
        // The damage may have changed the disk's size to something huge, so the buffer has a
        // limit.
        std::vector<std::uint8_t> bytes(std::min<std::uint64_t>(chain.size(), 4 * megabyte));
        static_cast<void>(chain.read(0, bytes));
        static_cast<void>(OpenVhdxFile(u"C:\\child"));
    }
}

TEST(Vhdx, extentsTellWhatOneFileHolds) {
    const TestMachine machine;
    NewVhdx disk;
    // Four blocks, the last of which has a single sector.
    disk.size = 3 * megabyte + 512;
    disk.blockSize = 1 << 20;
    ASSERT_TRUE(VhdxFile::create(u"C:\\base", disk).ok());
    makeChild(u"C:\\child", u"C:\\base");
    // Sectors 8 to 15 of the second block, then sector 17. Since extents go by eight sectors, 17
    // counts as 16 to 23, and both writes become one extent of 16 sectors. The last write fills
    // the third and the fourth block, which stay two extents.
    writeTo(u"C:\\child", megabyte + 4096, randomBytes(4096, 1));
    writeTo(u"C:\\child", megabyte + 8192 + 512, randomBytes(512, 2));
    writeTo(u"C:\\child", 2 * megabyte, randomBytes(megabyte + 512, 3));

    const std::unique_ptr<Vhdx> file = OpenVhdxFile(u"C:\\child");
    ASSERT_TRUE(file);
    EXPECT_TRUE(file->IsDifferenceDisk());
    const std::vector<VhdxExtent>& extents = file->GetPresentExtents();
    ASSERT_EQ(extents.size(), 3u);
    EXPECT_EQ(extents[0].start, megabyte + 4096);
    EXPECT_EQ(extents[0].length, 8192u) << "by eight sectors";
    EXPECT_EQ(extents[1].length, megabyte);
    EXPECT_EQ(extents[2].length, 512u) << "the disk ends here";

    std::vector<std::uint8_t> bytes(8192);
    ASSERT_TRUE(file->Read(megabyte + 4096, bytes).ok());
    // Sector 17 begins 8704 bytes into its block, and the buffer begins at 4096, which leaves
    // 4608.
    EXPECT_TRUE(std::equal(bytes.begin() + 4608, bytes.begin() + 5120, randomBytes(512, 2).begin()));
    EXPECT_EQ(std::count(bytes.begin() + 5120, bytes.end(), 0), 3072) << "the parent's sectors";
    EXPECT_EQ(file->Read(3 * megabyte, bytes), rc::refused) << "beyond the disk";

    Vhdx::BlockPlace place;
    // With 2048 sectors in a block, 4100 is the fifth sector of the third block, which is wholly
    // in the file.
    EXPECT_TRUE(file->IsBlockOnFile(4100, 8, place).ok());
    EXPECT_EQ(place.state, 6u);
    EXPECT_EQ(place.fileOffset, extents[1].fileOffset + 4 * 512);
    // Sectors 2047 and 2048 are in different blocks, so one place cannot answer for both. The
    // caller learns where the next block begins and can split there.
    EXPECT_EQ(file->IsBlockOnFile(2047, 2, place), rc::refused);
    EXPECT_EQ(place.nextBlock, 2048u);
}

}  // namespace
}  // namespace zar
