// A new archived object: the verb that announces it, before its data.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "object/file_spec.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

struct ArchiveInsert {
    const fileSpec_t& spec;
    ObjType objType = ObjType::file;
    std::uint32_t mgmtClass = 0, copyGroup = 0;  // attrib_t::mcNum and cgNum
    std::u16string_view owner = {};
    std::u16string_view description = {};
    ByteView objInfo = {};  // AttribToNet
    std::uint64_t sizeEstimate = 0;
    std::uint8_t mountWait = 0;  // 2: the server may wait for a volume
};

// Chooses among three forms of the verb by what the server can do. Nothing was sent after
//     rc::nameTooLong, rc::invalidParameter when the server's character set lacks a letter of it
//     rc::tlsRequired when the object's encryption key would travel in clear (see the option SSL)
Rc cuArchIns(SessionObject& session, const ArchiveInsert& insert);

}  // namespace zar
