// Where a volume, a part of it or a file lies on disks, and which blocks of a volume are used. The
// platform gives the extents of a volume in their logical order.
#include <algorithm>

#include "disks/codes.h"
#include "disks/disk_mapper.h"
#include "platform/errors.h"

namespace zar {
namespace {

constexpr std::uint64_t block = 512;
constexpr std::int32_t ntfs = 27, refs = 60, fat = 20;

std::uint64_t sectorsOf(std::uint64_t blocks, const dmVolConfig& volume, std::uint32_t disk) {
    const auto found = std::ranges::find(volume.disks, disk, &dmDiskInfo::diskNumber);
    return blocks / std::max<std::uint64_t>(found->bytesPerSector / block, 1);
}

}  // namespace

Rc PsDiskMapper::checkMappable() {
    const dmVolConfig* volume = nullptr;
    if (const Rc rc = dmGetVolConfig(volume); rc.failed()) return rc;
    if (volume->mappable) return {};
    if (volume->fileSystemType == fat) return rc::fileSystemNotMappable;
    return volume->mirrorCount < 2 ? rc::volumeNotMappable : rc::mirrorNotMappable;
}

Rc PsDiskMapper::dmGenLogicalExtMap(std::uint32_t extent, std::uint64_t start, std::uint64_t count,
                                    dmExtMap& map) {
    map.clear();
    if (count == 0) return rc::diskRangeInvalid;
    if (const Rc rc = checkMappable(); rc.failed()) return rc;
    // One copy of a mirror is enough.
    const std::size_t known =
        volume_->mirrorCount <= 1 ? extents_.size() : std::min<std::size_t>(extents_.size(), 1);
    if (extent == 0 || extent > known) return rc::diskRangeInvalid;

    const std::uint64_t end = start + count;
    std::uint64_t at = 0;  // where the extent begins
    for (std::size_t i = extent - 1; i < known && at < end; ++i) {
        const ByteRange& place = extents_[i].place;
        const std::uint64_t length = place.length / block;
        const std::uint64_t from = std::max(start, at), to = std::min(end, at + length);
        if (from < to) {
            if (std::ranges::find(volume_->disks, extents_[i].disk, &dmDiskInfo::diskNumber) ==
                volume_->disks.end()) {
                map.clear();
                return rc::diskMissing;
            }
            map.push_back({from, from - at + place.start / block, to - from,
                           sectorsOf(to - from, *volume_, extents_[i].disk), extents_[i].disk});
        }
        at += length;
    }
    return map.empty() ? rc::diskRangeInvalid : Rc();
}

Rc PsDiskMapper::dmGenerateBlockMap(std::uint32_t extent, dmExtMap& map) {
    map.clear();
    if (const Rc rc = checkMappable(); rc.failed()) return rc;
    const bool ofFile = entityType_ == EntityType::file || entityType_ == EntityType::directory;
    return ofFile ? mapFile(extent, map) : dmGenLogicalExtMap(extent, 0, volume_->volumeSize, map);
}

// Holes have no place, so the map may be shorter than the file.
Rc PsDiskMapper::mapFile(std::uint32_t extent, dmExtMap& map) {
    std::vector<FilePiece> pieces;
    if (const DWORD error = theDisks().filePieces(entity_, pieces)) return diskRcOf(error);
    const std::uint64_t size = (fileSize_ + block - 1) / block;
    for (const FilePiece& piece : pieces) {
        const std::uint64_t offset = piece.offset / block;
        if (entityType_ == EntityType::file && offset >= size) break;  // room behind the file's end
        std::uint64_t length = piece.place.length / block;
        if (entityType_ == EntityType::file) length = std::min(length, size - offset);
        dmExtMap part;
        if (const Rc rc = dmGenLogicalExtMap(extent, piece.place.start / block, length, part); rc.failed())
            return rc;
        map.insert(map.end(), part.begin(), part.end());
    }
    return {};
}

Rc PsDiskMapper::dmCollectUsedBlkInfo(std::uint32_t gapKilobytes, std::vector<dmUsedBlock>& used) {
    used.clear();
    const dmVolConfig* volume = nullptr;
    if (const Rc rc = dmGetVolConfig(volume); rc.failed()) return rc;
    if (volume->fileSystemType != ntfs)
        return volume->fileSystemType == refs ? rc::mappingNotSupported : rc::fileSystemNotMappable;
    std::vector<ByteRange> ranges;
    if (const DWORD error = theDisks().usedSpace(root_, ranges))
        return error == ERROR_NOT_SUPPORTED ? rc::fileSystemNotMappable : diskRcOf(error);

    // Whole clusters; a free stretch ends a run once as many of them as the gap has were free.
    const std::uint64_t cluster = std::max<std::uint64_t>(volume->clusterSize / block, 1);
    const std::uint64_t gap = (std::uint64_t{gapKilobytes} * 2 + cluster - 1) / cluster * cluster;
    for (const ByteRange& range : ranges) {
        const std::uint64_t from = range.start / block / cluster * cluster;
        const std::uint64_t to = ((range.end() + block - 1) / block + cluster - 1) / cluster * cluster;
        dmUsedBlock* const last = used.empty() ? nullptr : &used.back();
        if (last && (gap == 0 || from <= last->start + last->length + gap))
            last->length = std::max(to, last->start + last->length) - last->start;
        else
            used.push_back({from, to - from});
    }
    if (used.empty()) used.push_back({0, volume->volumeSize});
    return {};
}

}  // namespace zar
