#include "storage/containers/part_sums.h"

#include <algorithm>

#include "platform/little_endian.h"
#include "storage/catalogue/facts.h"
#include "storage/containers/containers.h"

namespace zar {

void BlockSums::add(ByteView bytes) {
    while (!bytes.empty()) {
        const std::uint64_t left = checkedBlock - length % checkedBlock;
        const ByteView some =
            bytes.first(static_cast<std::size_t>(std::min<std::uint64_t>(left, bytes.size())));
        checksum = streamChecksum(some, checksum);
        length += some.size();
        if (some.size() == left) sums.push_back(checksum);
        bytes = bytes.subspan(some.size());
    }
}

std::vector<std::uint32_t> BlockSums::all() const {
    std::vector<std::uint32_t> whole = sums;
    if (length % checkedBlock != 0) whole.push_back(checksum);
    return whole;
}

void PartSums::addVerb(std::uint32_t size, std::uint32_t header) {
    if (runs.empty() || runs.back().size != size || runs.back().header != header)
        runs.push_back({0, size, header});
    ++runs.back().count;
}

std::vector<std::uint8_t> PartSums::pack() const {
    std::vector<std::uint8_t> packed;
    putNumber(packed, runs.size());
    for (const VerbRun& run : runs)
        for (const std::uint64_t number : {run.count, std::uint64_t{run.size}, std::uint64_t{run.header}})
            putNumber(packed, number);
    for (const std::uint32_t sum : sums)
        for (unsigned shift = 0; shift < 32; shift += 8)
            packed.push_back(static_cast<std::uint8_t>(sum >> shift));
    return packed;
}

bool PartSums::unpack(ByteView packed) {
    clear();
    std::uint64_t count = 0;
    if (!takeNumber(packed, count) || count > packed.size()) return false;
    for (; count > 0; --count) {
        std::uint64_t size = 0, header = 0;
        VerbRun& run = runs.emplace_back();
        if (!takeNumber(packed, run.count) || !takeNumber(packed, size) || !takeNumber(packed, header) ||
            header > size || size > UINT32_MAX)
            return false;
        run.size = static_cast<std::uint32_t>(size);
        run.header = static_cast<std::uint32_t>(header);
    }
    sums.reserve(packed.size() / 4);
    for (; packed.size() >= 4; packed = packed.subspan(4)) sums.push_back(littleEndian(packed.data()));
    return packed.empty();
}

}  // namespace zar
