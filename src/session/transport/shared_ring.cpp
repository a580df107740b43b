/*
 * Carries bytes one way between two processes through a segment with three slots. The writer
 * gathers bytes in the slot at the tail and publishes it; the reader empties the slot at the head,
 * perhaps in several steps, and gives it back. The count of full slots decides whose a slot is,
 * and two events wake whoever waits for a change. How far a slot is filled or read is kept in the
 * process itself, so one object serves as writer or as reader.
 */
#include "session/transport/shared_ring.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

#include "base/codes.h"
#include "platform/errors.h"
#include "platform/processes/sync.h"
#include "session/codes.h"

namespace zar {
namespace {

constexpr std::uint32_t slots = 3, endMark = 12345;
constexpr std::size_t slotsBegin = 52, slotSize = 4 + SharedRing::slotRoom + 2;
// 52 + 3 * 1'048'582 + 4 = 3'145'802.
constexpr std::size_t segmentSize = slotsBegin + slots * slotSize + 4;
constexpr auto failed = static_cast<std::uint32_t>(-458);

static_assert(segmentSize == 3'145'802);

}  // namespace

enum SharedRing::Field : std::size_t {
    size = 0,
    head = 4,
    readOffset = 8,
    tail = 12,
    fullCount = 16,
    ringSize = 20,
    endOfTransfer = 24,
    producerCode = 36,
    consumerCode = 40,
    cancelled = 44,
    endMarker = segmentSize - 4,
};

// Acquire here and release in set belong together: who sees a new value also sees what was written
// before it.
std::uint32_t SharedRing::get(Field field) const {
    return std::atomic_ref(reinterpret_cast<std::uint32_t&>(memory_[field])).load(std::memory_order_acquire);
}

void SharedRing::set(Field field, std::uint32_t value) {
    std::atomic_ref(reinterpret_cast<std::uint32_t&>(memory_[field])).store(value, std::memory_order_release);
}

// -1 becomes 4'294'967'295, and the unsigned sum wraps as wished: 3 turns into 2.
std::uint32_t SharedRing::addFull(std::int32_t change) {
    return std::atomic_ref(reinterpret_cast<std::uint32_t&>(memory_[fullCount]))
        .fetch_add(static_cast<std::uint32_t>(change), std::memory_order_acq_rel);
}

std::span<std::uint8_t> SharedRing::slot(std::uint32_t number) const {
    // The number comes from shared memory, so the remainder keeps it among the slots: 4 leads to
    // slot 1.
    return memory_.subspan(slotsBegin + number % slots * slotSize, slotSize);
}

Rc SharedRing::join(const std::u16string& name, bool create) {
    const std::u16string segment = u"Global\\SHMEM" + name;
    segment_.reset(create ? createSection(segment.c_str(), segmentSize) : openSection(segment.c_str()));
    if (!segment_) return create ? rc::sharedMemoryNotMade : rc::sharedMemoryMissing;
    // The segment of somebody else must not be initialised again. The error is read before another
    // call can change it.
    if (create && GetLastError() == ERROR_ALREADY_EXISTS) return rc::sharedMemoryNotMade;
    memory_ = sectionMemory(segment_.get());
    // The offsets below rely on the full size, and an opened segment may have been made by another
    // program.
    if (memory_.size() < segmentSize) return rc::sharedMemoryUnmapped;
    const auto event = [&](const char16_t* kind) {
        // Serves both ends: for a name that exists, CreateEventW opens the event that is there.
        return CreateEventW(nullptr, FALSE, FALSE, (kind + name).c_str());
    };
    notFull_.reset(event(u"Global\\RNGEVENTNOTFULL"));
    notEmpty_.reset(event(u"Global\\RNGEVENTNOTEMPTY"));
    return notFull_ && notEmpty_ ? rc::success : rc::sharedMemorySilent;
}

Rc SharedRing::create(const std::u16string& name) {
    if (const Rc rc = join(name, true); rc.failed()) return rc;
    set(ringSize, slots);
    // Offset 3'145'798 is no multiple of four, which an atomic access would need, so the bytes are
    // copied.
    std::memcpy(&memory_[endMarker], &endMark, sizeof endMark);
    set(size, segmentSize);
    return {};
}

Rc SharedRing::open(const std::u16string& name) {
    return join(name, false);
}

void SharedRing::forgetNames() {
    for (const SharedHandle* handle : {&segment_, &notFull_, &notEmpty_}) forgetName(handle->get());
}

// --- The end that writes ---

bool SharedRing::hasRoom() const {
    return get(fullCount) < slots;
}

std::size_t SharedRing::put(ByteView bytes) {
    bytes = bytes.first(std::min(bytes.size(), slotRoom - filled_));
    // The first 4 bytes are left for the count, which publish fills in. Before the first piece of
    // a slot the caller must have seen hasRoom, or unread bytes are overwritten.
    if (!bytes.empty()) std::memcpy(slot(get(tail)).data() + 4 + filled_, bytes.data(), bytes.size());
    filled_ += bytes.size();
    return bytes.size();
}

void SharedRing::publish() {
    const std::uint32_t at = get(tail);
    const auto count = static_cast<std::uint32_t>(std::exchange(filled_, 0));
    // Count first, then tail, and the number of full slots last: the reader goes by that number
    // and must find the slot complete.
    std::memcpy(slot(at).data(), &count, sizeof count);
    set(tail, (at + 1) % slots);
    (void)addFull(1);
    SetEvent(notEmpty_.get());
}

void SharedRing::finish() {
    set(endOfTransfer, 1);
    SetEvent(notEmpty_.get());
}

bool SharedRing::isRefused() const {
    // endOfTransfer is this end's own mark. After finish, a write that still waits here ends as
    // well.
    return get(consumerCode) != 0 || get(endOfTransfer) != 0;
}

// --- The end that reads ---

bool SharedRing::hasBytes() const {
    return get(fullCount) > 0;
}

std::size_t SharedRing::take(std::span<std::uint8_t> room) {
    const std::uint32_t at = get(head);
    const std::span<const std::uint8_t> from = slot(at);
    // Equal means that the last slot is used up, or none was begun, so a new count is due.
    if (read_ == size_) {
        std::uint32_t count = 0;
        std::memcpy(&count, from.data(), sizeof count);
        // Checked on a local copy, so a later change in the segment can't enlarge what is read
        // from the slot.
        if (count == 0 || count > slotRoom) return 0;
        read_ = 0;
        size_ = count;
    }
    const std::size_t count = std::min(room.size(), size_ - read_);
    std::memcpy(room.data(), from.data() + 4 + read_, count);
    read_ += count;
    if (read_ < size_) {
        set(readOffset, static_cast<std::uint32_t>(read_));
    } else {
        set(readOffset, 0);
        set(head, (at + 1) % slots);
        (void)addFull(-1);
        // Sent after the slot has been given back, so that the woken writer finds room.
        SetEvent(notFull_.get());
    }
    return count;
}

bool SharedRing::isFinished() const {
    return get(endOfTransfer) != 0 || get(producerCode) != 0 || get(cancelled) != 0;
}

void SharedRing::refuse() {
    set(consumerCode, failed);
    SetEvent(notFull_.get());
}

}  // namespace zar
