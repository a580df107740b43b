// The block with what the cluster file system keeps of an object (cluster_attributes.h), as its library gives
// it. Elsewhere there is nothing to do with it.
#include "base/current.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/data_handle.h"
#include "system/machine/cluster_attributes.h"

namespace zar {
namespace {

constexpr std::size_t largestBlock = 16 << 20;

class ClusterAttributesBlock : public MetadataBlock {
public:
    ClusterAttributesBlock(DataHandle& object, ClusterAttributes& library)
        : MetadataBlock(object, largestBlock), library_(library) {}

private:
    Rc collect(std::vector<std::uint8_t>& block) override {
        return library_.getVorrelAttrib(object_.name, block);
    }
    Rc restore(ByteView block) override {
        object_.clusterAttributes.assign(block.begin(), block.end());
        return {};
    }

    ClusterAttributes& library_;
};

}  // namespace

std::unique_ptr<Mechanism> newClusterAttributesBlock(DataHandle& object) {
    auto* const library = current<ClusterAttributes>();
    if (object.fsType.code != FsCode::vorrel || !library || !library->loadVorrelFunctions()) return nullptr;
    return std::make_unique<ClusterAttributesBlock>(object, *library);
}

}  // namespace zar
