// Brings the data of one disk from the server to its place. While a piece is written the next one comes.
#pragma once

#include <cstdint>
#include <functional>
#include <span>

#include "base/rc.h"
#include "vm/restore/disk_plan.h"

namespace zar {

// Where the data of a disk goes: a disk of the host, or a file.
class DiskPlace {
public:
    virtual ~DiskPlace() = default;

    virtual Rc write(std::uint64_t sector, std::span<const std::uint8_t> bytes) = 0;
    virtual Rc close() = 0;  // all of it is safe then
};

// Hears of each piece that was written, on whatever thread; a failure ends the restore.
using DiskProgress = std::function<Rc(std::uint64_t bytes, double microseconds)>;

Rc restoreDisk(vmAPISendData& api, const DiskPlan& plan, DiskPlace& place, const DiskProgress& progress);

std::size_t vmGetWriteBufferSize();  // of a piece, in bytes

}  // namespace zar
