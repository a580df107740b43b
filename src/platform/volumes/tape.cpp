#include "platform/volumes/tape.h"

#include <fcntl.h>

#include <array>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/little_endian.h"
#include "platform/names/path_map.h"
#include "platform/processes/handles.h"

namespace zar {
namespace {

constexpr DWORD largestBlock = 1 << 20;

class TapeFile final : public StreamObject {
public:
    explicit TapeFile(Descriptor file) : file_(std::move(file)) {}

    bool read(std::span<BYTE> room, DWORD& count) override {
        count = 0;
        std::uint32_t size = 0, again = 0;
        if (!readLength(at_, size)) return false;
        const std::uint64_t block = at_ + sizeof size;
        if (size == 0) {
            at_ = block;
            return failWith(ERROR_FILEMARK_DETECTED);
        }
        const std::uint64_t end = block + size + size % 2;
        if (size > largestBlock || !readLength(end, again) || again != size)
            return failWith(ERROR_READ_FAULT);
        at_ = end + sizeof size;
        if (size > room.size()) return failWith(ERROR_MORE_DATA);
        return file_.read(room.first(size), count, &block);
    }
    bool write(std::span<const BYTE>, DWORD& count) override {
        count = 0;
        return failWith(ERROR_WRITE_PROTECT);
    }
    void rewind() { at_ = 0; }

private:
    bool readLength(std::uint64_t at, std::uint32_t& length) const {
        std::array<BYTE, sizeof length> bytes;
        DWORD got = 0;
        if (!file_.read(bytes, got, &at)) return false;
        if (got < bytes.size()) return failWith(ERROR_NO_DATA);
        length = littleEndian(bytes.data());
        return true;
    }

    Descriptor file_;
    std::uint64_t at_ = 0;
};

}  // namespace

HANDLE openTape(const char16_t* name) {
    Descriptor file(::open(LinuxPath(name).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    std::uint64_t size = 0;
    if (!file.open() || !file.size(size)) {
        failWithErrno();
        return INVALID_HANDLE_VALUE;
    }
    if (size == 0) {
        failWith(ERROR_NO_MEDIA_IN_DRIVE);
        return INVALID_HANDLE_VALUE;
    }
    const HANDLE tape = openHandle(std::make_shared<TapeFile>(std::move(file)));
    return tape ? tape : INVALID_HANDLE_VALUE;
}

DWORD rewindTape(HANDLE tape) {
    TapeFile* const file = objectOf<TapeFile>(tape);
    if (!file) return GetLastError();
    file->rewind();
    return 0;
}

DWORD largestTapeBlock(HANDLE tape, DWORD& size) {
    if (!objectOf<TapeFile>(tape)) return GetLastError();
    size = largestBlock;
    return 0;
}

}  // namespace zar
