#include "platform/memory.h"

#include <cstdlib>
#include <cstring>

#include "platform/errors.h"

namespace {

// Stands before each block: the size that was asked for, which malloc does not keep.
struct alignas(std::max_align_t) Head {
    std::size_t size;
};

Head* headOf(HGLOBAL block) {
    return static_cast<Head*>(block) - 1;
}

HGLOBAL resize(Head* head, std::size_t size) {
    head = size <= SIZE_MAX - sizeof(Head) ? static_cast<Head*>(std::realloc(head, sizeof(Head) + size))
                                           : nullptr;
    if (!head) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    head->size = size;
    return head + 1;
}

}  // namespace

HGLOBAL GlobalAlloc(UINT flags, std::size_t size) {
    const HGLOBAL block = resize(nullptr, size);
    if (block && flags & GMEM_ZEROINIT) std::memset(block, 0, size);
    return block;
}

HGLOBAL GlobalReAlloc(HGLOBAL block, std::size_t size, UINT flags) {
    const std::size_t before = GlobalSize(block);
    const HGLOBAL moved = resize(headOf(block), size);
    if (moved && flags & GMEM_ZEROINIT && size > before)
        std::memset(static_cast<char*>(moved) + before, 0, size - before);
    return moved;
}

std::size_t GlobalSize(HGLOBAL block) {
    return headOf(block)->size;
}

HGLOBAL GlobalFree(HGLOBAL block) {
    if (block) std::free(headOf(block));
    return nullptr;
}
