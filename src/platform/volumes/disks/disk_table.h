// The machine's disks by number, what identifies them, and where volumes lie on them. Disk 0 is the one
// under C:, the others follow by name; a disk keeps its number as long as the process lives. Calls answer
// 0 or a Win32 code.
//
// Everybody asks theDisks(). A test puts disks of its own in place: Present<DiskTable>.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/types.h"
#include "platform/volumes/disks/used_space.h"

namespace zar {

enum class PartitionStyle : std::uint32_t { mbr = 0, gpt = 1, none = 2 };

struct DiskLayout {
    PartitionStyle style = PartitionStyle::none;
    std::uint32_t signature = 0;  // of an MBR disk
    std::string guid;             // of a GPT disk, without braces, lower case
};

struct DiskExtent {
    std::uint32_t disk = 0;
    ByteRange place;
};

struct VolumeOnDisks {
    std::u16string device;  // "HarddiskVolume3"; "Volume1" and "Stripe1" are put together from others
    std::uint64_t length = 0;
    std::vector<DiskExtent> extents;
    std::uint32_t clusterSize = 512;
};

using InquiryData = std::array<BYTE, 192>;

struct DiskClusterInfo {
    std::uint32_t version = 0, flags = 0, flagsMask = 0, notify = 0;
};

class DiskTable {
public:
    virtual ~DiskTable() = default;

    // --- Disks; ERROR_FILE_NOT_FOUND for a number without one ---
    virtual DWORD sectorSize(std::uint32_t disk, std::uint32_t& bytes);
    virtual DWORD layout(std::uint32_t disk, DiskLayout& layout);
    virtual DWORD setLayout(std::uint32_t disk, const DiskLayout& layout);  // signature or GUID
    virtual DWORD readPartitions(std::uint32_t disk);  // anew, by the system; ERROR_BUSY while one is in use
    virtual DWORD logicalUnit(std::uint32_t disk, std::uint32_t& number);
    // The standard data, or a page of vital product data; 1 when the disk has no such page.
    virtual DWORD inquiry(std::uint32_t disk, std::optional<BYTE> page, InquiryData& data);
    virtual DWORD read(std::uint32_t disk, std::uint64_t at, std::span<BYTE> room);

    // --- What disks of clusters keep besides; 1 on machines without ---
    virtual DWORD resetSnapshotInfo(std::uint32_t disk);
    virtual DWORD clusterInfo(std::uint32_t disk, DiskClusterInfo& info);
    virtual DWORD setClusterInfo(std::uint32_t disk, const DiskClusterInfo& info);

    // --- Volumes, by any path of theirs ---
    virtual DWORD volume(std::u16string_view path, VolumeOnDisks& volume);
    virtual DWORD readVolume(std::u16string_view path, std::uint64_t at, std::span<BYTE> room);
    virtual DWORD usedSpace(std::u16string_view path, std::vector<ByteRange>& used);
    virtual DWORD filePieces(std::u16string_view path, std::vector<FilePiece>& pieces);
    virtual DWORD dismount(std::u16string_view path);
    virtual DWORD mountAgain(std::u16string_view path);  // 0 also when it was never dismounted

    // The device of a disk, "/dev/sda"; empty for a number without one.
    std::string deviceOf(std::uint32_t disk);
};

DiskTable& theDisks();

// The extents of a device that is put together from others, from the lines of its table:
// "0 2097152 linear 8:3 2048". `part` answers where a piece of another device lies.
struct MappedTable {
    bool linear = true;
    struct Line {
        std::string device;  // "8:3"
        ByteRange place;
    };
    std::vector<Line> lines;
};
MappedTable readMappedTable(std::string_view text);

}  // namespace zar
