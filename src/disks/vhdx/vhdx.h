// What one file of a machine's disk holds: its identity, which parts of the disk it has data for, and these
// data by themselves. Parts that only its parent has read as zeros.
//
//     const std::unique_ptr<Vhdx> file = OpenVhdxFile(path);
//     if (!file) return rc::ioFailure;
//     for (const VhdxExtent& extent : file->GetPresentExtents()) ...
//
// One thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "disks/vhdx/hyperv_disk.h"
#include "disks/vhdx/vhdx_file.h"

namespace zar {

struct VhdxExtent {
    std::uint64_t start = 0;  // bytes of the disk
    std::uint64_t length = 0;
    std::uint64_t fileOffset = 0;  // 0 for zeros

    friend bool operator==(const VhdxExtent&, const VhdxExtent&) = default;
};

class Vhdx {
public:
    explicit Vhdx(std::u16string_view path) : path_(path) {}

    Rc Init();  // all of it

    const std::u16string& GetFileName() const { return path_; }
    const VhdxGuid& GetPage83Data() const { return file_.facts().page83; }
    std::uint64_t GetVirtualDiskSize() const { return file_.facts().virtualSize; }
    bool IsDifferenceDisk() const { return file_.facts().hasParent; }
    const VhdxFacts& facts() const { return file_.facts(); }

    // In the order of the disk; none reaches beyond its block or the disk's end. What a child has of a
    // partial block is told by eight sectors.
    const std::vector<VhdxExtent>& GetPresentExtents() const { return present_; }
    const std::vector<VhdxExtent>& GetUnmappedExtents() const { return unmapped_; }

    // -1 for what begins or ends outside the disk, and for an empty range.
    Rc Read(std::uint64_t offset, std::span<std::uint8_t> buffer);
    Rc ReadSectors(std::uint64_t sector, std::span<std::uint8_t> buffer);  // of 512 bytes
    Rc ReadSection(std::uint64_t fileOffset, std::span<std::uint8_t> buffer);
    // Into another file, at the place that the bytes have in this one. Only blocks that are there whole.
    Rc Write(PlacedFile& output, std::uint64_t offset, std::span<const std::uint8_t> bytes);

    struct BlockPlace {
        std::uint32_t state = 0;
        std::uint64_t fileOffset = 0;  // all ones for zeros
        std::uint64_t nextBlock = 0;   // its first sector, when the range crosses into it
    };
    Rc IsBlockOnFile(std::uint64_t sector, std::uint32_t count, BlockPlace& place);

    // The disk with its parents, to be read through the handle.
    Rc mountVhdx(bool readOnly, HANDLE& disk);
    Rc unmountVhdx();

private:
    Rc addPartialBlock(std::uint64_t block, std::uint64_t fileOffset);
    bool isInDisk(std::uint64_t offset, std::uint64_t count) const;

    std::u16string path_;
    VhdxFile file_;
    std::vector<VhdxExtent> present_, unmapped_;
    std::unique_ptr<HyperVDisk> mounted_;
};

// None for a file that can't be read as a virtual disk.
std::unique_ptr<Vhdx> OpenVhdxFile(std::u16string_view path);

}  // namespace zar
