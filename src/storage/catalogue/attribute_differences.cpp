#include "storage/catalogue/attribute_differences.h"

#include <algorithm>
#include <optional>
#include <span>

#include "platform/time.h"
#include "storage/catalogue/facts.h"

namespace zar {
namespace {

constexpr std::uint64_t second = 10'000'000, quarter = 15 * 60 * second;
constexpr std::uint64_t latest = std::uint64_t{1} << 60;
constexpr std::int64_t furthestZone = 4 * 24;

struct Times {
    std::uint64_t created = 0, accessed = 0, modified = 0;
    std::uint16_t dosTime = 0, dosDate = 0;

    static Times of(ByteView attributes) {
        ByteReader reader(attributes.subspan(timesInAttributes));
        Times times;
        times.created = reader.u64();
        times.accessed = reader.u64();
        times.modified = reader.u64();
        times.dosTime = reader.u16();
        times.dosDate = reader.u16();
        return times;
    }
    void writeTo(std::span<std::uint8_t> attributes) const {
        ByteWriter writer(attributes.subspan(timesInAttributes));
        writer.u64(created);
        writer.u64(accessed);
        writer.u64(modified);
        writer.u16(dosTime);
        writer.u16(dosDate);
    }

    bool setDosTime(std::int64_t quartersAhead) {
        const std::uint64_t local = modified + static_cast<std::uint64_t>(quartersAhead) * quarter;
        const FILETIME time{static_cast<DWORD>(local), static_cast<DWORD>(local >> 32)};
        return FileTimeToDosDateTime(&time, &dosDate, &dosTime);
    }
};

// None when the one time does not tell the other.
std::optional<std::int64_t> quartersAhead(const Times& times) {
    FILETIME time;
    if (!DosDateTimeToFileTime(times.dosDate, times.dosTime, &time)) return std::nullopt;
    const std::uint64_t local = std::uint64_t{time.dwHighDateTime} << 32 | time.dwLowDateTime;
    const auto ahead = static_cast<std::int64_t>(local + furthestZone * quarter - times.modified);
    const std::int64_t quarters = ahead / static_cast<std::int64_t>(quarter) - furthestZone;
    Times again = times;
    const bool isTold = ahead >= 0 && quarters <= furthestZone && again.setDosTime(quarters) &&
                        again.dosTime == times.dosTime && again.dosDate == times.dosDate;
    return isTold ? std::optional(quarters) : std::nullopt;
}

// Of the sample, whose own time is one of the years in which most files were changed.
std::uint64_t wholeSeconds(std::uint64_t time) {
    return time - time % second;
}

void putModified(std::uint64_t modified, std::uint64_t base, std::vector<std::uint8_t>& packed) {
    const std::uint64_t since = modified - base;
    const bool isWhole = modified % second == 0;
    const std::uint64_t seconds = modified / second - base / second;
    putNumber(packed, isWhole ? folded(seconds) << 1 | 1 : folded(since) << 1);
}

std::uint64_t modifiedOf(std::uint64_t number, std::uint64_t base) {
    return base + unfolded(number >> 1) * (number & 1 ? second : 1);
}

void putOtherBytes(ByteView bytes, ByteView sample, std::vector<std::uint8_t>& packed) {
    constexpr std::size_t worthSkipping = 3;
    const auto differs = [&](std::size_t at) { return bytes[at] != sample[at]; };
    for (std::size_t done = 0, at = 0;; done = at) {
        while (at < bytes.size() && !differs(at)) ++at;
        if (at == bytes.size()) return;
        const std::size_t start = at;
        std::size_t end = at;  // behind the last one that differs
        for (; at < bytes.size() && at - end < worthSkipping; ++at)
            if (differs(at)) end = at + 1;
        at = end;
        putNumber(packed, start - done);
        putNumber(packed, end - start);
        packed.insert(packed.end(), bytes.begin() + static_cast<std::ptrdiff_t>(start),
                      bytes.begin() + static_cast<std::ptrdiff_t>(end));
    }
}

bool takeOtherBytes(ByteView packed, std::span<std::uint8_t> bytes) {
    while (!packed.empty()) {
        std::uint64_t same = 0, changed = 0;
        if (!takeNumber(packed, same) || !takeNumber(packed, changed)) return false;
        if (same > bytes.size() || changed > bytes.size() - same || changed > packed.size()) return false;
        bytes = bytes.subspan(static_cast<std::size_t>(same));
        const ByteView some = packed.first(static_cast<std::size_t>(changed));
        std::ranges::copy(some, bytes.begin());
        bytes = bytes.subspan(some.size());
        packed = packed.subspan(some.size());
    }
    return true;
}

}  // namespace

bool putAttributeDifferences(ByteView attributes, ByteView sample, std::vector<std::uint8_t>& packed) {
    if (attributes.size() != sample.size()) return false;
    const Times times = Times::of(attributes), known = Times::of(sample);
    const auto ahead = times.modified < latest ? quartersAhead(times) : std::nullopt;
    if (!ahead) return false;
    putNumber(packed, folded(times.created - times.modified));
    putNumber(packed, folded(times.accessed - times.modified));
    putModified(times.modified, wholeSeconds(known.modified), packed);
    putNumber(packed, folded(static_cast<std::uint64_t>(*ahead)));
    std::vector<std::uint8_t> others(attributes.begin(), attributes.end());
    known.writeTo(others);
    putOtherBytes(others, sample, packed);
    return true;
}

bool takeAttributeDifferences(ByteView packed, ByteView sample, std::vector<std::uint8_t>& attributes) {
    std::uint64_t created = 0, accessed = 0, modified = 0, ahead = 0;
    if (!takeNumber(packed, created) || !takeNumber(packed, accessed) || !takeNumber(packed, modified) ||
        !takeNumber(packed, ahead))
        return false;
    Times times;
    times.modified = modifiedOf(modified, wholeSeconds(Times::of(sample).modified));
    times.created = times.modified + unfolded(created);
    times.accessed = times.modified + unfolded(accessed);
    const auto quarters = static_cast<std::int64_t>(unfolded(ahead));
    if (times.modified >= latest || quarters < -furthestZone || quarters > furthestZone) return false;
    attributes.assign(sample.begin(), sample.end());
    if (!takeOtherBytes(packed, attributes) || !times.setDosTime(quarters)) return false;
    times.writeTo(attributes);
    return true;
}

}  // namespace zar
