// The block with what the cluster file system keeps of an object (cluster_attributes.h), as its library gives
// it. Elsewhere there is nothing to do with it.
#include "base/current.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/data_handle.h"
#include "system/machine/cluster_attributes.h"

namespace zar {
namespace {

constexpr std::size_t largestBlock = 16 << 20;

Rc collect(DataHandle& object, std::vector<std::uint8_t>& block) {
    return current<ClusterAttributes>()->getVorrelAttrib(object.name, block);
}

Rc restore(DataHandle& object, ByteView block) {
    object.clusterAttributes.assign(block.begin(), block.end());
    return {};
}

}  // namespace

std::unique_ptr<Mechanism> newClusterAttributesBlock(DataHandle& object) {
    auto* const library = current<ClusterAttributes>();
    if (object.fsType.code != FsCode::vorrel || !library || !library->loadVorrelFunctions()) return nullptr;
    return std::make_unique<MetadataBlock>(object, largestBlock, collect, restore);
}

}  // namespace zar
