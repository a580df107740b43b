/*
 * Reads and writes container files by position, and finds the descriptions in them from the end
 * towards the front. describedBytes lays facts and trailer out as one block, and DescriptionWalk
 * accepts such a block only when mark, bounds and checksum agree. From an accepted one next() goes
 * on at its dataStart; where none ends, it searches backwards for the mark. Failures on the way
 * are noted and do not stop the walk, so result() has to be asked once it is over.
 */
#include "storage/containers/container_file.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/win32_rc.h"
#include "platform/files/files.h"
#include "platform/volumes/device_control.h"
#include "session/codes.h"

namespace zar {
namespace {

Rc lastFailure() {
    return TransWin32RC(GetLastError(), u"containers");
}

OVERLAPPED placeAt(std::uint64_t position) {
    return {static_cast<DWORD>(position), static_cast<DWORD>(position >> 32)};
}

}  // namespace

Rc readAt(const FileHandle& file, std::uint64_t position, std::span<std::uint8_t> room) {
    bool isSecondTry = false;
    while (!room.empty()) {
        OVERLAPPED at = placeAt(position);
        // ReadFile counts in a DWORD, so a large room is filled in pieces of at most 1 GiB. A
        // short read only leads to another round.
        const DWORD wanted = static_cast<DWORD>(std::min<std::size_t>(room.size(), 1 << 30));
        DWORD done = 0;
        if (!ReadFile(file.get(), room.data(), wanted, &done, &at)) {
            // One failure is forgiven in the whole call, however many pieces it takes. Room and
            // position have not moved, so the next round asks for the same bytes.
            if (std::exchange(isSecondTry, true)) return lastFailure();
            continue;
        }
        if (done == 0) return rc::crcMismatch;
        room = room.subspan(done);
        position += done;
    }
    return {};
}

Rc writeAt(const FileHandle& file, std::uint64_t position, ByteView bytes) {
    while (!bytes.empty()) {
        OVERLAPPED at = placeAt(position);
        const DWORD wanted = static_cast<DWORD>(std::min<std::size_t>(bytes.size(), 1 << 30));
        DWORD done = 0;
        if (!WriteFile(file.get(), bytes.data(), wanted, &done, &at)) return lastFailure();
        // Success without progress would keep this loop going for ever.
        if (done == 0) return rc::diskFull;
        bytes = bytes.subspan(done);
        position += done;
    }
    return {};
}

Rc writeOn(const FileHandle& file, std::uint64_t position, ByteView bytes) {
    constexpr std::size_t page = 4096;
    static constexpr std::uint8_t zeros[page] = {};
    std::size_t written = 0;
    // Steps through the pages of the file, not of the buffer: at position 5000 the first whole
    // page begins 3192 bytes in, at 8192. The strict comparison leaves the last bytes to the final
    // write, which gives the file its full length.
    for (std::size_t at = (page - position % page) % page; at + page < bytes.size(); at += page) {
        if (std::memcmp(bytes.data() + at, zeros, page) != 0) continue;
        // Writes what has gathered since the last hole. Between two neighbouring pages of zeros
        // this piece is empty and nothing is written.
        const Rc rc = writeAt(file, position + written, bytes.subspan(written, at - written));
        if (rc.failed()) return rc;
        written = at + page;
    }
    return writeAt(file, position + written, bytes.subspan(written));
}

Rc cutAt(const FileHandle& file, std::uint64_t size) {
    // SetEndOfFile cuts where the file pointer stands, so the pointer has to be moved first.
    if (const Rc rc = psFileSeekEx(file, static_cast<std::int64_t>(size)); rc.failed()) return rc;
    return SetEndOfFile(file.get()) ? rc::success : lastFailure();
}

Rc sizeOf(const FileHandle& file, std::uint64_t& size) {
    LARGE_INTEGER found{};
    if (!GetFileSizeEx(file.get(), &found)) return lastFailure();
    size = static_cast<std::uint64_t>(found.QuadPart);
    return {};
}

bool freePart(const FileHandle& file, std::uint64_t start, std::uint64_t end) {
    // `end` is the first byte that is not freed.
    const FILE_ZERO_DATA_INFORMATION part{{static_cast<LONGLONG>(start)}, {static_cast<LONGLONG>(end)}};
    DWORD returned = 0;
    return DeviceIoControl(file.get(), FSCTL_SET_ZERO_DATA, &part, sizeof part, nullptr, 0, &returned,
                           nullptr);
}

// --- Descriptions ---

std::vector<std::uint8_t> describedBytes(const ContainerMark& mark, std::uint64_t number,
                                         std::uint64_t dataStart, std::uint64_t factsStart, ByteView facts) {
    std::vector<std::uint8_t> bytes(facts.size() + descriptionTrailer);
    ByteWriter writer(bytes);
    writer.put(facts);
    writer.u64(number);
    writer.u64(dataStart);
    writer.u64(factsStart);
    // Covers only what has been written up to here. With 100 bytes of facts that is 124 bytes,
    // then come 4 of checksum and 16 of mark, 144 together.
    writer.u32(crc32c(writer.written(), 0));
    writer.put(mark);
    return bytes;
}

DescriptionWalk::DescriptionWalk(const FileHandle& file, const ContainerMark& mark, std::uint64_t end,
                                 std::uint64_t from)
    : file_(file), mark_(mark), end_(end), from_(from) {
    std::uint64_t size = 0;
    // If the size can't be found it stays 0: the walk then finds nothing, and result() tells why.
    failure_.note(sizeOf(file, size));
    isCut_ = size < end;
    end_ = std::min(end, size);
}

bool DescriptionWalk::read(std::uint64_t position, std::span<std::uint8_t> room) {
    const Rc rc = readAt(file_, position, room);
    // A file that ends too early is an answer and not a failure; anything else may hide
    // descriptions and is noted.
    if (rc != rc::crcMismatch) failure_.note(rc);
    return rc.ok();
}

// Most of what lies around a bad place can be read.
void DescriptionWalk::readPages(std::uint64_t position, std::span<std::uint8_t> room) {
    constexpr std::size_t page = 4096;
    for (std::size_t at = 0; at < room.size(); at += page) {
        const std::span<std::uint8_t> part = room.subspan(at, std::min(page, room.size() - at));
        // Zeros stand in for an unreadable page, so that the search for the mark can go on around
        // it.
        if (!read(position + at, part)) std::ranges::fill(part, std::uint8_t{0});
    }
}

bool DescriptionWalk::endsAt(std::uint64_t end) {
    if (end < from_ + descriptionTrailer) return false;
    std::array<std::uint8_t, descriptionTrailer> trailer;
    const std::uint64_t start = end - trailer.size();
    if (!read(start, trailer)) return false;
    if (!std::ranges::equal(ByteView(trailer).last(mark_.size()), mark_)) return false;
    ByteReader reader(trailer);
    DescriptionPlace place;
    place.number = reader.u64();
    place.dataStart = reader.u64();
    place.factsStart = reader.u64();
    place.end = end;
    const std::uint32_t checksum = reader.u32();
    if (place.factsStart < from_) return false;
    // From here on the mark was found, so each early return leaves the damage noted. Only a
    // description that passes every check puts the earlier value back.
    const bool sawOthers = std::exchange(sawDamage_, true);
    if (place.factsStart > start || place.dataStart > place.factsStart) return false;
    // The bounds were checked first, so this holds at least the trailer. It overwrites the facts
    // of the description before, even if the checks below fail.
    bytes_.resize(static_cast<std::size_t>(end - place.factsStart));
    if (!read(place.factsStart, bytes_)) return false;
    if (crc32c(ByteView(bytes_).first(bytes_.size() - mark_.size() - sizeof(checksum)), 0) != checksum)
        return false;
    sawDamage_ = sawOthers;
    place_ = place;
    return true;
}

bool DescriptionWalk::next() {
    constexpr std::size_t window = 1 << 20;
    std::vector<std::uint8_t> room;
    while (end_ > from_) {
        if (endsAt(end_)) {
            // dataStart lies at least a trailer before the old end, so each step leads further to
            // the front.
            end_ = place_.dataStart;
            return true;
        }
        // Something else lies here, or damage: its mark shows the one before.
        if (room.empty()) room.resize(window);
        const std::uint64_t start = end_ - std::min<std::uint64_t>(end_ - from_, window);
        const std::span<std::uint8_t> part = std::span(room).first(static_cast<std::size_t>(end_ - start));
        if (!read(start, part)) readPages(start, part);
        // The last byte is left out, or the mark that endsAt has just refused would be found again
        // and the walk would stand still. Without a mark the next window reaches 16 bytes into
        // this one, for a mark that begins before `start`.
        const auto found = std::ranges::find_end(part.first(part.size() - 1), mark_);
        if (!found.empty())
            end_ = start + static_cast<std::uint64_t>(found.end() - part.begin());
        else if (start == from_)
            break;
        else
            end_ = start + mark_.size();  // it may lie across the edge
    }
    return false;
}

}  // namespace zar
