/*
 * Writes a restored disk sector by sector through the disk library. Each write() goes to
 * writeToVMDKDisk(), which hands a failed call to retryWrite() unless the disk is full or a test
 * flag asks for a single retry. Once the piece that ends at dataEnd_ is written,
 * writeToEndOfBlock() fills with zeros up to blockEnd_. open() sets both ends and must therefore
 * come first.
 */
#include "vm/restore/host_disk.h"

#include <algorithm>
#include <chrono>
#include <utility>
#include <vector>

#include "base/codes.h"
#include "base/threads/threads.h"
#include "base/trace/trace.h"
#include "vm/model/disk_reader.h"

namespace zar {

Rc HostDisk::open(DiskConnection* connection, const std::string& path, std::uint64_t dataSize,
                  std::uint32_t blockSizeMB) {
    if (const Rc rc = visdk()->vddksdkOpen(connection, path, 4, "", disk_); rc.failed()) return rc;
    dataEnd_ = blockEnd_ = dataSize / diskSectorSize;
    // Over the storage network whole blocks are written.
    if (blockSizeMB && visdk()->vddksdkTransportModeByDiskHandle(disk_).find("san") != std::string::npos) {
        // Rounds up to a whole block: with blocks of 1 MB, which are 2048 sectors, data that ends
        // at sector 20488 takes 11 blocks and blockEnd_ becomes 22528.
        const std::uint64_t block = (std::uint64_t{blockSizeMB} << 20) / diskSectorSize;
        blockEnd_ = (dataEnd_ + block - 1) / block * block;
    }
    return {};
}

Rc HostDisk::write(std::uint64_t sector, std::span<const std::uint8_t> bytes) {
    if (const Rc rc = writeToVMDKDisk(sector, bytes); rc.failed()) return rc;
    // The filling hangs on a write that ends exactly at dataEnd_. A piece that ends before or
    // beyond it sets nothing off.
    const bool isLast = sector + bytes.size() / diskSectorSize == dataEnd_;
    return isLast && blockEnd_ > dataEnd_ ? writeToEndOfBlock() : Rc();
}

Rc HostDisk::writeToEndOfBlock() {
    const std::vector<std::uint8_t> zeros(vmGetWriteBufferSize());
    for (std::uint64_t at = dataEnd_; at < blockEnd_;) {
        const std::uint64_t count = std::min<std::uint64_t>(blockEnd_ - at, zeros.size() / diskSectorSize);
        if (const Rc rc = writeToVMDKDisk(at, std::span(zeros).first(count * diskSectorSize)); rc.failed())
            return rc;
        at += count;
    }
    return {};
}

Rc HostDisk::writeToVMDKDisk(std::uint64_t sector, std::span<const std::uint8_t> bytes) {
    const std::uint64_t count = bytes.size() / diskSectorSize;
    Rc rc = visdk()->vddksdkWrite(disk_, sector, count, bytes.data());
    if (rc.ok()) return rc;
    ZAR_TRACE(TR_VMREST, "Write failed (rc=%d): startSector=%lld, numberOfSectors=%lld\n", rc, sector, count);
    if (testFlag(TEST_VMRESTORE_VDDK_SINGLERETRY))
        rc = visdk()->vddksdkWrite(disk_, sector, count, bytes.data());
    else if (rc != rc::diskFull)  // who waits should know at once
        rc = retryWrite(sector, bytes, rc);
    return testFlag(TEST_VMRESTORE_CONTINUE_ON_WRITE_FAILURE) && rc != rc::abortedByUser ? Rc() : rc;
}

Rc HostDisk::retryWrite(std::uint64_t sector, std::span<const std::uint8_t> bytes, Rc first) {
    using std::chrono::seconds, std::chrono::steady_clock;
    constexpr seconds usual{120}, delay{10};
    const std::int32_t wanted = testFlagNumber(TEST_VMRESTORE_VDDK_WRITERETRY);
    const auto end = steady_clock::now() + (wanted >= 1 ? seconds(wanted) : usual);
    for (Rc rc = first;;) {
        rc = visdk()->vddksdkWrite(disk_, sector, bytes.size() / diskSectorSize, bytes.data());
        if (rc.ok()) return rc;
        // Waits in steps of 100 ms, so that an abort or the end of the time is noticed between two
        // tries that lie ten seconds apart. The deadline is looked at here alone: a write under
        // way is not cut short.
        for (const auto next = steady_clock::now() + delay; steady_clock::now() < next;) {
            if (steady_clock::now() >= end) return rc;
            if (const Rc asked = goesOn_(); asked.failed()) return asked;
            if (const Rc slept = psThreadDelay(std::chrono::milliseconds(100)); slept.failed()) return slept;
        }
    }
}

// disk_ is emptied before the handle is closed, so a second close(), such as the destructor's,
// does nothing.
Rc HostDisk::close() {
    return disk_ ? visdk()->vddksdkClose(std::exchange(disk_, nullptr)) : Rc();
}

}  // namespace zar
