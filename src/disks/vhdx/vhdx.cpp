#include "disks/vhdx/vhdx.h"

#include <algorithm>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/text/format.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

using vhdx::Block;

constexpr std::uint32_t sectorSize = 512;  // in which callers count, whatever the disk has

}  // namespace

std::unique_ptr<Vhdx> OpenVhdxFile(std::u16string_view path) {
    auto file = std::make_unique<Vhdx>(path);
    return file->Init().ok() ? std::move(file) : nullptr;
}

Rc Vhdx::Init() {
    const TraceScope scope("Vhdx::Init()");
    if (const Rc rc = file_.open(path_); rc.failed()) return rc;
    present_.clear();
    unmapped_.clear();
    const VhdxFacts& facts = file_.facts();
    for (std::uint64_t block = 0, start = 0; start < facts.virtualSize; ++block, start += facts.blockSize) {
        Block state{};
        std::uint64_t fileOffset = 0;
        if (const Rc rc = file_.blockAt(block, state, fileOffset); rc.failed()) {
            static_cast<void>(errorLogWrite(formatNarrow(
                "LoadBatRegion(): File %s has invalid block type, cannot continue parsing.\n", path_)));
            return rc;
        }
        const std::uint64_t length = std::min<std::uint64_t>(facts.blockSize, facts.virtualSize - start);
        switch (state) {
            case Block::missing:
                break;
            case Block::undefined:
            case Block::unmapped:
                unmapped_.push_back({start, length, fileOffset});
                break;
            case Block::zero:
                present_.push_back({start, length, 0});
                break;
            case Block::full:
                present_.push_back({start, length, fileOffset});
                break;
            case Block::partial:
                if (const Rc rc = addPartialBlock(block, fileOffset); rc.failed()) return rc;
                break;
        }
    }
    return {};
}

Rc Vhdx::addPartialBlock(std::uint64_t block, std::uint64_t fileOffset) {
    ByteView bits;
    if (const Rc rc = file_.sectorsOf(block, bits); rc.failed()) return rc;
    const std::uint64_t start = block * file_.facts().blockSize, inByte = 8 * file_.facts().logicalSectorSize;
    for (std::size_t byte = 0; byte < bits.size(); ++byte) {
        const std::uint64_t at = byte * inByte;
        if (!bits[byte] || start + at >= GetVirtualDiskSize()) continue;
        const std::uint64_t length = std::min(inByte, GetVirtualDiskSize() - start - at);
        if (byte && bits[byte - 1])
            present_.back().length += length;
        else
            present_.push_back({start + at, length, fileOffset + at});
    }
    return {};
}

bool Vhdx::isInDisk(std::uint64_t offset, std::uint64_t count) const {
    const std::uint64_t size = GetVirtualDiskSize();
    return count && offset <= size && count <= size - offset;
}

Rc Vhdx::Read(std::uint64_t offset, std::span<std::uint8_t> buffer) {
    if (!isInDisk(offset, buffer.size())) return rc::refused;
    while (!buffer.empty()) {
        VhdxFile::Piece piece;
        if (file_.pieceAt(offset, buffer.size(), piece).failed()) return rc::refused;
        const auto part = buffer.first(piece.length);
        if (piece.source != VhdxFile::Source::file)
            std::ranges::fill(part, std::uint8_t{0});
        else if (file_.readFile(piece.fileOffset, part).failed())
            return rc::refused;
        offset += part.size();
        buffer = buffer.subspan(part.size());
    }
    return {};
}

Rc Vhdx::ReadSectors(std::uint64_t sector, std::span<std::uint8_t> buffer) {
    return sector > UINT64_MAX / sectorSize ? rc::refused : Read(sector * sectorSize, buffer);
}

Rc Vhdx::ReadSection(std::uint64_t fileOffset, std::span<std::uint8_t> buffer) {
    const std::uint64_t size = file_.fileSize();
    if (buffer.empty() || fileOffset > size || buffer.size() > size - fileOffset) return rc::refused;
    return file_.readFile(fileOffset, buffer).ok() ? rc::success : rc::refused;
}

Rc Vhdx::Write(PlacedFile& output, std::uint64_t offset, std::span<const std::uint8_t> bytes) {
    if (!isInDisk(offset, bytes.size())) return rc::refused;
    while (!bytes.empty()) {
        VhdxFile::Piece piece;
        if (file_.pieceAt(offset, bytes.size(), piece).failed() || piece.block != Block::full)
            return rc::refused;
        if (const Rc rc = output.write(piece.fileOffset, bytes.first(piece.length)); rc.failed()) return rc;
        offset += piece.length;
        bytes = bytes.subspan(piece.length);
    }
    return {};
}

Rc Vhdx::IsBlockOnFile(std::uint64_t sector, std::uint32_t count, BlockPlace& place) {
    place = {};
    if (sector > UINT64_MAX / sectorSize || !isInDisk(sector * sectorSize, std::uint64_t{count} * sectorSize))
        return rc::refused;
    const std::uint64_t inBlock = file_.facts().blockSize / sectorSize, block = sector / inBlock;
    if ((sector + count - 1) / inBlock != block) {
        place.nextBlock = (block + 1) * inBlock;
        return rc::refused;
    }
    Block state{};
    std::uint64_t fileOffset = 0;
    if (file_.blockAt(block, state, fileOffset).failed()) return rc::refused;
    place.state = static_cast<std::uint32_t>(state);
    if (state == Block::zero) place.fileOffset = ~std::uint64_t{0};
    if (state == Block::full) place.fileOffset = fileOffset + sector % inBlock * sectorSize;
    return {};
}

Rc Vhdx::mountVhdx(bool readOnly, HANDLE& disk) {
    mounted_ = std::make_unique<HyperVDisk>();
    Rc rc = mounted_->OpenHypervVhd(path_, mounted_->m_vhdDiskHandle);
    if (rc.ok()) rc = mounted_->AttachHypervVhd(mounted_->m_vhdDiskHandle, readOnly);
    disk = mounted_->m_vhdDiskHandle;
    ZAR_TRACE(TR_VMBACK, "Vhdx::mountVhdx(): %s, rc = %d\n", path_, rc);
    return rc;
}

Rc Vhdx::unmountVhdx() {
    const std::unique_ptr<HyperVDisk> disk = std::move(mounted_);
    if (!disk || disk->m_vhdDiskHandle == INVALID_HANDLE_VALUE) return {};
    return disk->DetachHypervVhd(disk->m_vhdDiskHandle);
}

}  // namespace zar
