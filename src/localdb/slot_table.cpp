/*
 * Keeps track of which slot of the database file belongs to which subscript. The slots lie one
 * behind the other from begin_ to end_, last_ and lastPosition_ name the final one, and free_
 * orders the unused ones by length. load() fills the table from a list at the end of the file, or
 * else by visiting the slot headers. Nodes then get and lose slots through add(), place() and
 * remove(); before the table is written, placeRest() closes the gaps among the subscripts, then
 * describe() and list() fill the control header.
 */
#include "localdb/slot_table.h"

#include <algorithm>

#include "base/codes.h"
#include "localdb/codes.h"

namespace zar {

using namespace dbformat;

namespace {

constexpr std::uint64_t listMagic = 0x31305453494C5453u;
constexpr std::size_t listHead = slotHeaderSize + 12;  // the magic and the number of rows
constexpr std::size_t listRow = 12;                    // subscript, slot length, node size
constexpr std::size_t listCheck = 8;
constexpr std::size_t worthAList = 1000;  // slots; visiting fewer takes no time
constexpr std::uint64_t longestSlot = 0x7FFFFFFF;

// A node that outgrew its slot is one that grows: it gets room for all its entries.
std::size_t roomToGrow(std::size_t nodeSize, unsigned entries) {
    // Scales the average entry up to maxEntries: 10 entries with 1000 bytes beyond nodeBaseSize
    // give nodeBaseSize + 100 * maxEntries. Counting at least one entry avoids a division by zero.
    return nodeBaseSize + (nodeSize - nodeBaseSize) * maxEntries / std::max(entries, 1u);
}

}  // namespace

void SlotTable::clear(std::uint64_t begin) {
    // Subscript 0 stands for no slot; its place is kept so that a subscript is also the index into
    // slots_.
    slots_.assign(1, {});
    free_.clear();
    spare_.clear();
    unwritten_.clear();
    begin_ = end_ = lastPosition_ = begin;
    last_ = 0;
}

Rc SlotTable::load(DbFile& file, const ControlHeader& control, std::uint64_t begin) {
    clear(begin);
    std::uint64_t fileSize = 0;
    if (const Rc rc = file.size(fileSize); rc.failed()) return rc;
    if (fileSize == begin || (control.indexArraySize == 0 && control.currentIXCount == 0)) return {};
    // Every subscript has a slot, so the file itself limits their number.
    if (fileSize < begin || control.currentIXCount < 2 || control.currentIXCount > control.indexArraySize ||
        control.currentIXCount - 1 > (fileSize - begin) / slotHeaderSize)
        return rc::dbCorrupt;

    bool loaded = false;
    // Success without loaded means that the file ends in no usable list, and the slots are visited
    // instead. A list whose check holds but whose rows contradict each other is an error.
    const Rc rc = loadList(file, control, fileSize, loaded);
    return rc.failed() || loaded ? rc : visitAll(file, control, fileSize);
}

Rc SlotTable::visitAll(DbFile& file, const ControlHeader& control, std::uint64_t fileSize) {
    clear(begin_);
    slots_.resize(control.currentIXCount);
    std::uint8_t bytes[slotHeaderSize];
    while (end_ < fileSize) {
        SlotHeader header;
        const Rc rc = file.read(end_, bytes);
        if (rc == rc::finished || (rc.ok() && !readRecord(bytes, header))) return rc::dbCorrupt;
        if (rc.failed()) return rc;
        if (header.slotMagic != magic || header.slotLength > fileSize - end_ ||
            !accept(header.ixaSubscript, end_, header.slotLength, header.nodeSize, header.state == freeSlot))
            return rc::dbCorrupt;
    }
    // A file that was cut between two slots ends in the wrong one.
    if (last_ != control.lastIndex || lastPosition_ != control.lastNDRec) return rc::dbCorrupt;
    // Position 0 marks a subscript without a slot, here and in the methods below.
    for (std::uint32_t i = 1; i < limit(); ++i)
        if (slots_[i].position == 0) spare_.push_back(i);
    return {};
}

// Takes slots in the order of the file, since each call moves end_ behind the slot. A subscript
// that comes twice is refused, and so is a length below the header's, which also keeps visitAll()
// moving forward. A free slot is stored with node size 0.
bool SlotTable::accept(std::uint32_t subscript, std::uint64_t position, std::uint64_t length,
                       std::uint64_t nodeSize, bool isFree) {
    if (subscript == 0 || subscript >= limit() || slots_[subscript].position != 0 ||
        length < slotHeaderSize || length > longestSlot ||
        (!isFree && (nodeSize < nodeBaseSize || nodeSize > length)))
        return false;
    slots_[subscript] = {position, static_cast<std::uint32_t>(length),
                         isFree ? 0 : static_cast<std::uint32_t>(nodeSize)};
    if (isFree) free_.emplace(static_cast<std::uint32_t>(length), subscript);
    last_ = subscript;
    lastPosition_ = position;
    end_ = position + length;
    return true;
}

std::uint32_t SlotTable::add() {
    if (!spare_.empty()) {
        const std::uint32_t subscript = spare_.back();
        spare_.pop_back();
        return subscript;
    }
    slots_.push_back({});
    return limit() - 1;
}

void SlotTable::addFree(std::uint32_t subscript) {
    free_.emplace(slots_[subscript].length, subscript);
    // place() takes slots out of free_ but not out of unwritten_, so an entry here doesn't prove
    // that the subscript still has a free slot.
    unwritten_.push_back(subscript);
}

void SlotTable::remove(std::uint32_t subscript) {
    Slot& slot = slots_[subscript];
    slot.node = nullptr;
    slot.nodeSize = 0;
    if (slot.position == 0)
        spare_.push_back(subscript);
    else
        addFree(subscript);
}

// Reckons without free slots and without the last slot's growth in place, with which place() may
// need less.
std::size_t SlotTable::growth(std::uint32_t subscript, std::size_t nodeSize, unsigned entries) const {
    const Slot& slot = slots_[subscript];
    if (slot.position == 0) return nodeSize;
    return nodeSize <= slot.length ? 0 : roomToGrow(nodeSize, entries);
}

void SlotTable::place(std::uint32_t subscript, std::size_t nodeSize, unsigned entries) {
    const bool moves = slots_[subscript].position != 0;
    const auto size = static_cast<std::uint32_t>(nodeSize);
    slots_[subscript].nodeSize = size;
    if (moves && size <= slots_[subscript].length) return;
    // Nothing lies behind the last slot, so it is lengthened where it is: at 5000 with a new size
    // of 400, end_ becomes 5400.
    if (moves && subscript == last_) {
        slots_[subscript].length = size;
        end_ = lastPosition_ + size;
        return;
    }

    const auto length = static_cast<std::uint32_t>(moves ? roomToGrow(nodeSize, entries) : nodeSize);
    // The shortest free slot that is long enough.
    const auto fit = free_.lower_bound({length, 0});
    if (fit != free_.end()) {
        // The two change places; a new node has none to give.
        const std::uint32_t other = fit->second;
        free_.erase(fit);
        std::swap(slots_[subscript].position, slots_[other].position);
        std::swap(slots_[subscript].length, slots_[other].length);
        // The node itself can't be the last one here: that case returned above, and a new node has
        // no slot. lastPosition_ stays right, as the slot only changed its subscript.
        if (last_ == other) last_ = subscript;
        remove(other);
        // A much longer slot serves another node too.
        const std::uint32_t rest = slots_[subscript].length - length;
        // For a length of 400, a slot of 700 stays whole, while one of 1000 is split and 600 go
        // back to the free ones, if nodeBaseSize is no larger than that.
        if (rest < std::max<std::size_t>(length, nodeBaseSize)) return;
        const std::uint64_t restPosition = slots_[subscript].position + length;
        // add() may enlarge slots_ and move its elements, so no reference to a slot is held across
        // it.
        const std::uint32_t next = add();
        slots_[subscript].length = length;
        slots_[next] = {restPosition, rest, 0};
        if (last_ == subscript) {
            last_ = next;
            lastPosition_ = restPosition;
        }
        addFree(next);
        return;
    }

    if (moves) {
        // The slot left behind gets a subscript of its own as a free one; otherwise the file would
        // have a stretch that no slot covers.
        const std::uint32_t left = add();
        slots_[left] = {slots_[subscript].position, slots_[subscript].length, 0};
        addFree(left);
    }
    slots_[subscript].position = end_;
    slots_[subscript].length = length;
    last_ = subscript;
    lastPosition_ = end_;
    end_ += length;
}

void SlotTable::placeRest() {
    // Sorted, so that the highest subscripts can be dropped from the end. With a limit of 10 and
    // 4, 8 and 9 spare, 9 and 8 go, and 4 gets a slot of just a header at the end.
    std::sort(spare_.begin(), spare_.end());
    while (!spare_.empty() && spare_.back() == limit() - 1) {
        spare_.pop_back();
        slots_.pop_back();
    }
    for (const std::uint32_t subscript : spare_) {
        slots_[subscript] = {end_, slotHeaderSize, 0};
        last_ = subscript;
        lastPosition_ = end_;
        end_ += slotHeaderSize;
        addFree(subscript);
    }
    spare_.clear();
}

SlotHeader SlotTable::freeHeader(const Slot& slot, std::uint32_t subscript) {
    return {.nodeSize = slot.length, .slotLength = slot.length, .state = freeSlot, .ixaSubscript = subscript};
}

void SlotTable::describe(ControlHeader& control) const {
    control.currentIXCount = limit();
    control.indexArraySize = static_cast<std::uint32_t>((limit() + indexStep - 1) / indexStep * indexStep);
    control.lastIndex = last_;
    control.lastNDRec = lastPosition_;
}

// The list is laid out as a free slot with the subscript behind the last, so visitAll() can pass
// over it like any other. Rows hold no positions: they are sorted by them, and loadList() adds up
// the lengths. So placeRest() has to come first, and describe() too, as control stays untouched
// when no list is made.
std::vector<std::uint8_t> SlotTable::list(ControlHeader& control) const {
    const std::size_t rows = slots_.size() - 1;
    const std::size_t size = listHead + rows * listRow + listCheck;
    if (rows < worthAList || size > longestSlot) return {};

    std::vector<std::pair<std::uint64_t, std::uint32_t>> order(rows);
    for (std::uint32_t i = 1; i < limit(); ++i) order[i - 1] = {slots_[i].position, i};
    std::sort(order.begin(), order.end());

    std::vector<std::uint8_t> bytes(size);
    ByteWriter out(bytes, ByteOrder::little);
    SlotHeader header = freeHeader({end_, static_cast<std::uint32_t>(size), 0}, limit());
    header.fields(RecordWriter(out));
    out.u64(listMagic);
    out.u32(static_cast<std::uint32_t>(rows));
    for (const auto& [position, subscript] : order) {
        out.u32(subscript);
        out.u32(slots_[subscript].length);
        out.u32(slots_[subscript].nodeSize);
    }
    // The check starts from the position, so it also ties the list to its place in the file.
    out.u64(check(end_, out.written()));

    control.currentIXCount = limit() + 1;
    control.indexArraySize = static_cast<std::uint32_t>((limit() + indexStep) / indexStep * indexStep);
    control.lastIndex = limit();
    control.lastNDRec = end_;
    return bytes;
}

Rc SlotTable::loadList(DbFile& file, const ControlHeader& control, std::uint64_t fileSize, bool& loaded) {
    const std::uint64_t position = control.lastNDRec;
    // Neither subscript 0 nor the list itself has a row: 1500 slots give a count of 1502.
    const std::size_t rows = control.currentIXCount - 2;
    const std::size_t size = listHead + rows * listRow + listCheck;
    if (rows < worthAList || position < begin_ || position > fileSize || fileSize - position != size)
        return {};

    std::vector<std::uint8_t> bytes(size);
    if (const Rc rc = file.read(position, bytes); rc.failed()) return rc == rc::finished ? rc::dbCorrupt : rc;
    ByteReader in(bytes, ByteOrder::little);
    SlotHeader header;
    header.fields(RecordReader(in));
    if (in.u64() != listMagic || in.u32() != rows) return {};
    ByteReader sum(ByteView(bytes).last(listCheck), ByteOrder::little);
    if (sum.u64() != check(position, ByteView(bytes).first(size - listCheck))) return {};

    // The list's own subscript is left out, so end_ comes to lie where the list begins and new
    // slots take its place.
    slots_.resize(rows + 1);
    for (std::size_t i = 0; i < rows; ++i) {
        const std::uint32_t subscript = in.u32(), length = in.u32(), nodeSize = in.u32();
        if (!accept(subscript, end_, length, nodeSize, nodeSize == 0)) return rc::dbCorrupt;
    }
    // The slots have to fill the space up to the list exactly.
    loaded = end_ == position;
    return loaded ? Rc{} : rc::dbCorrupt;
}

}  // namespace zar
