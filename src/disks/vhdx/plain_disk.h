// A file of an older format that holds a whole disk by itself: a VHD, fixed or dynamic, or an ISO image,
// which is only read: see older_formats.h. One thread at a time.
//
// A dynamic VHD:
//
//        0  copy of the footer
//      512  header: where the table is, and how large a block
//     1536  table: the sector where each block begins; 0xFFFFFFFF for one that is all zeros
//           blocks, each behind a bitmap of its sectors
//           footer
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "disks/vhdx/older_formats.h"
#include "disks/vhdx/placed_file.h"
#include "disks/vhdx/vhdx_guid.h"

namespace zar {

struct NewVhd {
    std::uint64_t size = 0;
    std::uint32_t blockSize = 2 << 20;
    bool fixed = false;
    VhdxGuid id;  // zero: a new one
};

class PlainDisk {
public:
    // rc::ioFailure for a damaged file, one of another format, and a VHD that only keeps what differs from
    // another one.
    Rc open(std::u16string_view path, PlacedFile::Use use = PlacedFile::Use::read);
    static Rc create(std::u16string_view path, const NewVhd& disk);

    const std::u16string& path() const { return path_; }
    std::uint64_t size() const { return size_; }
    std::uint64_t fileSize() const { return file_.size(); }
    std::uint32_t blockSize() const { return blockSize_; }  // 0 without blocks
    std::uint32_t sectorSize() const { return sectorSize_; }
    bool isImage() const { return sectorSize_ != vhd::sector; }  // an ISO image

    Rc read(std::uint64_t offset, std::span<std::uint8_t> room) const;
    Rc write(std::uint64_t offset, std::span<const std::uint8_t> bytes);  // not to an image
    Rc sync() { return file_.sync(); }
    Rc close() { return file_.close(); }
    HANDLE handle() const { return file_.handle(); }

private:
    static constexpr std::uint64_t nowhere = ~std::uint64_t{0};

    Rc readFooter();
    Rc readTable(std::uint64_t headerAt);
    Rc readImage();
    std::uint64_t placeOf(std::uint64_t offset) const;  // in the file; `nowhere` for zeros
    Rc addBlock(std::uint64_t block);

    std::u16string path_;
    PlacedFile file_;
    std::uint64_t size_ = 0, tableAt_ = 0;
    std::uint64_t end_ = 0;  // of the blocks
    std::uint32_t blockSize_ = 0, bitmapSize_ = 0, sectorSize_ = vhd::sector;
    std::vector<std::uint32_t> table_;
    std::vector<std::uint8_t> footer_;
};

}  // namespace zar
