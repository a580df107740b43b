/*
 * Runs DiskChain on real files of a TestMachine. The first test writes random data into each of
 * five chained disks and compares the chain with a plain string that got the same writes; the
 * second moves, respells, changes and finally removes a parent to see when its child still opens.
 */
#include "disks/vhdx/disk_chain.h"

#include <atomic>
#include <thread>

#include "base/codes.h"
#include "disks/vhdx/codes.h"
#include "disks/vhdx/test_disks.h"

namespace zar {
namespace {

constexpr std::uint64_t megabyte = 1 << 20;

TEST(DiskChain, everySectorComesFromTheLastFileThatHasIt) {
    for (const std::uint32_t sector : {512u, 4096u}) {
        SCOPED_TRACE(sector);
        const TestMachine machine;
        const std::u16string paths[] = {u"C:\\base.vhdx", u"C:\\1.avhdx", u"C:\\2.avhdx", u"C:\\3.avhdx",
                                        u"C:\\4.avhdx"};
        NewVhdx disk;
        // The extra sector keeps the disk from ending on a block boundary: with blocks of 2 MB the
        // fifth holds only 1 MB and one sector.
        disk.size = 9 * megabyte + sector;
        disk.blockSize = 2 << 20;
        disk.logicalSectorSize = sector;
        ASSERT_TRUE(VhdxFile::create(paths[0], disk).ok());
        std::string wanted(disk.size, '\0');
        // A fixed seed repeats the same writes in each run.
        std::mt19937 random(11);
        for (std::size_t i = 0; i < std::size(paths); ++i) {
            // Block sizes alternate between 1 MB and 4 MB above a base with 2 MB, so blocks of a
            // child and its parent don't line up.
            if (i) makeChild(paths[i], paths[i - 1], i % 2 ? 1 << 20 : 4 << 20);
            for (int part = 0; part < 30; ++part) {
                // Evaluated from left to right: a random sector number first, then its byte
                // offset.
                const std::size_t at = random() % (disk.size / sector) * sector;
                // Parts 0, 10 and 20 may be up to 3 MB long and so cross blocks; the others stay
                // below 60000 bytes, which is 117 sectors of 512 or 14 of 4096.
                const std::size_t most = part % 10 ? 60000 : 3 * megabyte;
                const std::size_t count =
                    std::min<std::size_t>(disk.size - at, (1 + random() % (most / sector)) * sector);
                const auto bytes = randomBytes(count, random());
                // Files are written from the base upwards, so a later write replaces an earlier
                // one here just as a child hides its parent.
                std::ranges::copy(bytes, wanted.begin() + static_cast<std::ptrdiff_t>(at));
                writeTo(paths[i], at, bytes);
            }
        }
        const auto bytes = contentOf(paths[4]);
        EXPECT_TRUE(std::string(bytes.begin(), bytes.end()) == wanted);
        DiskChain chain;
        ASSERT_TRUE(chain.open(paths[4]).ok());
        std::atomic<int> right{0};
        {
            // The threads are joined when this scope ends, so the counter is final before it is
            // compared.
            std::vector<std::jthread> readers;
            for (int i = 0; i < 4; ++i)
                readers.emplace_back([&] {
                    std::vector<std::uint8_t> all(chain.size());
                    if (chain.read(0, all).ok() && all == bytes) ++right;
                });
        }
        EXPECT_EQ(right, 4) << "several threads read at once";
        if (canJudge()) {
            EXPECT_TRUE(shownByVhdimount(machine, "4.avhdx") == wanted) << "vhdimount shows something else";
        }
    }
}

TEST(DiskChain, aParentIsKnownByItsData) {
    const TestMachine machine;
    NewVhdx disk;
    disk.size = 3 * megabyte;
    disk.blockSize = 1 << 20;
    std::filesystem::create_directories(machine.linuxPath("Disks"));
    ASSERT_TRUE(VhdxFile::create(u"C:\\Disks\\Base.vhdx", disk).ok());
    writeTo(u"C:\\Disks\\Base.vhdx", 0, std::vector<std::uint8_t>(512, 1));
    makeChild(u"C:\\child.avhdx", u"C:\\Disks\\Base.vhdx");

    DiskChain chain;
    EXPECT_TRUE(chain.open(u"C:\\child.avhdx").ok());
    // The child still names Disks\Base.vhdx, so both folder and file have to be found regardless
    // of case.
    ASSERT_TRUE(run("cd " + machine.linuxPath("") +
                    " && mv Disks/Base.vhdx disks-base && mv Disks DISKS && mv disks-base DISKS/base.VHDX"));
    EXPECT_TRUE(chain.open(u"C:\\child.avhdx").ok()) << "spelled otherwise";
    ASSERT_EQ(chain.files().size(), 2u);
    EXPECT_EQ(chain.files()[1]->path(), u"C:\\DISKS\\base.VHDX");
    // The stored folder no longer holds the file; only the bare name, looked for beside the child,
    // leads to it.
    ASSERT_TRUE(run("cd " + machine.linuxPath("") + " && mv DISKS/base.VHDX Base.vhdx"));
    EXPECT_TRUE(chain.open(u"C:\\child.avhdx").ok()) << "copied beside its child";

    // Writing gives the parent's data a new identity. The file is found and opened, yet matches no
    // linkage, which gives the same code as the missing file below.
    writeTo(u"C:\\Base.vhdx", 0, std::vector<std::uint8_t>(512, 2));
    EXPECT_EQ(chain.open(u"C:\\child.avhdx"), rc::parentDiskMissing) << "changed since";
    ASSERT_TRUE(run("rm " + machine.linuxPath("Base.vhdx")));
    EXPECT_EQ(chain.open(u"C:\\child.avhdx"), rc::parentDiskMissing);
}

}  // namespace
}  // namespace zar
