/*
 * Takes a snapshot of a running machine and offers its disks for reading. open finds the machine,
 * starts the utility thread and prepares the snapshot; show needs a successful open and adds the
 * disks to a ShownDisks. What was added reads through the snapshot, so it must not be read after
 * this object has gone.
 */
#include "vm/agent/running_machine.h"

#include <algorithm>

#include "options/codes.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "vm/machine/codes.h"
#include "vm/model/codes.h"

namespace zar {
namespace {

// Hosts read whole sectors.
class MomentDisk final : public BackupDisk {
public:
    explicit MomentDisk(DiskReader& reader) : reader_(reader) {}

    std::uint64_t size() const override { return reader_.size(); }
    Rc read(std::uint64_t at, std::span<std::uint8_t> room) override {
        // Widens a request to whole sectors. With sectors of 512 bytes, 100 bytes at 1000 have 488
        // before them and 436 after, so 1024 bytes are read from 512 and the middle is copied out.
        // The outer % makes after 0 where the end already fits.
        const std::uint64_t before = at % diskSectorSize, whole = before + room.size(),
                            after = (diskSectorSize - whole % diskSectorSize) % diskSectorSize;
        if (before == 0 && after == 0) return reader_.read(at, std::as_writable_bytes(room));
        std::vector<std::byte> sectors(whole + after);
        if (const Rc rc = reader_.read(at - before, sectors); rc.failed()) return rc;
        std::ranges::copy_n(sectors.begin() + static_cast<std::ptrdiff_t>(before),
                            static_cast<std::ptrdiff_t>(room.size()), std::as_writable_bytes(room).begin());
        return {};
    }

private:
    DiskReader& reader_;
};

}  // namespace

RunningMachine::~RunningMachine() {
    // The snapshot works with the utility thread, so it goes first, while that thread still runs.
    moment_.reset();
    if (hasThread_) utility_.vmEndUtilityThread();
}

Rc RunningMachine::open(std::u16string_view id) {
    if (const Rc rc = host_.vmBackupInit(optCurrentSet(), MachineTask::query); rc.failed()) return rc;
    if (const Rc rc = host_.vmGetVMList({.text = id}, machines_); rc.failed()) return rc;
    if (machines_.empty()) return rc::vmNotFound;
    const vmEntry& machine = *machines_.front();
    if (machine.vmFinalRCInternal.failed()) return machine.vmFinalRCInternal;
    if (!machine.vi.vmMoRefP) return rc::notOffered;  // no host runs it
    if (const Rc rc = utility_.vmStartUtilityThread(); rc.failed()) return rc;
    hasThread_ = true;
    options_ = optGetCurrentOptions();
    moment_.emplace(machine.vi, *options_, utility_);
    auto [quiesced, others] = snapshotAttemptsFor(*options_, machine.vi.DisplayName.view());
    // Starts as refused so that the loops run, and only this code leads to another attempt. With 2
    // quiesced and 1 other there are up to three, the last with false. If both are 0, the refusal
    // is returned.
    Rc rc = rc::hostRefused;
    for (; rc == rc::hostRefused && quiesced > 0; --quiesced)
        rc = moment_->vmVddkFullVMPrePareToOpenVMDKs(true);
    for (; rc == rc::hostRefused && others > 0; --others) rc = moment_->vmVddkFullVMPrePareToOpenVMDKs(false);
    return rc;
}

Rc RunningMachine::show(ShownDisks& disks, const std::string& sideFiles) {
    for (SnapshotDisk& disk : moment_->disks()) {
        if (disk.excluded != 0) continue;
        auto written = std::make_unique<WrittenDisk>(std::make_unique<MomentDisk>(*disk.reader));
        if (const Rc rc = written->open(sideFiles); rc.failed()) return rc;
        disks.add(disk.number, std::move(written));
    }
    return {};
}

}  // namespace zar
