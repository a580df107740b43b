/*
 * Turns VHDX identifiers into text and bytes and back, and makes new ones. Data1 to Data3 are
 * numbers and follow the byte order of the reader or writer, while Data4 is a row of bytes that
 * keeps its order.
 */
#include "disks/vhdx/vhdx_guid.h"

#include <algorithm>

#include "base/text/format.h"
#include "base/text/uuid.h"

namespace zar {
namespace {

std::u16string textOf(const VhdxGuid& g, std::u16string_view format) {
    const auto& d = g.Data4;
    return formatText(format, g.Data1, g.Data2, g.Data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
}

}  // namespace

bool VhdxGuid::Parse(std::u16string_view text) {
    std::string narrow;
    // Other characters become a question mark, which no identifier contains, so the text is
    // refused. Merely cutting them to a byte could turn U+0130 into the digit 0.
    for (const char16_t unit : text) narrow += unit < 0x80 ? static_cast<char>(unit) : '?';
    return Parse(std::string_view(narrow));
}

std::u16string VhdxGuid::ToText() const {
    return textOf(*this, u"%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x");
}

std::u16string VhdxGuid::bracedText() const {
    return textOf(*this, u"{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}");
}

VhdxGuid VhdxGuid::make() {
    const Uuid uuid = uuidCreate();
    VhdxGuid guid{uuid.timeLow, uuid.timeMid, uuid.timeHighAndVersion, {}};
    guid.Data4[0] = uuid.clockSequenceHigh;
    guid.Data4[1] = uuid.clockSequenceLow;
    std::ranges::copy(uuid.node, guid.Data4.begin() + 2);
    return guid;
}

VhdxGuid VhdxGuid::read(ByteReader& reader) {
    // Braces make the reads happen from left to right, which the order of the fields needs.
    VhdxGuid guid{reader.u32(), reader.u16(), reader.u16(), {}};
    std::ranges::copy(reader.take(guid.Data4.size()), guid.Data4.begin());
    return guid;
}

void VhdxGuid::write(ByteWriter& writer) const {
    writer.u32(Data1);
    writer.u16(Data2);
    writer.u16(Data3);
    writer.put(Data4);
}

}  // namespace zar
