/*
 * Checks and writes the start of a verb. A receiver can learn the header's length from four bytes,
 * and VerbView::of then accepts a verb only when its stated length covers the header and fits the
 * bytes at hand.
 */
#include "wire/header.h"

namespace zar {

bool isAllowedSize(std::uint32_t code, std::size_t size, bool largeVerbs) {
    constexpr std::uint32_t partialObjDataEnh = 0x1B00;  // fills the whole buffer if it likes
    // The exception holds whatever largeVerbs says: this code may reach 1,048,584 bytes, others
    // 1,048,576 or 32,768.
    const std::size_t limit = code == partialObjDataEnh ? verbBufferSize
                              : largeVerbs              ? longestVerb
                                                        : longestSmallVerb;
    return size >= verbHeaderSize(code) && size <= limit;
}

std::size_t verbHeaderSize(std::span<const std::uint8_t, 4> start) {
    if (start[3] != verbMagic) return 0;
    return start[2] == extendedVerb ? extendedHeader : shortHeader;
}

std::optional<VerbView> VerbView::of(ByteView bytes) {
    // first<4>() below needs four bytes to be there.
    if (bytes.size() < shortHeader) return std::nullopt;
    const std::size_t headerSize = verbHeaderSize(bytes.first<4>());
    if (headerSize == 0 || headerSize > bytes.size()) return std::nullopt;
    ByteReader header(bytes);
    std::uint32_t size = header.u16(), code = header.u8();
    // The short fields hold only 0 and the marker 8 here; the real code and length follow behind
    // the magic byte.
    if (headerSize == extendedHeader) {
        header.skip(1);
        code = header.u32();
        size = header.u32();
    }
    // A length below the header's would make body() start behind the end of the view.
    if (size < headerSize || size > bytes.size()) return std::nullopt;
    return VerbView(bytes.first(size), code, headerSize);
}

bool putVerbHeader(std::span<std::uint8_t> room, std::uint32_t code, std::size_t size) {
    const bool extended = verbHeaderSize(code) == extendedHeader;
    // Checked before the casts below, which would otherwise cut the length off.
    if (size > room.size() || size > (extended ? 0xFFFFFFFFu : 0xFFFFu)) return false;
    ByteWriter header(room);
    header.u16(extended ? std::uint16_t{0} : static_cast<std::uint16_t>(size));
    header.u8(extended ? extendedVerb : static_cast<std::uint8_t>(code));
    header.u8(verbMagic);
    if (extended) {
        header.u32(code);
        header.u32(static_cast<std::uint32_t>(size));
    }
    return header.ok();
}

}  // namespace zar
