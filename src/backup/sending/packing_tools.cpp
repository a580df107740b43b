#include "backup/sending/packing_tools.h"

namespace zar {

Crypto* PackingTools::cipherFor(const TxnItem& item, Rc& rc) {
    rc = {};
    if (!item.encryption.on() || item.encryption.sealed) return nullptr;
    if (!cipher_ || cipherIsFor_ != item.encryption.algorithm) {
        cipherIsFor_ = item.encryption.algorithm;
        cipher_ = new_Crypto(static_cast<std::uint8_t>(cipherIsFor_), rc);
    }
    return cipher_.get();
}

cmCompressObj& PackingTools::compressor() {
    if (!compressor_) compressor_ = std::make_unique<cmCompressObj>();
    return *compressor_;
}

std::span<std::uint8_t> PackingTools::areaOf(Area& area, std::size_t size) {
    if (area.size < size) {
        area = {};
        area = {std::make_unique_for_overwrite<std::uint8_t[]>(size), size};
    }
    return {area.bytes.get(), size};
}

std::span<std::uint8_t> PackingTools::blockArea(std::size_t index, std::size_t size) {
    if (blocks_.size() <= index) blocks_.resize(index + 1);
    return areaOf(blocks_[index], size);
}

std::vector<std::uint8_t>& PackingTools::sealedArea(std::size_t index) {
    if (sealed_.size() <= index) sealed_.resize(index + 1);
    return sealed_[index];
}

ToolBox::Lease ToolBox::borrow() {
    const std::lock_guard lock(mutex_);
    if (idle_.empty()) return {new PackingTools, {this}};
    PackingTools* const tools = idle_.back().release();
    idle_.pop_back();
    return {tools, {this}};
}

void ToolBox::take(PackingTools* tools) {
    const std::lock_guard lock(mutex_);
    idle_.emplace_back(tools);
}

}  // namespace zar
