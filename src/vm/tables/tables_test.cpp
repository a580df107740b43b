// A disk over many backups, against a plain copy of it.
#include <gtest/gtest.h>

#include <filesystem>
#include <map>
#include <random>
#include <set>

#include "base/files/files.h"
#include "base/trace/trace_flags.h"
#include "platform/test_machine.h"
#include "vm/tables/codes.h"
#include "vm/tables/control_files.h"
#include "vm/tables/extents.h"
#include "vm/tables/volume_control.h"

namespace zar {
namespace {

// Each sector of the disk holds a number: of the write that made it, 0 where nothing was written.
using Content = std::vector<std::uint32_t>;

// A server that keeps data objects by megablock and job, and the objects of each job.
class ChainOfOneDisk {
public:
    explicit ChainOfOneDisk(std::size_t sectors) : disk_(sectors), used_(sectors) {}

    // The range is clipped at the end of the disk. With `use` false the sectors are given up: they
    // read as 0 from then on, but still count as changed. Each is noted as an extent of its own,
    // so the list is neither in order nor free of duplicates.
    void write(std::size_t at, std::size_t length, bool use = true) {
        ++writes_;
        for (std::size_t i = at; i < std::min(at + length, disk_.size()); ++i) {
            disk_[i] = use ? writes_ : 0;
            used_[i] = use;
            changed_.push_back({i, 1});
        }
    }
    void grow(std::size_t by) {
        // The last block may have been cut short by the end of the disk.
        const std::size_t block = geometry.sectorsPerBlock(), end = disk_.size();
        // With blocks of 4 sectors and a disk of 1285, this notes {1284, 4}: the block that held
        // one sector until now must be sent again in full. The added sectors start as unused zeros
        // and are not noted as changed.
        if (end % block) changed_.push_back({end / block * block, block});
        disk_.resize(end + by);
        used_.resize(end + by);
    }
    std::size_t size() const { return disk_.size(); }

    // Plays one backup in the order that the tables need: load the previous ones, measure, choose
    // and clear what is sent anew, record what is sent, measure again, write, and only then sort
    // out the objects.
    void backUp(bool whole) {
        // The jobs are 1001, 2001, 3001 and so on, so each backup has a number of its own, higher
        // than those before.
        const JobNumber job(1000 * ++generation_ + 1);
        VolumeControl tables({u"C:\\disk", job, geometry});
        ASSERT_TRUE(psFileCreateDir(tables.job().folderOf(job)).ok());
        std::vector<MblkTrigger> triggers;
        Areas sent;
        const std::uint64_t capacity = disk_.size();
        std::set<Megablock> touched, all;
        std::uint64_t before = 0, after = 0, told = 0;
        for (Megablock each(0); geometry.startOf(each) < capacity; ++each) all.insert(each);
        // A whole backup does not load the previous tables and forgets the objects so far. Backups
        // already kept have their own copies of the object list.
        if (whole) {
            objects_ = {};
            sent = splitAlongMblks(inUse(), geometry, capacity);
        } else {
            ASSERT_EQ(tables.copyVolumeControlData(previous_), rc::success);
            ScatterCounts counts;
            const Areas changed = withinDisk(changed_, capacity);
            for (const vmExtent& extent : changed)
                for (std::uint64_t at = extent.start; at < extent.end(); ++at)
                    touched.insert(geometry.megablockOf(at));
            // This has to be measured before the tables are changed in place, and with the old
            // capacity, since the old tables describe the disk at its old size.
            ASSERT_EQ(tables.covered(touched, lastCapacity_ * diskSectorSize, before), rc::success);
            // Limits this low are reached within a few generations: a megablock with four data
            // objects would get its fifth now, and is sent anew.
            triggers = VmApplyIncrForeverTriggers(changed, objects_.sorted(), {4, 50}, geometry, counts);
            refreshed += triggers.size();
            sent = VmCreateFinalExtentVector(changed, inUse(), triggers, geometry, capacity);
        }
        changed_.clear();
        // Clearing comes before recording. The other way round it would wipe out the places that
        // this backup has just entered.
        for (const MblkTrigger& trigger : triggers)
            ASSERT_EQ(tables.beginAnew(trigger.megablock), rc::success);
        ExtentRecorder recorder(tables);
        std::vector<Megablock> own;
        for (const vmExtent& extent : sent) {
            bool isNew = false;
            ASSERT_EQ(recorder.VmProcessExtent(extent, isNew), rc::success);
            const Megablock megablock = geometry.megablockOf(extent.start);
            if (isNew) own.push_back(megablock);
            // Sectors are appended in the order in which the recorder counts them, so that the
            // sector of a BlockPlace is an index into this object.
            Content& object = data_[{job, megablock}];
            object.insert(object.end(), disk_.begin() + static_cast<std::ptrdiff_t>(extent.start),
                          disk_.begin() + static_cast<std::ptrdiff_t>(extent.end()));
        }
        // What the tables tell is known from what has changed alone.
        ASSERT_EQ(tables.covered(touched, capacity * diskSectorSize, after), rc::success);
        // Only the touched megablocks can have gained or lost anything, so their difference is
        // enough. Adding before subtracting keeps the unsigned sum from passing below zero when
        // the disk has shrunk in use.
        onDisk_ = whole ? lengthOf(sent) * diskSectorSize : onDisk_ + after - before;
        // The full count over all megablocks is the proof of the sum that was carried along.
        ASSERT_EQ(tables.covered(all, capacity * diskSectorSize, told), rc::success);
        ASSERT_EQ(told, onDisk_);
        lastCapacity_ = capacity;
        ASSERT_EQ(tables.flush(), rc::success);
        ASSERT_EQ(VmFilterOutObsoleteItems(tables, objects_), rc::success);
        // The new objects join after the filter has run, so it judges only those of earlier
        // backups. The data objects go through their names, which has add() read back what jobName
        // and dataName have built.
        for (const Megablock megablock : own) {
            objects_.all().push_back({JobObject::Kind::control, megablock, job, 0});
            ASSERT_EQ(objects_.add(jobName(job), dataName(megablock, tables.job().names), 0), rc::success);
        }
        previous_ = job;
        // Copies, because later backups go on changing both the disk and its objects.
        kept_.push_back({job, disk_, objects_});
    }

    // Whether the job by itself, with the objects that are its members, tells the disk as it was.
    void check(std::size_t backup) {
        auto& [job, expected, objects] = kept_[backup];
        VolumeControl tables({u"C:\\disk", job, geometry});
        ASSERT_EQ(tables.copyVolumeControlData(job), rc::success);
        // Data objects are never removed from data_, so a lookup there would succeed even for one
        // that the filter gave up too early. Membership is therefore asked of the object list as
        // it was after this backup.
        std::set<std::pair<JobNumber, Megablock>> members;
        for (const JobObject& object : objects.sorted())
            if (object.kind == JobObject::Kind::data) members.insert({object.job, object.megablock});
        const std::size_t perBlock = geometry.sectorsPerBlock();
        // Rounded up, so that a last block cut short has its place too: 1285 sectors in blocks of
        // 4 make 322 places.
        std::vector<std::optional<BlockPlace>> places((expected.size() + perBlock - 1) / perBlock);
        ASSERT_EQ(tables.getBlocksControlData(Block(0), places), rc::success);
        for (std::size_t i = 0; i < expected.size(); ++i) {
            // A block without a place must have been empty, so 0 is what is expected of it.
            std::uint32_t found = 0;
            if (const auto& place = places[i / perBlock]) {
                const std::pair key(place->job, geometry.megablockOf(std::uint64_t{i}));
                ASSERT_TRUE(members.contains(key)) << "sector " << i << " of job " << job.value;
                // The place names where the block begins in the object, and the remainder is the
                // sector within the block. Past the end of the object, at() throws and the test
                // fails.
                found = data_.at(key).at(place->sector + i % perBlock);
            }
            ASSERT_EQ(found, expected[i]) << "sector " << i << " of job " << job.value;
        }
    }
    std::size_t backups() const { return kept_.size(); }

    static constexpr DiskGeometry geometry{2048, 16};
    std::size_t refreshed = 0;

private:
    struct Kept {
        JobNumber job;
        Content disk;
        JobObjects objects;
    };

    // Joins neighbouring sectors in use: with sectors 0, 1 and 3 used, the result is {0, 2} and
    // {3, 1}. The extents ascend and do not touch one another.
    Areas inUse() const {
        Areas extents;
        for (std::size_t i = 0; i < used_.size(); ++i) {
            if (!used_[i]) continue;
            if (!extents.empty() && extents.back().end() == i)
                ++extents.back().count;
            else
                extents.push_back({i, 1});
        }
        return extents;
    }

    Content disk_;
    std::vector<bool> used_;
    Areas changed_;
    // What was sent, by the job that sent it and the megablock it is of.
    std::map<std::pair<JobNumber, Megablock>, Content> data_;
    JobObjects objects_;
    std::vector<Kept> kept_;
    JobNumber previous_;
    std::uint64_t lastCapacity_ = 0, onDisk_ = 0;  // the second in bytes
    std::uint32_t generation_ = 0, writes_ = 0;
};

// Random writes, releases and growth over 50 backups for each seed. All backups are checked only
// at the end, when later ones have had their chance to spoil the files of earlier ones.
TEST(Tables, tellEachBackupByItselfOverFiftyGenerations) {
    for (const unsigned seed : {1u, 2u, 3u, 4u}) {
        SCOPED_TRACE(seed);
        // Only the last seed runs with this flag, the others with the usual extents.
        setTestFlag(TEST_VMBACKUP_MIN_EXTENT_SIZE, seed == 4, 9);
        TestMachine machine;
        std::mt19937 random(seed);
        ChainOfOneDisk disk(64 * 20 + 5);
        const auto below = [&](std::size_t limit) { return random() % limit; };
        for (int generation = 0; generation < 50; ++generation) {
            // Up to 11 writes. Seven in eight are of 1 to 6 sectors, the rest of up to 90, enough
            // to cross from one megablock into the next. One in five gives sectors up.
            for (std::size_t writes = below(12); writes > 0; --writes)
                disk.write(below(disk.size()), 1 + below(below(8) ? 6 : 90), below(5) != 0);
            if (below(10) == 0) disk.grow(1 + below(100));
            // The first has nothing to build on and must be whole. Of the later ones about one in
            // twenty is, which begins a new chain in the middle.
            ASSERT_NO_FATAL_FAILURE(disk.backUp(generation == 0 || below(20) == 0));
        }
        // Without a refresh the test would pass and say nothing about megablocks that are sent
        // anew.
        EXPECT_GT(disk.refreshed, 0u);
        for (std::size_t backup = 0; backup < disk.backups(); ++backup)
            ASSERT_NO_FATAL_FAILURE(disk.check(backup));
    }
    clearTestFlags();
}

TEST(Tables, oneChangedSectorMakesOneBlock) {
    const DiskGeometry geometry;
    const std::uint64_t capacity = 1 << 20;
    // Sector 33 of the second megablock lies in the block of sectors 32 to 63, and blocks are sent
    // in full.
    EXPECT_EQ(splitAlongMblks({{262144 + 33, 1}}, geometry, capacity), (Areas{{262144 + 32, 32}}));
}

TEST(Tables, refreshWhatHasChangedForTheMostPart) {
    const DiskGeometry geometry;
    const struct {
        std::uint64_t changedBlocks;
        // Both limits are exclusive. Half of 8192 blocks is 4096, so 4097 is the first to trigger.
        // The coming object counts as well: 49 make 50, which is still allowed, and 50 make 51.
        std::size_t objects, triggers;
    } cases[] = {{4096, 1, 0}, {4097, 1, 1}, {1, 49, 0}, {1, 50, 1}};
    for (const auto& c : cases) {
        std::vector<JobObject> objects;
        for (std::size_t i = 0; i < c.objects; ++i)
            objects.push_back(
                {JobObject::Kind::data, Megablock(3), JobNumber(static_cast<std::uint32_t>(i + 1))});
        ScatterCounts counts;
        // The start of block n is also the length of n blocks in sectors, which serves as the
        // count here.
        const Areas changed{{geometry.startOf(Megablock(3)), geometry.startOf(Block(c.changedBlocks))}};
        EXPECT_EQ(VmApplyIncrForeverTriggers(changed, objects, {}, geometry, counts).size(), c.triggers)
            << c.changedBlocks << " blocks, " << c.objects << " objects";
        // The objects of a megablock that is sent anew no longer count as scattered.
        EXPECT_EQ(counts.dataObjects, c.triggers ? 0 : c.objects);
    }
}

// Each test starts from a job whose tables hold a single block, number 5, so there is one bitmap
// and one control file to be damaged.
class DamagedTables : public testing::Test {
protected:
    void SetUp() override {
        VolumeControl tables(job_);
        ASSERT_TRUE(psFileCreateDir(job_.folderOf(job_.job)).ok());
        ASSERT_EQ(tables.setBlockRangeControlData(Block(5), std::vector<BlockPlace>{{0, job_.job}}),
                  rc::success);
        ASSERT_EQ(tables.flush(), rc::success);
    }
    // Puts other content in place of a file, reads the tables, and puts the old content back, so
    // that calls do not affect each other. A block has to be asked for, because the control file
    // is opened only then; loading alone reads just the bitmap.
    Rc readWith(std::string_view file, std::string_view content) {
        const std::string before = machine_.read(folder_ + std::string(file));
        machine_.write(folder_ + std::string(file), content);
        VolumeControl tables(job_);
        Rc rc = tables.copyVolumeControlData(job_.job);
        std::optional<BlockPlace> place;
        if (rc.ok()) rc = tables.getBlocksControlData(Block(5), {&place, 1});
        machine_.write(folder_ + std::string(file), before);
        return rc;
    }

    TestMachine machine_;
    const vmVolCtlHandle job_{u"C:\\disk", JobNumber(1001), {1024, 8}};
    const std::string folder_ = "disk/JOB000001001/";
};

TEST_F(DamagedTables, areRefused) {
    for (const char* file : {"BITMAP.DAT", "MBLK0000.CTL"}) {
        const std::string whole = machine_.read(folder_ + file);
        EXPECT_EQ(readWith(file, whole), rc::success);
        EXPECT_EQ(readWith(file, whole + "x"), rc::tablesDamaged) << file;
        // Cuts at each of the first 30 lengths, where the header is, and then in wide steps
        // through the rest.
        for (std::size_t length = 0; length < whole.size(); length += length < 30 ? 1 : 197) {
            if (length == 11 && file == std::string_view("BITMAP.DAT")) continue;  // one that names nothing
            ASSERT_EQ(readWith(file, whole.substr(0, length)), rc::tablesDamaged) << file << " of " << length;
        }
        // A file that is gone altogether counts as damage, too. For the bitmap the loading fails,
        // for the control file the question for the block.
        std::filesystem::remove(machine_.linuxPath(folder_ + file));
        VolumeControl tables(job_);
        std::optional<BlockPlace> place;
        Rc rc = tables.copyVolumeControlData(job_.job);
        if (rc.ok()) rc = tables.getBlocksControlData(Block(5), {&place, 1});
        EXPECT_EQ(rc, rc::tablesDamaged) << file;
        machine_.write(folder_ + file, whole);
    }
}

TEST_F(DamagedTables, keepTheirSignatures) {
    const std::string path = folder_ + "MBLK0000.", signatures(4 * 8 + 12, 's');
    const std::u16string file = job_.file(job_.job, u"MBLK0000.CTL");
    LookupTable table(Megablock(0), job_.geometry);
    ASSERT_EQ(table.read(file), rc::success);
    ASSERT_EQ(table.write(file), rc::success);
    EXPECT_FALSE(machine_.exists(path + "SIG")) << "there were none";
    machine_.write(path + "SIG", signatures);
    ASSERT_EQ(table.read(file), rc::success);
    // Emptied between reading and writing, so the signatures found afterwards can only have come
    // from the table's memory.
    machine_.write(path + "SIG", "");
    ASSERT_EQ(table.write(file), rc::success);
    EXPECT_EQ(machine_.read(path + "SIG"), signatures);
}

// The list is made for three extents and reaches the disk with the third; a fourth is refused.
TEST_F(DamagedTables, canBeAListOfExtents) {
    ExtentListRecorder list(job_, 3);
    bool isFirst = false;
    for (const std::uint64_t start : {8, 100, 70000}) {
        ASSERT_EQ(list.VmProcessExtent({start, 5}, isFirst), rc::success);
        EXPECT_EQ(isFirst, start == 8);
    }
    EXPECT_TRUE(list.VmProcessExtent({1, 1}, isFirst).failed());
    const std::string file = machine_.read(folder_ + "MBLK   0.NCTL");
    // A header and three extents of 16 bytes each.
    ASSERT_EQ(file.size(), 64u);
    using namespace std::string_literals;
    // Highest byte first: the mark, a 1, the size of 64 bytes, 3 extents, and sectors of 512
    // bytes.
    EXPECT_EQ(file.substr(0, 16), "\xED\xDE\x01\0\0\0\x40\0\0\0\x03\0\0\x02\0\0"s);
    // The last extent: 70000 is 0x11170, and its count is 5.
    EXPECT_EQ(file.substr(48), "\0\0\0\0\0\x01\x11\x70\0\0\0\0\0\0\0\x05"s);
}

TEST_F(DamagedTables, withoutHeaderAreThoseOfAnOlderTime) {
    // The header takes 11 bytes. Without it the records follow from the first byte on.
    std::string records = machine_.read(folder_ + "BITMAP.DAT").substr(11);
    // Makes megablock 5 appear in the list beside megablock 0.
    records[16 + 8 * 5] = 1;
    machine_.write("old/BITMAP.DAT", records);
    std::vector<ControlFile> list;
    ASSERT_EQ(GetCtlListFromBitmap(u"C:\\old\\BITMAP.DAT", JobNumber(7), list), rc::success);
    // Both get the job that the caller named, not the 1001 from whose folder the records came.
    EXPECT_EQ(list, (std::vector<ControlFile>{{JobNumber(7), Megablock(0)}, {JobNumber(7), Megablock(5)}}));
}

}  // namespace
}  // namespace zar
