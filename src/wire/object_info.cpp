/*
 * Turns the attribute block of an object into an ObjectInfo and back. When reading, the leading
 * major version picks the layout; writing knows the current one alone, so an old block that is
 * read and written again comes out in the newer form. The numbers are copied, but dependent and
 * nameCase stay views, so the block must outlive the object.
 */
#include "wire/object_info.h"

#include "base/codes.h"
#include "filedata/codes.h"

namespace zar {

Rc ObjectInfo::read(ByteView block) {
    *this = {};
    ByteReader in(block);
    major = in.u8();
    std::size_t dependentStart = 10, dependentSize = 0;
    if (major == 1 || major == 2) {
        minor = 0;
        dependentSize = in.u8();
        os = in.u8();
        fs = in.u8();
        fileSize = in.u32();
        type = in.u16();
    } else if (major >= 5) {
        minor = in.u8();
        dependentStart = in.u8();
        dependentSize = in.u16();
        os = in.u8();
        fs = in.u8();
        client = in.u8();
        fileSize = in.u64();
        if (major > currentMajor) return rc::attributesUnreadable;
        type = in.u16();
        flags = in.u8();
        if (major >= 7) {
            moreFlags = in.u8();
            build = in.u8();
            mod = in.u8();
        }
        // Bits that the writer did not know yet mean nothing.
        const bool current = major >= 7 && minor >= 9;
        // Flags 0xA0 in a block of major 6 become 0x20: the mask 0x3F drops the encrypted bit and
        // keeps compressed.
        flags &= current ? 0xFF : major >= 7 ? 0x7F : 0x3F;
        if (!current) moreFlags = 0;
        // The header takes 19 bytes with major 5 or 6 and 22 from 7 on. The dependent part may
        // start later, but not inside it.
        if (dependentStart < in.position()) return rc::attributesUnreadable;
    } else {
        return rc::attributesUnreadable;
    }
    dependent = in.part(dependentStart, dependentSize);
    if (!in.ok()) return rc::attributesUnreadable;
    // Has to come after the check above, because a subspan past the end is undefined behaviour.
    nameCase = block.subspan(dependentStart + dependentSize);
    return rc::success;
}

std::size_t ObjectInfo::write(std::span<std::uint8_t> room) const {
    // The length field has 16 bits; a shortened length would make a reader look for nameCase in
    // the wrong place.
    if (dependent.size() > 0xFFFF) return 0;
    ByteWriter out(room);
    out.u8(currentMajor);
    out.u8(currentMinor);
    out.u8(headerSize);
    out.u16(static_cast<std::uint16_t>(dependent.size()));
    out.u8(os);
    out.u8(fs);
    out.u8(client);
    out.u64(fileSize);
    out.u16(type);
    out.u8(flags);
    out.u8(moreFlags);
    out.u8(build);
    out.u8(mod);
    out.put(dependent);
    out.put(nameCase);
    return out.ok() ? out.position() : 0;
}

}  // namespace zar
