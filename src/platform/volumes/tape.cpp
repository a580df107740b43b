#include "platform/volumes/tape.h"

#include <fcntl.h>

#include <array>

#include "platform/errors.h"
#include "platform/little_endian.h"
#include "platform/names/path_map.h"

namespace zar {

bool Tape::open(const char16_t* name) {
    file_ = Descriptor(::open(LinuxPath(name).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    std::uint64_t size = 0;
    if (!file_.open() || !file_.size(size)) return failWithErrno();
    return size != 0 || failWith(ERROR_NO_MEDIA_IN_DRIVE);
}

bool Tape::read(std::span<BYTE> room, DWORD& count) {
    count = 0;
    std::uint32_t size = 0, again = 0;
    if (!readLength(at_, size)) return false;
    const std::uint64_t block = at_ + sizeof size;
    if (size == 0) {
        at_ = block;
        return failWith(ERROR_FILEMARK_DETECTED);
    }
    const std::uint64_t end = block + size + size % 2;
    if (size > largestBlock || !readLength(end, again) || again != size) return failWith(ERROR_READ_FAULT);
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
