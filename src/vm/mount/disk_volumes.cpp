#include "vm/mount/disk_volumes.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <set>

#include "base/crc32.h"
#include "base/text/format.h"
#include "platform/little_endian.h"
#include "platform/text/text.h"
#include "vm/mount/logical_volumes.h"

namespace zar {
namespace {

constexpr std::uint64_t sector = 512;
constexpr std::size_t mostPartitions = 1024;
// Types of partitions without a file system of their own.
struct PartitionKind {
    std::string_view type;  // "42" in the older table
    std::string_view kind;
};
constexpr PartitionKind partitionKinds[] = {
    {"42", volumeKind::dynamic},
    {"af9b60a0-1431-4f62-bc68-3311714a69ad", volumeKind::dynamic},
    {"41", volumeKind::boot},
    {"9e1a2d38-c612-4316-aa26-8b49521e5a8b", volumeKind::boot},
    {"21686148-6449-6e6f-744e-656564454649", volumeKind::boot},
    {"e3c9e316-0b5c-4db8-817d-f92df00215ae", volumeKind::boot},  // room that Windows keeps for itself
};
std::string_view kindOf(std::string_view type) {
    const auto* const known = std::ranges::find(partitionKinds, type, &PartitionKind::type);
    return known == std::end(partitionKinds) ? std::string_view() : known->kind;
}

using Sector = std::array<std::uint8_t, sector>;

// "c12a7328-f81f-11d2-ba4b-00a0c93ec93b": its first three numbers have their low byte first.
std::string guidText(const std::uint8_t* guid) {
    constexpr std::array order = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};
    std::string text;
    for (std::size_t i = 0; i < order.size(); ++i) {
        if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
        text += formatNarrow("%02x", unsigned{guid[order[i]]});
    }
    return text;
}

// Up to 36 letters, without those that would end a line.
std::string labelText(const std::uint8_t* letters) {
    std::u16string text;
    for (int i = 0; i < 36; ++i)
        if (const auto c = static_cast<char16_t>(letters[2 * i] | letters[2 * i + 1] << 8); c == 0)
            break;
        else if (c >= u' ')
            text += c;
    return toUtf8(text);
}

class PartitionReader {
public:
    PartitionReader(const ReadableDisk& disk, std::size_t index) : disk_(disk), index_(index) {}

    std::vector<DiskVolume> read() {
        Sector first{};
        if (disk_.read(0, first) && first[510] == 0x55 && first[511] == 0xAA) {
            bool isGpt = false;  // other entries may stand beside that one
            for (unsigned i = 0; i < 4; ++i) isGpt |= Entry(first, i).type == 0xEE;
            if (!isGpt)
                readMbr(first);
            else if (!readGpt(Must::beWhole))
                readGpt(Must::begin);
        }
        if (volumes_.empty()) add(0, disk_.size, 0, {}, {});  // a file system without partitions
        return std::move(volumes_);
    }

private:
    enum class Must : bool { begin, beWhole };

    void add(std::uint64_t at, std::uint64_t size, unsigned number, std::string id, std::string_view kind,
             std::string label = {}) {
        if (size == 0 || at >= disk_.size || size > disk_.size - at) return;
        std::string name = formatNarrow("disk%u", disk_.number);
        if (number) name += formatNarrow("p%u", number);
        volumes_.push_back({std::move(name), std::move(id), {{index_, at, size}}, kind, std::move(label)});
    }

    // The first table, or its copy at the end.
    bool readGpt(Must must) {
        for (const std::uint64_t block : {512, 4096})
            if (readGpt(block, block, must)) return true;
        for (const std::uint64_t block : {512, 4096})
            if (disk_.size >= block && readGpt(disk_.size / block * block - block, block, must)) return true;
        return false;
    }

    bool readGpt(std::uint64_t at, std::uint64_t block, Must must) {
        Sector header{};
        constexpr std::string_view mark = "EFI PART";
        if (!disk_.read(at, header) || !std::equal(mark.begin(), mark.end(), header.begin())) return false;
        const std::uint64_t entries = littleEndian<std::uint64_t>(&header[72]);
        const std::uint32_t count = littleEndian(&header[80]), size = littleEndian(&header[84]);
        if (count > mostPartitions || size < 128 || size > 4096 || entries > disk_.size / block) return false;
        std::vector<std::uint8_t> table(std::size_t{count} * size);
        if (!disk_.read(entries * block, table)) return false;
        if (must == Must::beWhole && !isWhole(header, table)) return false;
        for (std::uint32_t i = 0; i < count; ++i) {
            const std::uint8_t* const entry = &table[std::size_t{i} * size];
            const std::uint64_t start = littleEndian<std::uint64_t>(entry + 32),
                                last = littleEndian<std::uint64_t>(entry + 40);
            if (std::all_of(entry, entry + 16, [](std::uint8_t byte) { return byte == 0; })) continue;
            if (last < start || last > disk_.size / block) continue;
            add(start * block, (last - start + 1) * block, i + 1, guidText(entry + 16),
                kindOf(guidText(entry)), labelText(entry + 56));
        }
        return true;
    }

    static bool isWhole(Sector header, std::span<const std::uint8_t> table) {
        const std::uint32_t length = littleEndian(&header[12]), ownSum = littleEndian(&header[16]),
                            sumOfTable = littleEndian(&header[88]);
        std::fill_n(&header[16], 4, std::uint8_t{0});
        return length >= 92 && length <= header.size() &&
               ~clmCalcCRC32(std::span(header).first(length), ~0u) == ownSum &&
               ~clmCalcCRC32(table, ~0u) == sumOfTable;
    }

    void readMbr(const Sector& table) {
        const std::uint32_t signature = littleEndian(&table[440]);
        const auto idOf = [&](unsigned number) { return formatNarrow("%08x-%02x", signature, number); };
        // The boot sector of a file system ends with the same mark.
        for (int i = 0; i < 4; ++i)
            if (table[446 + 16 * i] & 0x7F) return;
        std::uint64_t extended = 0;
        for (unsigned i = 0; i < 4; ++i) {
            const Entry entry(table, i);
            if (entry.isExtended())
                extended = entry.start;
            else if (entry.type)
                add(entry.start * sector, entry.count * sector, i + 1, idOf(i + 1),
                    kindOf(formatNarrow("%02x", unsigned{entry.type})));
        }
        // Each logical partition has a table of its own, which leads to the next, wherever that lies. One
        // that was deleted may have left its table, and no number.
        unsigned number = 5;
        std::set<std::uint64_t> seen;
        for (std::uint64_t at = extended; at && seen.size() < mostPartitions;) {
            Sector own{};
            if (!seen.insert(at).second || at >= disk_.size / sector || !disk_.read(at * sector, own) ||
                own[510] != 0x55 || own[511] != 0xAA)
                return;
            std::uint64_t next = 0;
            for (const Entry entry : {Entry(own, 0), Entry(own, 1)})
                if (entry.isExtended()) {
                    if (next == 0) next = extended + entry.start;
                } else if (entry.type && entry.count) {
                    add((at + entry.start) * sector, entry.count * sector, number, idOf(number), {});
                    ++number;
                }
            at = next;
        }
    }

    struct Entry {
        Entry(const Sector& table, unsigned index)
            : type(table[446 + 16 * index + 4]),
              start(littleEndian(&table[446 + 16 * index + 8])),
              count(littleEndian(&table[446 + 16 * index + 12])) {}
        bool isExtended() const { return type == 0x05 || type == 0x0F || type == 0x85; }

        std::uint8_t type;
        std::uint64_t start, count;
    };

    const ReadableDisk& disk_;
    const std::size_t index_;
    std::vector<DiskVolume> volumes_;
};

}  // namespace

std::vector<DiskVolume> findVolumes(std::span<const ReadableDisk> disks) {
    std::vector<DiskVolume> places, found;
    for (std::size_t i = 0; i < disks.size(); ++i)
        for (DiskVolume& volume : PartitionReader(disks[i], i).read()) places.push_back(std::move(volume));
    std::vector<bool> isMember;
    std::vector<DiskVolume> logical = findLogicalVolumes(disks, places, isMember);
    for (std::size_t i = 0; i < places.size(); ++i)
        if (!isMember[i]) found.push_back(std::move(places[i]));
    std::ranges::move(logical, std::back_inserter(found));
    return found;
}

}  // namespace zar
