// One disk of one backup, or what else is shown as a file. It is read when somebody wants a part of it, from
// any thread.
#pragma once

#include <cstdint>
#include <span>

#include "base/rc.h"

namespace zar {

struct DiskArea {
    std::uint64_t end = 0;
    bool hasData = true;  // else zeros alone
};

class BackupDisk {
public:
    virtual ~BackupDisk() = default;
    virtual std::uint64_t size() const = 0;
    // All of the room, which lies within the disk.
    virtual Rc read(std::uint64_t at, std::span<std::uint8_t> room) = 0;
    // What begins there, within the disk. Where nothing was ever written nobody needs to read.
    virtual DiskArea area(std::uint64_t) { return {size()}; }
};

}  // namespace zar
