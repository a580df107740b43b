// UTF-16 text as it stands in stored records: little-endian, whatever the order of the numbers around it is.
#pragma once

#include <string>
#include <string_view>

#include "base/text/bytes.h"

namespace zar {

// Empty when so much is not there, and the reader has failed.
inline std::u16string takeUtf16(ByteReader& reader, std::size_t units) {
    const ByteView bytes = reader.take(units < SIZE_MAX / 2 ? 2 * units : SIZE_MAX);
    std::u16string text(bytes.size() / 2, u'\0');
    for (std::size_t i = 0; i < text.size(); ++i)
        text[i] = static_cast<char16_t>(bytes[2 * i] | bytes[2 * i + 1] << 8);
    return text;
}

inline void putUtf16(ByteWriter& writer, std::u16string_view text) {
    for (const char16_t unit : text) {
        writer.u8(static_cast<std::uint8_t>(unit));
        writer.u8(static_cast<std::uint8_t>(unit >> 8));
    }
}

}  // namespace zar
