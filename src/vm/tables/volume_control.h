// The tables of one disk in one backup. They begin as those of the job before; what this job sends is noted
// in them, and each table that it changes becomes one of its own. Then every job by itself tells the whole
// disk.
//
//     VolumeControl tables(job);
//     tables.copyVolumeControlData(previous);              // unless the disk is sent whole
//     tables.setBlockRangeControlData(first, places);      // for all that is sent
//     tables.flush();                                      // into files, which travel to the server
//
// Of a large disk only some tables are in memory; work that ascends through the disk reads each once. Any
// thread may call; each disk has a lock of its own.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "vm/tables/lookup_table.h"
#include "vm/tables/megablock_bitmap.h"
#include "vm/tables/object_names.h"

namespace zar {

// One disk in one backup, as its tables know it: where its local files lie and how the disk is cut.
struct vmVolCtlHandle {
    std::u16string directory;  // of the disk; a folder for each of its jobs lies below
    JobNumber job;
    DiskGeometry geometry;
    MegablockNames names = MegablockNames::fourDigits;

    std::u16string folderOf(JobNumber other) const { return directory + jobName(other); }
    std::u16string file(JobNumber other, std::u16string_view name) const {
        return folderOf(other).append(1, u'\\').append(name);
    }
};

class VolumeControl {
public:
    explicit VolumeControl(vmVolCtlHandle job) : job_(std::move(job)) {}

    const vmVolCtlHandle& job() const { return job_; }

    // Its files lie in its folder beside that of this job.
    Rc copyVolumeControlData(JobNumber previous);

    // The places of consecutive blocks.
    Rc setBlockRangeControlData(Block first, std::span<const BlockPlace> places);
    // The megablock is sent whole: what earlier jobs have of it counts no longer.
    Rc beginAnew(Megablock megablock);

    Rc getBlocksControlData(Block first, std::span<std::optional<BlockPlace>> places);
    // Whose data objects hold a part of the megablock.
    Rc jobsOf(Megablock megablock, std::set<JobNumber>& jobs);
    // How much of a disk of this size they tell, in bytes.
    Rc covered(const std::set<Megablock>& megablocks, std::uint64_t capacity, std::uint64_t& bytes);
    JobNumber getJobIdForMegablock(Megablock megablock) const;
    // The newest table of each megablock.
    std::vector<ControlFile> controlFiles() const;

    // Writes what this job has changed. A table that could not be written, now or earlier, is a failure.
    Rc flush();

private:
    struct Loaded {
        LookupTable table;
        bool modified = false;
    };

    // Nothing where the disk has no data.
    Rc load(Megablock megablock, Loaded*& loaded);
    Rc loadToChange(Megablock megablock, Loaded*& loaded);
    Rc makeRoom();
    Rc save(Megablock megablock, Loaded& loaded);
    std::u16string fileOf(ControlFile file) const {
        return job_.file(file.job, controlName(file.megablock, job_.names));
    }

    vmVolCtlHandle job_;
    mutable std::mutex mutex_;
    MegablockBitmap bitmap_;
    std::map<Megablock, Loaded> loaded_;  // the newest table of each
    Rc failure_;
};

// Notes in a disk's tables where the blocks of each extent will lie in the objects that this job sends. The
// extents come as they are sent, in order; each megablock's object begins with its first.
class ExtentRecorder {
public:
    explicit ExtentRecorder(VolumeControl& tables) : tables_(tables) {}

    // `newMegablock`: the extent is the first of its megablock, and so of an object.
    Rc VmProcessExtent(const vmExtent& extent, bool& newMegablock);

private:
    VolumeControl& tables_;
    std::optional<Megablock> megablock_;
    std::uint64_t recorded_ = 0;  // sectors of its object
};

// The same as a list of extents, which all lie in one object of the disk: the form of the oldest backups,
// whose restore stands. Nothing is sent like that any more.
class ExtentListRecorder {
public:
    // `extents`: how many will come.
    ExtentListRecorder(const vmVolCtlHandle& disk, std::uint32_t extents);

    // `newMegablock`: true for the first.
    Rc VmProcessExtent(const vmExtent& extent, bool& newMegablock);
    const std::u16string& path() const { return path_; }  // whole after the last one

private:
    const std::u16string path_;
    std::vector<std::uint8_t> bytes_;
    std::size_t at_ = 0;  // of the next one
};

}  // namespace zar
