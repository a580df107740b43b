/*
 * Turns the used ranges of a volume into a stream of a head and records, and writes such a stream
 * back. The reader loads one window at a time, cuts it into runs of zeros and of data, and queues
 * pieces that point into its own buffers until a caller has copied them out. The writer gathers
 * bytes until a head or a whole record is there, checks it and puts it in place. It needs begin,
 * then write in stream order, then end, which alone writes what belongs at the beginning of the
 * volume.
 */
#include "image/plugin/volume_stream.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "platform/errors.h"

namespace zar {
namespace {

// Head and records are copied as raw memory, so the machine's byte order and the layout of the
// structs are the format itself.
static_assert(std::endian::native == std::endian::little);
static_assert(sizeof(VolumeStreamHead) == 24 && sizeof(ImageRecord) == 16);

// This is also the longest data record that the writer takes and the size of the beginning that it
// holds back.
constexpr std::uint64_t windowSize = 1 << 20;
constexpr std::size_t unit = 1 << 16;  // zeros are looked for in pieces of this size
constexpr int windowsAtOnce = 64;      // zeros take no room: a caller would hear of nothing for terabytes
constexpr char magic[] = {'Z', 'A', 'R', 'I', 'M', 'A', 'G', 'E'};
constexpr DWORD damaged = 13;

std::span<const BYTE> bytesOf(const auto& value) {
    return {reinterpret_cast<const BYTE*>(&value), sizeof value};
}

bool isZero(std::span<const BYTE> bytes) {
    // If the first byte is 0 and each byte equals the next, all are 0. The span must not be empty.
    return bytes[0] == 0 && std::memcmp(bytes.data(), bytes.data() + 1, bytes.size() - 1) == 0;
}

}  // namespace

// --- From the volume ---

DeviceReader::DeviceReader(const RawVolume& volume, std::vector<ByteRange> used)
    : volume_(volume), used_(std::move(used)), window_(windowSize) {
    for (const ByteRange& range : used_) usedBytes_ += range.length;
    // A window has at most 16 units and so at most 16 records. Growing the vector would leave the
    // pieces pointing to freed memory.
    records_.reserve(windowSize / unit + 2);  // pieces point into it
    begin();
}

void DeviceReader::begin() {
    range_ = piece_ = 0;
    at_ = used_.empty() ? 0 : used_.front().start;
    ended_ = false;
    records_.clear();
    head_ = {.magic = {}, .version = 1, .reserved = 0, .volumeSize = volume_.size()};
    std::ranges::copy(magic, head_.magic);
    // This piece points into the object itself, so a reader must stay where it is once it has
    // begun.
    pieces_ = {bytesOf(head_)};
}

DWORD DeviceReader::read(std::span<BYTE> room, std::size_t& count) {
    count = 0;
    int windows = 0;
    while (count < room.size()) {
        if (piece_ == pieces_.size()) {
            // Windows are counted once there is something to hand out, so 0 bytes mean the end and
            // nothing else. A stream that starts with zeros gives 24 bytes of head and 64 records
            // of 16, or 1048 bytes, and then returns.
            if (ended_ || (count > 0 && windows++ >= windowsAtOnce)) return 0;
            if (const DWORD error = readWindow()) return error;
            continue;
        }
        std::span<const BYTE>& piece = pieces_[piece_];
        const std::size_t size = std::min(piece.size(), room.size() - count);
        std::memcpy(room.data() + count, piece.data(), size);
        count += size;
        // The piece is shortened in place, so the next call goes on in the middle of it.
        piece = piece.subspan(size);
        if (piece.empty()) ++piece_;
    }
    return 0;
}

// The next piece of a used range, up to a border that is fixed on the volume.
DWORD DeviceReader::readWindow() {
    pieces_.clear();
    records_.clear();
    piece_ = 0;
    if (range_ == used_.size()) {
        ended_ = true;
        add({volume_.size(), 0, ImageRecord::Kind::end});
        return 0;
    }
    const ByteRange& range = used_[range_];
    // Borders are multiples of 1 MiB on the volume, not in the range: one from 1.5 to 3.25 MiB is
    // read as 1.5 to 2, 2 to 3 and 3 to 3.25.
    const std::uint64_t border = std::min(range.end(), (at_ / windowSize + 1) * windowSize);
    const std::span<BYTE> window = std::span(window_).first(border - at_);
    if (const DWORD error = volume_.read(at_, window)) return error;
    constexpr std::uint64_t ahead = 4 * windowSize;
    if (border < range.end()) volume_.announce({border, std::min(ahead, range.end() - border)});
    if (border == range.end() && range_ + 1 < used_.size())
        volume_.announce({used_[range_ + 1].start, std::min(ahead, used_[range_ + 1].length)});

    for (std::size_t from = 0; from < window.size();) {
        const auto next = [&](std::size_t place) {
            // Gives the next 64 KiB border of the volume, as a place in the window. With at_ at
            // 100 KiB, place 0 leads to 128 KiB, which is 28 KiB into the window.
            return std::min<std::size_t>(window.size(), (at_ + place) / unit * unit + unit - at_);
        };
        std::size_t to = next(from);
        // Neighbouring units of the same kind become one record, so data, zeros, zeros, data make
        // three.
        const bool zeros = isZero(window.subspan(from, to - from));
        while (to < window.size() && isZero(window.subspan(to, next(to) - to)) == zeros) to = next(to);
        const ImageRecord record{at_ + from, static_cast<std::uint32_t>(to - from),
                                 zeros ? ImageRecord::Kind::zeros : ImageRecord::Kind::data};
        add(record, zeros ? std::span<const BYTE>() : window.subspan(from, to - from));
        from = to;
    }
    at_ = border;
    if (at_ == range.end() && ++range_ < used_.size()) at_ = used_[range_].start;
    return 0;
}

void DeviceReader::add(const ImageRecord& record, std::span<const BYTE> data) {
    records_.push_back(record);
    // The record goes out before its data, and the span needs the record to be in its final place.
    pieces_.push_back(bytesOf(records_.back()));
    if (!data.empty()) pieces_.push_back(data);
}

// --- Onto a volume ---

DWORD VolumeWriter::begin() {
    collected_.clear();
    beginning_.clear();
    wanted_ = sizeof(VolumeStreamHead);
    hasHead_ = ended_ = false;
    done_ = 0;
    // Until the end puts the real beginning there, these zeros stand in its place.
    return volume_.zero({0, std::min(windowSize, volume_.size())});
}

DWORD VolumeWriter::write(std::span<const BYTE> bytes) {
    while (!bytes.empty()) {
        // Nothing may follow the end record.
        if (ended_) return damaged;
        const std::size_t size = std::min(bytes.size(), wanted_ - collected_.size());
        collected_.insert(collected_.end(), bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(size));
        bytes = bytes.subspan(size);
        // An unfinished head or record stays collected for the next call.
        if (collected_.size() < wanted_) return 0;

        if (!hasHead_) {
            VolumeStreamHead head;
            std::memcpy(&head, collected_.data(), sizeof head);
            if (!std::ranges::equal(head.magic, magic) || head.version != 1) return damaged;
            if (head.volumeSize > volume_.size()) return ERROR_DISK_FULL;
            volumeSize_ = head.volumeSize;
            hasHead_ = true;
        } else {
            ImageRecord record;
            std::memcpy(&record, collected_.data(), sizeof record);
            // A data record passes here twice: first with its 16 bytes, when wanted_ grows by the
            // length, then whole, when it goes on to take. A length of 0 would not let wanted_
            // grow, and the loop would never get on.
            if (wanted_ == sizeof record && record.kind == ImageRecord::Kind::data && record.length != 0) {
                if (record.length > windowSize) return damaged;
                wanted_ += record.length;
                continue;
            }
            if (const DWORD error = take(record)) return error;
        }
        collected_.clear();
        wanted_ = sizeof(ImageRecord);
    }
    return 0;
}

DWORD VolumeWriter::take(const ImageRecord& record) {
    // Offsets must ascend without overlap. The offset is compared with the size first, so that the
    // subtraction cannot wrap.
    if (record.offset < done_ || record.offset > volumeSize_ || record.length > volumeSize_ - record.offset)
        return damaged;
    done_ = record.offset + record.length;
    const std::span<const BYTE> data = std::span<const BYTE>(collected_).subspan(sizeof record);
    switch (record.kind) {
        case ImageRecord::Kind::data:
            if (record.offset >= windowSize) return volume_.write(record.offset, data);
            // The bytes are copied, since collected_ is emptied for the next record.
            beginning_.push_back({record.offset, {data.begin(), data.end()}});
            return 0;
        case ImageRecord::Kind::zeros:
            // The beginning is zeroed already.
            return record.offset >= windowSize ? volume_.zero({record.offset, record.length}) : 0;
        case ImageRecord::Kind::end:
            ended_ = true;
            return 0;
    }
    return damaged;
}

DWORD VolumeWriter::end() {
    if (!ended_) return damaged;
    // All the rest has to be synced before the beginning is written, or a volume could look whole
    // without being so.
    if (const DWORD error = volume_.sync()) return error;
    for (const Held& held : beginning_)
        if (const DWORD error = volume_.write(held.offset, held.bytes)) return error;
    return volume_.finish();
}

}  // namespace zar
