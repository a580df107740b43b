#include "disks/vhdx/older_formats.h"

#include <algorithm>
#include <string_view>

#include "base/codes.h"
#include "base/text/bytes.h"
#include "disks/vhdx/placed_file.h"

namespace zar {

static bool beginsWith(ByteView bytes, std::string_view text) {
    return bytes.size() >= text.size() && std::equal(text.begin(), text.end(), bytes.begin());
}

Rc readVhdFooter(const PlacedFile& file, VhdFooter& footer) {
    constexpr std::string_view signature = "conectix";
    if (file.size() < vhd::footerSize) return rc::ioFailure;
    footer.end = file.size() - vhd::footerSize;
    footer.bytes = file.part(footer.end, vhd::footerSize);
    if (!beginsWith(footer.bytes, signature)) {  // a program was killed while it wrote
        footer.bytes = file.part(0, vhd::footerSize);
        footer.end = file.size();
    }
    if (!beginsWith(footer.bytes, signature)) return rc::ioFailure;
    ByteReader reader(footer.bytes);
    reader.moveTo(16);
    footer.headerAt = reader.u64();
    reader.moveTo(48);
    footer.size = reader.u64();
    reader.moveTo(60);
    footer.kind = reader.u32();
    return footer.kind < vhd::fixed || footer.kind > vhd::differencing ? rc::ioFailure : rc::success;
}

Rc readVhdHeader(const PlacedFile& file, std::uint64_t at, VhdHeader& header) {
    header.bytes = file.part(at, vhd::headerSize);
    if (!beginsWith(header.bytes, "cxsparse")) return rc::ioFailure;
    ByteReader reader(header.bytes);
    reader.moveTo(16);
    header.tableAt = reader.u64();
    reader.moveTo(28);
    header.entries = reader.u32();
    header.blockSize = reader.u32();
    return {};
}

Rc readIsoImage(const PlacedFile& file, std::uint64_t& sectors) {
    const std::vector<std::uint8_t> descriptor = file.part(16 * isoSector, isoSector);
    if (descriptor.empty() || !beginsWith(ByteView(descriptor).subspan(1), "CD001")) return rc::ioFailure;
    ByteReader reader(descriptor, ByteOrder::little);
    reader.moveTo(80);
    sectors = reader.u32();
    return {};
}

}  // namespace zar
