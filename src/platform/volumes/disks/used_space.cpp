/*
 * Asks a mounted file system which bytes of its device it uses, and where the data of one file
 * lies. A btrfs lists its extents by logical address, and Chunks turns these into places on the
 * device; for others the free records of the kernel's map are taken out of the whole device, and
 * the rest counts as used. usedSpace has waiting data written first, collects the ranges and lets
 * joinRanges sort and merge them. filePieces needs Chunks as well, since on btrfs the kernel
 * reports logical addresses for a file too.
 */
#include "platform/volumes/disks/used_space.h"

#include <fcntl.h>
#include <linux/fiemap.h>
#include <linux/fs.h>
#include <linux/fsmap.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <map>
#include <memory>

#include "platform/errors.h"
#include "platform/files/descriptor.h"
#include "platform/machine.h"
#include "platform/volumes/disks/block_device.h"
#include "platform/volumes/disks/btrfs_tree.h"

namespace zar {
namespace {

constexpr std::uint64_t MiB = 1 << 20;
constexpr unsigned long btrfsMagic = 0x9123683E;

// Where the logical addresses of a btrfs on one device lie. Some things lie there twice.
class Chunks {
public:
    // Has to succeed before `places` is asked. On a single device the offset of each stripe is a
    // place on that very device; with several it could belong to another one, so these are
    // refused.
    DWORD read(int descriptor) {
        btrfs_ioctl_fs_info_args facts = {};
        if (ioctl(descriptor, BTRFS_IOC_FS_INFO, &facts) != 0) return errorFromErrno(errno);
        if (facts.num_devices != 1) return ERROR_NOT_SUPPORTED;
        const bool good =
            forEachItem(descriptor, {BTRFS_CHUNK_TREE_OBJECTID, BTRFS_CHUNK_ITEM_KEY, BTRFS_CHUNK_ITEM_KEY},
                        [&](const BtrfsItem& item) {
                            btrfs_chunk chunk;
                            if (!item.read(chunk)) return;
                            Chunk& made = chunks_[item.offset];
                            made.length = chunk.length;
                            for (std::size_t i = 0; i < chunk.num_stripes; ++i) {
                                btrfs_stripe stripe;
                                if (item.read(stripe, offsetof(btrfs_chunk, stripe) + i * sizeof stripe))
                                    made.places.push_back(stripe.offset);
                            }
                        });
        return good ? 0 : errorFromErrno(errno);
    }

    void places(std::uint64_t logical, std::uint64_t length, auto take) const {
        // The last chunk that starts at or before the address is the only one that can hold it.
        // With a chunk at 1000 of length 500 and places 5000 and 9000, address 1200 with length
        // 400 gives {5200, 300} and {9200, 300}: the length is cut at the chunk's end. An address
        // in no chunk gives nothing.
        auto chunk = chunks_.upper_bound(logical);
        if (chunk == chunks_.begin()) return;
        --chunk;
        const std::uint64_t inside = logical - chunk->first;
        if (inside >= chunk->second.length) return;
        for (const std::uint64_t place : chunk->second.places)
            take(ByteRange{place + inside, std::min(length, chunk->second.length - inside)});
    }

private:
    struct Chunk {
        std::uint64_t length = 0;
        std::vector<std::uint64_t> places;
    };
    std::map<std::uint64_t, Chunk> chunks_;
};

// The copies of the super block are listed whatever the size of the device, so a range may lie
// behind its end.
DWORD usedByBtrfs(int descriptor, std::vector<ByteRange>& used) {
    Chunks chunks;
    if (const DWORD error = chunks.read(descriptor)) return error;
    // What nobody allocates: the beginning, where a boot loader may be, and the copies of the super block.
    used = {{0, MiB}, {64 * MiB, 4096}, {256 * 1024 * MiB, 4096}};
    btrfs_ioctl_fs_info_args facts = {};
    ioctl(descriptor, BTRFS_IOC_FS_INFO, &facts);
    const bool good =
        forEachItem(descriptor, {BTRFS_EXTENT_TREE_OBJECTID, BTRFS_EXTENT_ITEM_KEY, BTRFS_METADATA_ITEM_KEY},
                    [&](const BtrfsItem& item) {
                        // The key of a metadata item holds a tree level where that of an extent
                        // item holds the length, so the length of a node comes from the file
                        // system's facts.
                        const bool node = item.type == BTRFS_METADATA_ITEM_KEY;
                        chunks.places(item.objectId, node ? facts.nodesize : item.offset,
                                      [&](const ByteRange& place) { used.push_back(place); });
                    });
    return good ? 0 : errorFromErrno(errno);
}

std::uint64_t deviceSize(int descriptor) {
    struct stat facts;
    std::string blocks;
    if (fstat(descriptor, &facts) != 0) return 0;
    // The kernel counts in units of 512 bytes here, whatever the sectors of the device: "2048" is
    // 1 MiB.
    return readWholeFile(entryOfDevice(facts.st_dev) + "/size", blocks) == 0 ? std::stoull(blocks) * 512 : 0;
}

// Only what is called free can be trusted: ext4 leaves out some of what is used.
DWORD usedByMap(int descriptor, std::vector<ByteRange>& used) {
    const std::uint64_t size = deviceSize(descriptor);
    if (size == 0) return ERROR_NOT_SUPPORTED;
    constexpr std::size_t records = 4096;
    const std::unique_ptr<fsmap_head, decltype(&std::free)> map(
        static_cast<fsmap_head*>(std::calloc(1, fsmap_sizeof(records))), &std::free);
    if (!map) return ERROR_NOT_ENOUGH_MEMORY;
    map->fmh_count = records;
    // The highest key there can be, while calloc left the lowest at zero: together they ask for
    // the whole map.
    fsmap& last = map->fmh_keys[1];
    last.fmr_device = last.fmr_flags = ~0u;
    last.fmr_physical = last.fmr_owner = last.fmr_offset = ~std::uint64_t{0};
    std::uint32_t device = 0;  // a log may have one of its own
    std::uint64_t at = 0;
    // `at` is the end of the last free record. Free records {100, 50} and {400, 100} on a device
    // of 1000 bytes give the used ranges {0, 100}, {150, 250} and {500, 500}.
    const auto isUsedTo = [&](std::uint64_t end) {
        if (end > at) used.push_back({at, end - at});
    };
    while (true) {
        if (ioctl(descriptor, FS_IOC_GETFSMAP, map.get()) != 0)
            return errno == ENOTTY || errno == EOPNOTSUPP ? ERROR_NOT_SUPPORTED : errorFromErrno(errno);
        for (std::uint32_t i = 0; i < map->fmh_entries; ++i) {
            const fsmap& one = map->fmh_recs[i];
            // The first record decides which device is meant. Free space of another one would cut
            // holes at addresses that mean something else here.
            if (device == 0) device = one.fmr_device;
            const bool free = one.fmr_flags & FMR_OF_SPECIAL_OWNER && one.fmr_owner == FMR_OWN_FREE;
            if (!free || one.fmr_device != device) continue;
            isUsedTo(one.fmr_physical);
            at = std::max<std::uint64_t>(at, one.fmr_physical + one.fmr_length);
        }
        if (map->fmh_entries == 0 || map->fmh_recs[map->fmh_entries - 1].fmr_flags & FMR_OF_LAST) {
            isUsedTo(size);
            return 0;
        }
        // Puts the last record into the low key, so that the next call goes on behind it. That
        // needs at least one record, which the check above has made sure of.
        fsmap_advance(map.get());
    }
}

bool isBtrfs(int descriptor) {
    struct statfs facts;
    return fstatfs(descriptor, &facts) == 0 &&
           (static_cast<unsigned long>(facts.f_type) & 0xFFFFFFFF) == btrfsMagic;
}

}  // namespace

void joinRanges(std::vector<ByteRange>& ranges, std::uint64_t gap) {
    std::ranges::sort(ranges, {}, &ByteRange::start);
    std::vector<ByteRange> joined;
    for (const ByteRange& range : ranges) {
        // With a gap of 10, {0, 100} and {105, 20} become {0, 125}, and {140, 5} stays alone, as
        // 140 is more than 135. The larger end counts, because a range may lie wholly inside the
        // one before it.
        if (!joined.empty() && range.start <= joined.back().end() + gap)
            joined.back().length = std::max(joined.back().end(), range.end()) - joined.back().start;
        else
            joined.push_back(range);
    }
    ranges = std::move(joined);
}

DWORD usedSpace(const std::string& directory, std::vector<ByteRange>& used) {
    used.clear();
    const Descriptor opened(
        ::open(directory.empty() ? "/" : directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!opened.open()) return errorFromErrno(errno);
    syncfs(opened.number());  // what has no place yet gets one
    const DWORD error =
        isBtrfs(opened.number()) ? usedByBtrfs(opened.number(), used) : usedByMap(opened.number(), used);
    // Part of a list would look like a whole one, and a copy made by it would lack data.
    if (error) used.clear();
    joinRanges(used);
    return error;
}

DWORD filePieces(const std::string& file, std::vector<FilePiece>& pieces) {
    pieces.clear();
    const Descriptor opened(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    if (!opened.open()) return errorFromErrno(errno);
    Chunks chunks;
    const bool logical = isBtrfs(opened.number());
    if (logical)
        if (const DWORD error = chunks.read(opened.number())) return error;

    constexpr std::size_t records = 256;
    const std::unique_ptr<fiemap, decltype(&std::free)> map(
        static_cast<fiemap*>(std::calloc(1, sizeof(fiemap) + records * sizeof(fiemap_extent))), &std::free);
    if (!map) return ERROR_NOT_ENOUGH_MEMORY;
    map->fm_length = FIEMAP_MAX_OFFSET;
    // Data still in memory is written first, so that it has a place to report.
    map->fm_flags = FIEMAP_FLAG_SYNC;
    map->fm_extent_count = records;
    while (true) {
        if (ioctl(opened.number(), FS_IOC_FIEMAP, map.get()) != 0)
            return errno == EOPNOTSUPP || errno == ENOTTY ? ERROR_NOT_SUPPORTED : errorFromErrno(errno);
        // An empty file ends here, and one with only a hole left.
        if (map->fm_mapped_extents == 0) return 0;
        for (std::uint32_t i = 0; i < map->fm_mapped_extents; ++i) {
            const fiemap_extent& one = map->fm_extents[i];
            map->fm_start = one.fe_logical + one.fe_length;
            // Inside other data, encoded: no place of their own.
            constexpr std::uint32_t placeless = FIEMAP_EXTENT_UNKNOWN | FIEMAP_EXTENT_DATA_INLINE |
                                                FIEMAP_EXTENT_ENCODED | FIEMAP_EXTENT_DELALLOC;
            if (one.fe_flags & placeless) return ERROR_NOT_SUPPORTED;
            ByteRange place{one.fe_physical, one.fe_length};
            // Of several copies the first is enough, as they hold the same data.
            bool first = true;
            if (logical)
                chunks.places(one.fe_physical, one.fe_length, [&](const ByteRange& real) {
                    if (std::exchange(first, false)) place = real;
                });
            pieces.push_back({one.fe_logical, place});
            if (one.fe_flags & FIEMAP_EXTENT_LAST) return 0;
        }
    }
}

}  // namespace zar
