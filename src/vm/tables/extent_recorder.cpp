#include "vm/tables/extent_recorder.h"

#include <span>
#include <vector>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "vm/tables/whole_files.h"

namespace zar {
namespace {

constexpr std::size_t record = 16;  // of a list of extents

}  // namespace

Rc ExtentRecorder::VmProcessExtent(const vmExtent& extent, bool& newMegablock) {
    const DiskGeometry& geometry = tables_.job().geometry;
    const Block first = geometry.blockOf(extent.start);
    const Block last = geometry.blockOf(extent.end() - 1);
    const Megablock megablock = geometry.megablockOf(first);
    newMegablock = megablock_ != megablock;
    if (newMegablock) recorded_ = 0;
    megablock_ = megablock;

    std::vector<BlockPlace> places((last - first).value + 1);
    for (std::size_t i = 0; i < places.size(); ++i)
        places[i] = {static_cast<std::uint32_t>(recorded_ + geometry.startOf(Block(i))), tables_.job().job};
    recorded_ += extent.count;
    return tables_.setBlockRangeControlData(first, places);
}

ExtentListRecorder::ExtentListRecorder(const vmVolCtlHandle& disk, std::uint32_t extents)
    : path_(disk.file(disk.job, u"MBLK   0.NCTL")), bytes_((std::size_t{extents} + 1) * record) {
    constexpr std::uint16_t mark = 0xEDDE;
    ByteWriter out(bytes_);
    out.u16(mark);
    out.u8(1);
    out.u32(static_cast<std::uint32_t>(bytes_.size()));
    out.u32(extents);
    out.u32(diskSectorSize);
    at_ = record;
}

Rc ExtentListRecorder::VmProcessExtent(const vmExtent& extent, bool& newMegablock) {
    if (at_ == bytes_.size()) return rc::invalidParameter;
    newMegablock = at_ == record;
    ByteWriter out(std::span<std::uint8_t>(bytes_).subspan(at_));
    out.u64(extent.start);
    out.u64(extent.count);
    at_ += record;
    return at_ == bytes_.size() ? writeWholeFile(path_, {bytes_}) : rc::success;
}

}  // namespace zar
