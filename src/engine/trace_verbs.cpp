#include "engine/trace_verbs.h"

#include "base/text/format.h"

namespace zar {

std::u16string tracePipeName(TracePipe pipe, std::uint32_t process) {
    return formatText(u"\\\\.\\pipe\\KrvTraceTarget%s_%u", pipe == TracePipe::in ? "In" : "Out", process);
}

ByteView traceParty() {
    return traceBytes("Linux");
}

std::optional<VerbView> receiveTraceVerb(PipeTransport& pipe, std::vector<std::uint8_t>& room) {
    room.resize(extendedHeader);
    if (pipe.read(room).failed()) return std::nullopt;
    if (verbHeaderSize(std::span(room).first<4>()) != extendedHeader) return std::nullopt;
    ByteReader header(room);
    header.skip(8);
    const std::uint32_t size = header.u32();
    if (size < extendedHeader || size > longestVerb) return std::nullopt;
    room.resize(size);
    if (pipe.read(std::span(room).subspan(extendedHeader)).failed()) return std::nullopt;
    return VerbView::of(room);
}

// Here the first two bytes tell the length of the header.
Rc sendTraceBytes(PipeTransport& pipe, std::span<std::uint8_t> verb) {
    verb[1] = extendedHeader;
    return pipe.write(verb);
}

}  // namespace zar
