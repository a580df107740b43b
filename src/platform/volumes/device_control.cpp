/*
 * Translates Windows' control codes for files and volumes into what Linux offers. DeviceIoControl
 * wraps the caller's two buffers in a Request, finds out by the type of the object behind the
 * handle whether it is a file or a volume, and hands both to the matching switch. The functions
 * called there read their parameters from the Request, write the answer into its output and count
 * the bytes in returned, which goes back to the caller at the end.
 */
#include "platform/volumes/device_control.h"

#include <fcntl.h>

#include <cerrno>
#include <cstring>

#include "platform/files/allocated_ranges.h"
#include "platform/files/open_file.h"
#include "platform/streams/reparse.h"
#include "platform/volumes/volume_device.h"

using namespace zar;

namespace {

struct Request {
    std::span<const BYTE> in;
    std::span<BYTE> out;
    DWORD returned = 0;

    // A longer input is accepted, a shorter one refused. Copying makes it irrelevant how the
    // caller's buffer is aligned.
    bool read(auto& record) const {
        if (in.size() < sizeof record) return failWith(ERROR_INVALID_PARAMETER);
        std::memcpy(&record, in.data(), sizeof record);
        return true;
    }
    bool answer(const auto& record) {
        if (out.size() < sizeof record) return failWith(ERROR_INSUFFICIENT_BUFFER);
        std::memcpy(out.data(), &record, sizeof record);
        returned = sizeof record;
        return true;
    }
};

bool listRanges(OpenFile& file, Request& request) {
    FILE_ALLOCATED_RANGE_BUFFER wanted;
    if (!request.read(wanted)) return false;
    std::vector<AllocatedRange> ranges;
    // One range more than fits is asked for, so that the loop below notices when there are more.
    // With 40 bytes of room, 2 records of 16 fit and 3 ranges are asked for; the third ends in
    // ERROR_MORE_DATA while returned stays at 32.
    const std::size_t fit = request.out.size() / sizeof wanted;
    const DWORD error = allocatedRanges(file.object(), file.descriptor(),
                                        static_cast<std::uint64_t>(wanted.FileOffset.QuadPart),
                                        static_cast<std::uint64_t>(wanted.Length.QuadPart), ranges, fit + 1);
    if (error) return failWith(error);
    for (const AllocatedRange& range : ranges) {
        const FILE_ALLOCATED_RANGE_BUFFER record{{static_cast<LONGLONG>(range.offset)},
                                                 {static_cast<LONGLONG>(range.length)}};
        if (request.out.size() - request.returned < sizeof record) return failWith(ERROR_MORE_DATA);
        std::memcpy(request.out.data() + request.returned, &record, sizeof record);
        request.returned += sizeof record;
    }
    return true;
}

bool zeroData(const OpenFile& file, const Request& request) {
    FILE_ZERO_DATA_INFORMATION wanted;
    if (!request.read(wanted)) return false;
    const LONGLONG length = wanted.BeyondFinalZero.QuadPart - wanted.FileOffset.QuadPart;
    if (wanted.FileOffset.QuadPart < 0 || length < 0) return failWith(ERROR_INVALID_PARAMETER);
    // fallocate refuses a length of 0, which is a valid request here with nothing to do. The hole
    // reads as zeros, and the file keeps its size even where the range goes past its end.
    return length == 0 ||
           fallocate(file.descriptor(), FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE,
                     wanted.FileOffset.QuadPart, length) == 0 ||
           failWithErrno();
}

bool answerLink(const OpenFile& file, Request& request) {
    std::vector<BYTE> block;
    if (const DWORD error = readReparseBlock(file, block)) return failWith(error);
    // The block is handed over whole or not at all: returned stays 0 when it does not fit.
    if (request.out.size() < block.size()) return failWith(ERROR_INSUFFICIENT_BUFFER);
    std::memcpy(request.out.data(), block.data(), block.size());
    request.returned = static_cast<DWORD>(block.size());
    return true;
}

bool controlFile(OpenFile& file, DWORD code, Request& request) {
    const auto result = [](DWORD error) { return error == 0 || failWith(error); };
    // Null for an open file that is no DiskFile; making and removing links is then refused, while
    // reading one is still tried.
    auto* disk = dynamic_cast<DiskFile*>(&file);
    switch (code) {
        case FSCTL_GET_REPARSE_POINT:
            return answerLink(file, request);
        case FSCTL_SET_REPARSE_POINT:
            return disk ? result(makeLink(*disk, request.in)) : failWith(ERROR_NOT_SUPPORTED);
        case FSCTL_DELETE_REPARSE_POINT:
            return disk ? result(unmakeLink(*disk)) : failWith(ERROR_NOT_SUPPORTED);
        case FSCTL_SET_SPARSE:
            return true;
        case FSCTL_SET_ZERO_DATA:
            return zeroData(file, request);
        case FSCTL_QUERY_ALLOCATED_RANGES:
            return listRanges(file, request);
        case FSCTL_SET_COMPRESSION:
            return failWith(ERROR_NOT_SUPPORTED);
        default:
            return failWith(ERROR_INVALID_FUNCTION);
    }
}

bool controlVolume(VolumeDevice& volume, DWORD code, Request& request) {
    std::uint64_t length = 0;
    switch (code) {
        case FSCTL_LOCK_VOLUME:
            return volume.lock();
        case FSCTL_UNLOCK_VOLUME:
            return volume.unlock();
        case IOCTL_VOLUME_ONLINE:
            return true;
        case IOCTL_DISK_GET_LENGTH_INFO:
            // The order matters: length counts only once volume.length() has succeeded, and after
            // its failure no answer is written.
            return volume.length(length) && request.answer(LARGE_INTEGER{static_cast<LONGLONG>(length)});
        case IOCTL_DISK_GET_PARTITION_INFO_EX: {
            PARTITION_INFORMATION_EX partition;
            if (!volume.length(length)) return false;
            partition.PartitionStyle = 2;
            partition.PartitionLength.QuadPart = static_cast<LONGLONG>(length);
            return request.answer(partition);
        }
        default:
            return failWith(ERROR_INVALID_FUNCTION);
    }
}

}  // namespace

BOOL DeviceIoControl(HANDLE device, DWORD code, const void* in, DWORD inSize, void* out, DWORD outSize,
                     DWORD* returned, OVERLAPPED*) {
    // A null buffer counts as empty whatever size comes with it, so the size checks on the Request
    // cover null too.
    Request request{{static_cast<const BYTE*>(in), in ? inSize : 0},
                    {static_cast<BYTE*>(out), out ? outSize : 0}};
    if (returned) *returned = 0;
    KernelObject* object = objectOf(device);
    if (!object) return FALSE;
    bool good = false;
    if (auto* file = dynamic_cast<OpenFile*>(object)) {
        good = controlFile(*file, code, request);
    } else if (auto* volume = dynamic_cast<VolumeDevice*>(object)) {
        good = controlVolume(*volume, code, request);
    } else {
        refuseHandle();
    }
    // Set after a failure too: with ERROR_MORE_DATA the caller learns how many bytes of the list
    // were written.
    if (returned) *returned = request.returned;
    return good;
}
