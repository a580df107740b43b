#include "localdb/node_cache.h"

#include <algorithm>

#include "base/codes.h"
#include "localdb/codes.h"

namespace zar {

using namespace dbformat;

namespace {

constexpr unsigned looksWithoutSuccess = 256;  // at nodes to drop, in one operation
constexpr std::uint64_t leastReserve = 64u << 10;
constexpr std::uint64_t mostReserve = 16u << 20;

}  // namespace

void NodeCache::clear(DbFile& file, std::uint64_t begin) {
    file_ = &file;
    inMemory_.clear();
    slots_.clear(begin);
    memory_ = changedBytes_ = hand_ = 0;
    promised_ = reserved_ = 0;
    checked_ = true;
}

void NodeCache::forget() {
    file_ = nullptr;
    inMemory_ = std::vector<std::unique_ptr<Node>>();
    slots_ = {};
    memory_ = changedBytes_ = hand_ = 0;
    promised_ = reserved_ = 0;
}

Rc NodeCache::load(DbFile& file, const ControlHeader& control, std::uint64_t begin, bool checked) {
    clear(file, begin);
    checked_ = checked;
    return slots_.load(file, control, begin);
}

void NodeCache::begin() {
    ++operation_;
}

void NodeCache::count(Node& node) {
    node.counted = node.memory();
    memory_ += node.counted;
    if (!node.changed) return;
    changedBytes_ += node.counted;
    node.promised = slots_.growth(node.subscript(), node.size(), node.count());
    promised_ += node.promised;
}

void NodeCache::uncount(Node& node) {
    memory_ -= node.counted;
    if (!node.changed) return;
    changedBytes_ -= node.counted;
    promised_ -= node.promised;
}

Node& NodeCache::own(std::unique_ptr<Node> node) {
    node->place = inMemory_.size();
    slots_[node->subscript()].node = node.get();
    count(*node);
    inMemory_.push_back(std::move(node));
    return *inMemory_.back();
}

void NodeCache::disown(Node& node) {
    uncount(node);
    slots_[node.subscript()].node = nullptr;
    inMemory_.back()->place = node.place;
    std::swap(inMemory_[node.place], inMemory_.back());
    inMemory_.pop_back();
}

Rc NodeCache::fetch(std::uint32_t subscript, Node*& node) {
    if (subscript == 0 || subscript >= slots_.limit()) return rc::dbCorrupt;
    SlotTable::Slot& slot = slots_[subscript];
    if (slot.node == nullptr) {
        if (slot.nodeSize == 0) return rc::dbCorrupt;
        auto read = std::make_unique<Node>(subscript);
        const Rc rc = file_->read(slot.position, read->roomFor(slot.nodeSize));
        if (rc.failed()) return rc == rc::finished ? rc::dbCorrupt : rc;
        if (!read->accept(slot.nodeSize, dataSize_, slots_.limit(), checked_)) return rc::dbCorrupt;
        own(std::move(read));
    }
    node = slot.node;
    node->used = true;
    node->lastUse = operation_;
    return {};
}

Node& NodeCache::add() {
    Node& node = own(std::make_unique<Node>(slots_.add()));
    node.used = true;
    node.lastUse = operation_;
    return node;
}

void NodeCache::changed(Node& node) {
    uncount(node);
    node.ready = false;
    node.changed = true;
    count(node);
}

void NodeCache::remove(Node& node) {
    const std::uint32_t subscript = node.subscript();
    disown(node);
    slots_.remove(subscript);
}

Rc NodeCache::write(Node& node) {
    slots_.place(node.subscript(), node.size(), node.count());
    const SlotTable::Slot& slot = slots_[node.subscript()];
    if (const Rc rc = file_->write(slot.position, node.image(slot.length)); rc.failed()) return rc;
    uncount(node);
    node.changed = false;
    count(node);
    return {};
}

// Goes round over the nodes and drops those that were not used since the last round.
Rc NodeCache::shrink() {
    for (unsigned looks = 0; memory_ > limit_ && looks < looksWithoutSuccess && !inMemory_.empty(); ++looks) {
        if (hand_ >= inMemory_.size()) hand_ = 0;
        Node& node = *inMemory_[hand_];
        if (node.used || node.lastUse == operation_ || (node.changed && writing_ == Writing::atCheckpoints)) {
            node.used = false;
            ++hand_;
            continue;
        }
        if (node.changed)
            if (const Rc rc = write(node); rc.failed()) return rc;
        disown(node);
        looks = 0;
    }
    return {};
}

void NodeCache::drop() {
    static_cast<void>(shrink().ok());
}

Rc NodeCache::prepare(std::size_t depth, std::size_t entrySize) {
    if (const Rc rc = shrink(); rc.failed()) return rc;
    // At worst every node on the way splits, and both halves move.
    const std::uint64_t change = (2 * depth + 2) * (nodeBaseSize + maxEntries * entrySize);
    const std::uint64_t needed = slots_.end() + promised_ + change;
    if (needed <= reserved_) return {};
    const std::uint64_t ahead = needed + std::clamp(needed / 8, leastReserve, mostReserve);
    if (file_->reserve(ahead).ok()) {
        reserved_ = ahead;
        return {};
    }
    const Rc rc = file_->reserve(needed);
    if (rc.ok()) reserved_ = needed;
    return rc;
}

void NodeCache::settle() {
    for (const auto& node : inMemory_)
        if (node->changed) slots_.place(node->subscript(), node->size(), node->count());
    slots_.placeRest();
}

Rc NodeCache::writeAll(const Write& write) {
    std::vector<std::pair<std::uint64_t, Node*>> order;
    for (const auto& node : inMemory_)
        if (node->changed) order.emplace_back(slots_[node->subscript()].position, node.get());
    std::sort(order.begin(), order.end());
    for (const auto& [position, node] : order) {
        // A checkpoint writes everything twice.
        const ByteView image =
            node->ready ? node->lastImage() : node->image(slots_[node->subscript()].length);
        node->ready = true;
        if (const Rc rc = write(position, image); rc.failed()) return rc;
    }

    for (const std::uint32_t subscript : slots_.unwritten()) {
        const SlotTable::Slot& slot = slots_[subscript];
        if (slot.position == 0 || slot.nodeSize != 0) continue;  // in use again
        std::uint8_t header[slotHeaderSize];
        if (!writeRecord(SlotTable::freeHeader(slot, subscript), header)) return rc::invalidParameter;
        if (const Rc rc = write(slot.position, header); rc.failed()) return rc;
    }
    return {};
}

void NodeCache::written() {
    for (const auto& node : inMemory_) node->changed = false;
    slots_.written();
    promised_ = changedBytes_ = 0;
}

}  // namespace zar
