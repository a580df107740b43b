// A new backup object: the verb that announces it. The object's data follows it, cut by
// markers where the stream has them and closed by its digest.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "filedata/backup_stream.h"
#include "object/file_spec.h"
#include "wire/codes.h"

namespace zar {

class SessionObject;

struct BackupInsert {
    const fileSpec_t& spec;
    ObjType objType = ObjType::file;
    std::uint32_t mgmtClass = 0, copyGroup = 0;  // attrib_t::mcNum and cgNum
    std::u16string_view owner = {};
    ByteView objInfo = {};  // AttribToNet
    std::uint64_t sizeEstimate = 0;
    std::uint8_t mountWait = 0;  // 2: the server may wait for a volume
    ByteView recogToken = {};    // 32 bytes that recognise a subfile delta; all zero is none
    ByteView clientDataHdr = {};
    // Members of groups of several file spaces have the name of theirs in front of the path.
    bool fsNameInPath = false;
};

// Chooses among four forms of the verb by what the server can do. Nothing was sent after
//     rc::nameTooLong, rc::invalidParameter when the server's character set lacks a letter of it
//     rc::tlsRequired when the object's encryption key would travel in clear (see the option SSL)
Rc cuBackIns(SessionObject& session, const BackupInsert& insert);

// Sends the marker that is due before the bytes that fioRead has just brought, if one is. A
// data verb that is being filled stays as it is.
Rc cuSendMarker(SessionObject& session, sendMarkerState& markers);

// rc::serverTooOld for a server that knows no such verb.
Rc cuSendEndDataStream(SessionObject& session, ByteView digest);

}  // namespace zar
