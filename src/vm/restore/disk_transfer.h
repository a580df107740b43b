// Brings the data of one disk from the server to its place. While a piece is written the next ones come, by
// several sessions where the server has them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

#include "base/rc.h"
#include "vm/mover/data_mover.h"
#include "vm/restore/data_object.h"

namespace zar {

class DiskPlan;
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

}  // namespace zar
