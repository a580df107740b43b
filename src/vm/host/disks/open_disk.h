// A disk that the engine reads or writes, whatever is behind it. Any thread may do so, anywhere.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "base/rc.h"

namespace zar {

struct OpenDisk {
    OpenDisk() = default;
    OpenDisk(const OpenDisk&) = delete;
    OpenDisk& operator=(const OpenDisk&) = delete;
    virtual ~OpenDisk() = default;

    virtual std::uint64_t size() const = 0;
    virtual Rc read(std::uint64_t at, std::span<std::byte> bytes) = 0;
    virtual Rc write(std::uint64_t at, std::span<const std::byte> bytes) = 0;
    virtual Rc close() { return {}; }  // what was written is on the disk then
};

}  // namespace zar
