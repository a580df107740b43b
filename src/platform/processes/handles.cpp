#include "platform/processes/handles.h"

#include <array>
#include <atomic>
#include <mutex>

#include "platform/errors.h"

namespace zar {
namespace {

// A handle value is the slot's number and how often the slot was reused, times
// four, so that a stale handle is told from a new one in the same slot. Slots
// never move: a look-up reads two words and takes no lock.
constexpr std::uint32_t slotBits = 20;
constexpr std::uint32_t slotCount = 1u << slotBits;
constexpr std::uint32_t reuseCount = 1u << 9;
constexpr std::uint32_t slotsInBlock = 1u << 10;

struct Slot {
    std::atomic<std::uint32_t> handle{0};  // 0 while the slot is free
    std::uint32_t reused = 0;
    std::uint32_t nextFree = 0;
    std::shared_ptr<KernelObject> object;
};
using Block = std::array<Slot, slotsInBlock>;

std::uint32_t slotOf(std::uint32_t handle) {
    return handle >> 2 & (slotCount - 1);
}

class HandleTable {
public:
    HANDLE open(std::shared_ptr<KernelObject> object) {
        const std::uint32_t number = takeSlot();
        if (!number) {
            SetLastError(ERROR_TOO_MANY_OPEN_FILES);
            return nullptr;
        }
        Slot& slot = at(number);
        slot.object = std::move(object);
        slot.reused = (slot.reused + 1) % reuseCount;
        const std::uint32_t value = (slot.reused << slotBits | number) << 2;
        slot.handle.store(value, std::memory_order_release);
        return reinterpret_cast<HANDLE>(std::uintptr_t{value});
    }

    Slot* find(HANDLE handle) {
        const auto value = reinterpret_cast<std::uintptr_t>(handle);
        if (value == 0 || value > 0xFFFFFFFF) return nullptr;
        const std::uint32_t number = slotOf(static_cast<std::uint32_t>(value));
        if (!blocks_[number / slotsInBlock].load(std::memory_order_acquire)) return nullptr;
        Slot& slot = at(number);
        return slot.handle.load(std::memory_order_acquire) == value ? &slot : nullptr;
    }

    // Answers 0 or a Win32 code.
    DWORD close(HANDLE handle) {
        std::shared_ptr<KernelObject> object;
        {
            const std::lock_guard lock(mutex_);
            Slot* slot = find(handle);
            if (!slot) return ERROR_INVALID_HANDLE;
            object = std::move(slot->object);
            slot->nextFree = firstFree_;
            firstFree_ = slotOf(slot->handle.exchange(0));
        }
        // The object may end here, and its end may close other handles: no lock is held.
        return object.use_count() == 1 ? object->lastClose() : 0;
    }

    // Its own share of the object, whoever closes the handle meanwhile.
    std::shared_ptr<KernelObject> share(HANDLE handle) {
        const std::lock_guard lock(mutex_);
        const Slot* slot = find(handle);
        return slot ? slot->object : nullptr;
    }

private:
    Slot& at(std::uint32_t number) {
        return (*blocks_[number / slotsInBlock].load(std::memory_order_acquire))[number % slotsInBlock];
    }

    std::uint32_t takeSlot() {
        const std::lock_guard lock(mutex_);
        if (const std::uint32_t number = firstFree_) {
            firstFree_ = at(number).nextFree;
            return number;
        }
        if (used_ == slotCount) return 0;
        std::atomic<Block*>& block = blocks_[used_ / slotsInBlock];
        if (!block.load(std::memory_order_relaxed)) block.store(new Block, std::memory_order_release);
        return used_++;
    }

    std::mutex mutex_;  // guards the free slots and the shares, for a few instructions at a time
    std::uint32_t firstFree_ = 0;
    std::uint32_t used_ = 1;  // slot 0 would make null a handle
    std::array<std::atomic<Block*>, slotCount / slotsInBlock> blocks_{};
};

// Lives until the process ends: late threads may still close what they hold.
HandleTable& table() {
    static HandleTable* const instance = new HandleTable;
    return *instance;
}

}  // namespace

KernelObject::~KernelObject() = default;

DWORD KernelObject::wait(Deadline, const std::stop_token&) {
    return WAIT_OBJECT_0;
}

DWORD KernelObject::lastClose() {
    return 0;
}

HANDLE openHandle(std::shared_ptr<KernelObject> object) {
    return table().open(std::move(object));
}

KernelObject* objectOf(HANDLE handle) {
    Slot* slot = table().find(handle);
    if (!slot) refuseHandle();
    return slot ? slot->object.get() : nullptr;
}

std::shared_ptr<KernelObject> shareObject(HANDLE handle) {
    std::shared_ptr<KernelObject> object = table().share(handle);
    if (!object) refuseHandle();
    return object;
}

DWORD waitFor(HANDLE handle, DWORD milliseconds, const std::stop_token& stop) {
    // The wait keeps the object alive, should another thread close the handle meanwhile.
    const std::shared_ptr<KernelObject> object = shareObject(handle);
    if (!object) return WAIT_FAILED;
    Deadline until;
    if (milliseconds != INFINITE)
        until = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    return object->wait(until, stop);
}

void refuseHandle() {
    SetLastError(ERROR_INVALID_HANDLE);
}

}  // namespace zar

BOOL CloseHandle(HANDLE handle) {
    const DWORD error = zar::table().close(handle);
    return error == 0 || zar::failWith(error);
}

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds) {
    return zar::waitFor(handle, milliseconds, {});
}
