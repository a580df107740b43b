// The attribute record as it travels: the block `objInfo` of inserts, updates and
// answers (wire/object_info.h) with the Windows part behind its header.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "object/attributes.h"

namespace zar {

// Bits of attrib_t::flags2 in the last record of an object that backups no longer keep as active: it was not
// found here, or it was, and was left out. Older ones tell nothing.
namespace attribFlag2 {
inline constexpr std::uint32_t wasMissing = 0x10, wasLeftOut = 0x20;
}

// Replaces `block`, which keeps its memory. A caller whose names lose their case appends
// the case maps.
void AttribToNet(const attrib_t& attrib, std::vector<std::uint8_t>& block);

// Fills the record; its binding and the lower flags stay. rc::attributesUnreadable for a damaged block or an
// unknown version; for one that is newer than this engine, too, and then the record has the attribute type
// `newerFormat` and what such blocks have in common. rc::attributesUndecodable when only the Windows part is
// unreadable: the object can be had without it (fioIsDepAttribUnusable).
Rc NetToAttrib(ByteView block, attrib_t& attrib);
inline constexpr std::uint16_t newerFormat = 65535;

// Gives names that the server keeps in upper case their own case back.
void CnvtName(ByteView block, std::u16string& hl, std::u16string& ll);

}  // namespace zar
