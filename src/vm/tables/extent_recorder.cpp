#include "vm/tables/extent_recorder.h"

#include <vector>

namespace zar {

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

}  // namespace zar
