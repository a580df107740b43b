// Changes to archived objects that the server has. Each version is an object of its own,
// known by its id. The verbs stand in a transaction, one or many.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "verbs/backup_updates.h"
#include "wire/codes.h"
#include "wire/names.h"

namespace zar {

class SessionObject;

Rc cuArchDel(SessionObject& session, std::uint64_t versionId);

struct ArchiveUpdate {
    std::uint64_t versionId = 0;
    std::uint16_t actions = 0;  // archiveUpdate
    std::u16string_view owner = {}, description = {};
    ByteView objInfo = {};
    Unicode unicode = Unicode::yes;  // of the file space
};
// rc::serverTooOld for a server before version 3.1.2.1.
Rc cuArchUpd(SessionObject& session, const ArchiveUpdate& update);
// In a transaction of its own.
Rc hlArchUpdate(SessionObject& session, const ArchiveUpdate& update);

struct ArchiveRename {
    std::uint64_t versionId = 0;
    std::uint32_t fsID = 0;
    ObjType objType = ObjType::file;
    ObjectName to;
    Unicode unicode = Unicode::yes;
    char16_t delimiter = u'\\';
};
// rc::serverTooOld for an old server.
Rc cuArchRename(SessionObject& session, const ArchiveRename& rename);

// One verb holds as many ids as a transaction may have objects, and never more than mostSignalled:
// callers split longer lists. rc::invalidParameter for more and for an unknown signal, rc::serverTooOld for
// an old server.
Rc cuSignalObj(SessionObject& session, RetentionSignal signal, std::span<const std::uint64_t> versionIds);
inline constexpr std::size_t mostSignalled = 8187;

}  // namespace zar
