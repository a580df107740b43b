// The two ways in which system calls hand a text to a caller's buffer.
#pragma once

#include <algorithm>
#include <string_view>

#include "platform/errors.h"
#include "platform/types.h"

namespace zar {

// Answers the length without the terminator; the room needed, terminator included, when
// the buffer is too small or there is none.
DWORD giveText(const auto& text, auto* buffer, DWORD size) {
    const auto length = static_cast<DWORD>(text.size());
    if (!buffer || size <= length) return length + 1;
    *std::copy(text.begin(), text.end(), buffer) = 0;
    return length;
}

// `size` is the room and becomes the length; when the text does not fit it becomes the
// room needed, and the call fails with that error.
inline BOOL giveCounted(std::u16string_view text, WCHAR* buffer, DWORD& size, DWORD tooSmall) {
    const DWORD room = size;
    size = giveText(text, buffer, room);
    return size == text.size() ? TRUE : failWith(tooSmall);
}

}  // namespace zar
