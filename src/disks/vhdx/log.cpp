#include "disks/vhdx/log.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/codes.h"
#include "base/crc32.h"
#include "base/trace/trace.h"
#include "disks/vhdx/format.h"

namespace zar {
namespace {

using Sector = std::array<std::uint8_t, vhdx::logSector>;
constexpr std::uint32_t headSize = 64, descriptorSize = 32;
constexpr std::uint32_t longestLog = 256 << 20;  // hosts make one of a megabyte

}  // namespace

struct VhdxLog::Entry {
    std::uint64_t offset = 0;  // in the ring
    std::uint32_t length = 0;
    std::uint32_t tail = 0;
    std::uint64_t number = 0;
    std::uint32_t descriptors = 0;
    std::uint64_t flushedSize = 0, lastSize = 0;
};

bool VhdxLog::readEntry(const PlacedFile& file, std::uint64_t offset, const VhdxGuid& identity,
                        std::uint64_t& room, Entry& entry) const {
    Sector sector;
    if (file.read(place(offset), sector).failed()) return false;
    ByteReader reader(sector, ByteOrder::little);
    if (reader.u32() != vhdx::signature("loge")) return false;
    const std::uint32_t checksum = reader.u32();
    entry.offset = offset % length_;
    entry.length = reader.u32();
    entry.tail = reader.u32();
    entry.number = reader.u64();
    entry.descriptors = reader.u32();
    reader.skip(4);
    const VhdxGuid its = VhdxGuid::read(reader);
    entry.flushedSize = reader.u64();
    entry.lastSize = reader.u64();
    if (its != identity || entry.length == 0 || entry.length % vhdx::logSector || entry.length > length_ ||
        entry.tail % vhdx::logSector || entry.tail >= length_ || entry.number == 0 ||
        headSize + std::uint64_t{descriptorSize} * entry.descriptors > entry.length)
        return false;
    if (entry.length > room) {
        room = 0;
        return false;
    }
    room -= entry.length;

    std::fill_n(sector.begin() + 4, 4, std::uint8_t{0});
    std::uint32_t crc = crc32c(sector, ~0u);
    for (std::uint32_t at = vhdx::logSector; at < entry.length; at += vhdx::logSector) {
        if (file.read(place(offset + at), sector).failed()) return false;
        crc = crc32c(sector, crc);
    }
    return ~crc == checksum;
}

Rc VhdxLog::read(const PlacedFile& file, std::uint64_t at, std::uint32_t length, const VhdxGuid& identity) {
    if (at % vhdx::megabyte || at < vhdx::megabyte || length % vhdx::megabyte || length == 0 ||
        length > longestLog || at > file.size() || length > file.size() - at)
        return rc::ioFailure;
    at_ = at;
    length_ = length;

    // The entries that count follow each other without a gap, from the last one's oldest to itself.
    // Those of before may be there in part. All together are hardly longer than the log.
    std::uint64_t room = std::uint64_t{4} * length;
    std::vector<Entry> newest;
    for (std::uint64_t start = 0; start < length;) {
        std::vector<Entry> row;
        std::uint64_t next = start;
        for (Entry entry; next - start < length && readEntry(file, next, identity, room, entry);
             next += entry.length) {
            if (!row.empty() && entry.number != row.back().number + 1) break;
            row.push_back(entry);
        }
        if (!row.empty()) {
            const auto oldest = std::ranges::find(row, row.back().tail, &Entry::offset);
            if (oldest != row.end() && (newest.empty() || row.back().number > newest.back().number))
                newest.assign(oldest, row.end());
        }
        start = std::max(next, start + vhdx::logSector);
    }
    if (room == 0) return rc::ioFailure;
    if (newest.empty()) return {};
    if (newest.back().flushedSize > file.size()) return rc::ioFailure;
    fileSize_ = newest.back().lastSize;
    for (const Entry& entry : newest)
        if (const Rc rc = take(file, entry); rc.failed()) return rc;
    ZAR_TRACE(TR_HYPERV_GEN, "the log of a virtual disk has %llu entries with %llu changes\n", newest.size(),
              changes_.size());
    return {};
}

Rc VhdxLog::take(const PlacedFile& file, const Entry& entry) {
    Sector sector;
    std::uint64_t data =
        (headSize + std::uint64_t{descriptorSize} * entry.descriptors + vhdx::logSector - 1) /
        vhdx::logSector * vhdx::logSector;  // offset of the next sector with data
    for (std::uint32_t i = 0; i < entry.descriptors; ++i) {
        const std::uint64_t at = headSize + std::uint64_t{descriptorSize} * i;
        if (at % vhdx::logSector == 0 || i == 0)
            if (const Rc rc = file.read(place(entry.offset + at / vhdx::logSector * vhdx::logSector), sector);
                rc.failed())
                return rc;
        ByteReader reader(sector, ByteOrder::little);
        reader.moveTo(at % vhdx::logSector);
        const std::uint32_t kind = reader.u32();
        Change next;
        next.last = reader.u32();
        next.first = reader.u64();  // of zeros: their length
        const std::uint64_t offset = reader.u64(), number = reader.u64();
        const bool isZero = kind == vhdx::signature("zero");
        const std::uint64_t length = isZero ? next.first : vhdx::logSector;
        if (number != entry.number || (!isZero && kind != vhdx::signature("desc")) ||
            offset % vhdx::logSector || length % vhdx::logSector || offset + length < offset ||
            (!isZero && data >= entry.length))
            return rc::ioFailure;
        next.end = offset + length;
        if (!isZero) {
            next.source = place(entry.offset + data);
            data += vhdx::logSector;
        }
        if (length) change(offset, next);
    }
    return {};
}

void VhdxLog::change(std::uint64_t at, const Change& next) {
    auto old = changes_.lower_bound(at);
    if (old != changes_.begin() && std::prev(old)->second.end > at) --old;
    while (old != changes_.end() && old->first < next.end) {
        const auto [start, covered] = *old;
        old = changes_.erase(old);
        if (start < at) {
            changes_[start] = covered;
            changes_[start].end = at;
        }
        if (covered.end > next.end) changes_[next.end] = covered;
    }
    changes_[at] = next;
}

Rc VhdxLog::sectorOf(const PlacedFile& file, const Change& change, std::span<std::uint8_t> sector) const {
    if (const Rc rc = file.read(change.source, sector); rc.failed()) return rc;
    ByteWriter start(sector, ByteOrder::little), end(sector.last(4), ByteOrder::little);
    start.u64(change.first);  // in place of the sector's mark
    end.u32(change.last);
    return {};
}

Rc VhdxLog::apply(const PlacedFile& file, std::uint64_t at, std::span<std::uint8_t> bytes) const {
    const std::uint64_t end = at + bytes.size();
    auto next = changes_.upper_bound(at);
    if (next != changes_.begin()) --next;
    for (; next != changes_.end() && next->first < end; ++next) {
        const auto& [start, change] = *next;
        if (change.end <= at) continue;
        const std::uint64_t from = std::max(at, start), to = std::min(end, change.end);
        const auto room = bytes.subspan(from - at, to - from);
        if (!change.source) {
            std::ranges::fill(room, std::uint8_t{0});
            continue;
        }
        Sector sector;
        if (const Rc rc = sectorOf(file, change, sector); rc.failed()) return rc;
        std::copy_n(sector.begin() + static_cast<std::ptrdiff_t>(from - start), room.size(), room.begin());
    }
    return {};
}

Rc VhdxLog::takeIn(PlacedFile& file) const {
    const std::uint64_t before = file.size();  // behind that there are zeros anyway
    if (fileSize_ > file.size())
        if (const Rc rc = file.resize(fileSize_); rc.failed()) return rc;
    const std::vector<std::uint8_t> zeros(vhdx::megabyte);
    for (const auto& [start, change] : changes_) {
        Sector sector;
        if (change.source) {
            if (const Rc rc = sectorOf(file, change, sector); rc.failed()) return rc;
            if (const Rc rc = file.write(start, sector); rc.failed()) return rc;
            continue;
        }
        const std::uint64_t end = std::min(change.end, before);
        for (std::uint64_t at = start; at < end; at += zeros.size()) {
            const std::size_t count = std::min<std::uint64_t>(zeros.size(), end - at);
            if (const Rc rc = file.write(at, std::span(zeros).first(count)); rc.failed()) return rc;
        }
    }
    return file.sync();
}

}  // namespace zar
