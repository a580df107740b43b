// A disk of the new machine, as its host writes it. A host that is busy or away for a moment fails no
// restore.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>

#include "vm/model/host_functions.h"
#include "vm/restore/disk_transfer.h"

namespace zar {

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

private:
    Rc writeToVMDKDisk(std::uint64_t sector, std::span<const std::uint8_t> bytes);
    Rc retryWrite(std::uint64_t sector, std::span<const std::uint8_t> bytes, Rc first);
    Rc writeToEndOfBlock();

    const GoesOn goesOn_;
    OpenDisk* disk_ = nullptr;
    std::uint64_t dataEnd_ = 0, blockEnd_ = 0;  // sectors; the same when there is nothing to fill
};

}  // namespace zar
