// One disk of one backup, or what else is shown as a file. It is read when somebody wants a part of it, from
// any thread.
#pragma once

#include <cstdint>
#include <span>

#include "base/rc.h"

namespace zar {

class BackupDisk {
public:
    virtual ~BackupDisk() = default;
    virtual std::uint64_t size() const = 0;
    // All of the room, which lies within the disk.
    virtual Rc read(std::uint64_t at, std::span<std::uint8_t> room) = 0;
};

}  // namespace zar
