// Brings the data of one disk from the server to its place. While a piece is written the next ones come, by
// several sessions where the server has them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "base/rc.h"
#include "vm/model/host_functions.h"
#include "vm/mover/data_mover.h"
#include "vm/restore/disk_plan.h"

namespace zar {

class restoreObj;
class SessionObject;

// Where the data of a disk goes: a disk of the host, or a file.
class DiskPlace {
public:
    virtual ~DiskPlace() = default;

    // One at a time, in any order, on whatever thread.
    virtual Rc write(std::uint64_t sector, std::span<const std::uint8_t> bytes) = 0;
    virtual Rc close() = 0;  // all of it is safe then
};

// Hears of each piece that was written, on whatever thread; a failure ends the restore.
using DiskProgress = std::function<Rc(std::uint64_t bytes, double microseconds)>;

// `objects`: none has a sector of another. `session`: beside which more are opened like `api`. `lanFree`:
// bytes that came by way of a storage agent.
Rc restoreDisk(vmAPISendData& api, const std::shared_ptr<SessionObject>& session,
               std::span<const DataObject> objects, DiskPlace& place, const DiskProgress& progress,
               std::uint64_t& lanFree);
// The same for a disk that the restore's news name already: they tell of its end.
Rc restoreDisk(vmAPISendData& api, restoreObj& restObj, const DiskPlan& plan, DiskPlace& place,
               const DiskProgress& progress);

std::size_t vmGetWriteBufferSize();  // of a piece, in bytes

// A disk of the new machine, as its host writes it. A host that is busy or away for a moment fails no
// restore.
class HostDisk final : public DiskPlace {
public:
    // Asked while a write is tried again: a failure ends that.
    using GoesOn = std::function<Rc()>;

    explicit HostDisk(GoesOn goesOn) : goesOn_(std::move(goesOn)) {}
    ~HostDisk() override { (void)close(); }

    // Of a disk that has grown to fit its datastore's blocks: where its data ends, and the size of a block.
    Rc open(DiskConnection* connection, const std::string& path, std::uint64_t dataSize = 0,
            std::uint32_t blockSizeMB = 0);
    Rc write(std::uint64_t sector, std::span<const std::uint8_t> bytes) override;
    Rc close() override;
    std::string transport() const { return visdk()->vddksdkTransportModeByDiskHandle(disk_); }

private:
    Rc writeToVMDKDisk(std::uint64_t sector, std::span<const std::uint8_t> bytes);
    Rc retryWrite(std::uint64_t sector, std::span<const std::uint8_t> bytes, Rc first);
    Rc writeToEndOfBlock();

    const GoesOn goesOn_;
    OpenDisk* disk_ = nullptr;
    std::uint64_t dataEnd_ = 0, blockEnd_ = 0;  // sectors; the same when there is nothing to fill
};

}  // namespace zar
