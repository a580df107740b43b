/*
 * Reads a tape block by block, from a drive through the kernel's driver or from a file that stands
 * in for one. open() has to come first: it tells the two apart by the kind of file, and read() and
 * rewind() go by that. In a file the position is kept here, while a drive keeps its own.
 */
#include "platform/volumes/tape.h"

#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mtio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <utility>

#include "platform/errors.h"
#include "platform/little_endian.h"
#include "platform/names/path_map.h"

namespace zar {

bool Tape::open(const char16_t* name) {
    // O_NONBLOCK lets a drive without a tape be opened at once; openDrive() then asks whether one
    // is in.
    file_ = Descriptor(::open(LinuxPath(name).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    std::uint64_t size = 0;
    struct stat facts;
    if (!file_.open() || fstat(file_.number(), &facts) != 0) return failWithErrno();
    isDrive_ = S_ISCHR(facts.st_mode);
    if (isDrive_) return openDrive();
    if (!file_.size(size)) return failWithErrno();
    return size != 0 || failWith(ERROR_NO_MEDIA_IN_DRIVE);
}

// Its blocks may have any length from then on.
bool Tape::openDrive() {
    mtget status{};
    if (ioctl(file_.number(), MTIOCGET, &status) != 0 || !GMT_ONLINE(status.mt_gstat))
        return failWith(ERROR_NO_MEDIA_IN_DRIVE);
    const mtop anyLength{MTSETBLK, 0};
    if (ioctl(file_.number(), MTIOCTOP, &anyLength) != 0) return failWithErrno();
    return rewind();
}

bool Tape::rewind() {
    at_ = 0;
    wasMark_ = false;
    const mtop toStart{MTREW, 1};
    return !isDrive_ || ioctl(file_.number(), MTIOCTOP, &toStart) == 0 || failWithErrno();
}

// A mark is read as nothing; behind the last one nothing comes again.
bool Tape::readFromDrive(std::span<BYTE> room, DWORD& count) {
    ssize_t got = 0;
    do got = ::read(file_.number(), room.data(), room.size());
    while (got < 0 && errno == EINTR);
    if (got > 0) {
        wasMark_ = false;
        count = static_cast<DWORD>(got);
        return true;
    }
    // The first empty read is a mark, a second one right behind it the end. The flag stays set, so
    // further empty reads also give ERROR_NO_DATA until a block or rewind() clears it.
    if (got == 0) return failWith(std::exchange(wasMark_, true) ? ERROR_NO_DATA : ERROR_FILEMARK_DETECTED);
    switch (errno) {
        case ENOMEM:  // so the driver says that the block is longer
        case EOVERFLOW:
            return failWith(ERROR_MORE_DATA);
        case ENOMEDIUM:
            return failWith(ERROR_NO_MEDIA_IN_DRIVE);
        case ENOSPC:
            return failWith(ERROR_NO_DATA);
        default:
            return failWithErrno();
    }
}

bool Tape::read(std::span<BYTE> room, DWORD& count) {
    count = 0;
    if (isDrive_) return readFromDrive(room, count);
    std::uint32_t size = 0, again = 0;
    if (!readLength(at_, size)) return false;
    const std::uint64_t block = at_ + sizeof size;
    if (size == 0) {
        at_ = block;
        return failWith(ERROR_FILEMARK_DETECTED);
    }
    // A block of 5 bytes at 0 has its data at 4, a filling byte at 9 and the second length at 10;
    // the next block starts at 14.
    const std::uint64_t end = block + size + size % 2;
    // The position stays where it was, so another read meets the same block again. A second length
    // that is cut off also ends as ERROR_READ_FAULT, which replaces the error from readLength().
    if (size > largestBlock || !readLength(end, again) || again != size) return failWith(ERROR_READ_FAULT);
    // Moved on before the room is checked: a block that is too long is passed over, and the next
    // read brings the one behind it.
    at_ = end + sizeof size;
    if (size > room.size()) return failWith(ERROR_MORE_DATA);
    return file_.read(room.first(size), count, &block);
}

bool Tape::readLength(std::uint64_t at, std::uint32_t& length) const {
    std::array<BYTE, sizeof length> bytes;
    DWORD got = 0;
    if (!file_.read(bytes, got, &at)) return false;
    if (got < bytes.size()) return failWith(ERROR_NO_DATA);
    length = littleEndian(bytes.data());
    return true;
}

}  // namespace zar
