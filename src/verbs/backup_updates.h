// Changes to objects that the server has: they stand in a transaction, one or many.
// After rc::nameTooLong or rc::invalidParameter a name could not travel and nothing was sent.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "object/file_spec.h"
#include "wire/codes.h"
#include "wire/names.h"

namespace zar {

class SessionObject;

// The object is gone from the client: its active version becomes inactive.
Rc cuBackDel(SessionObject& session, const fileSpec_t& spec, ObjType objType, std::uint32_t copyGroup);

struct BackupUpdate {
    const fileSpec_t& spec;
    ObjType objType = ObjType::file;
    std::uint32_t copyGroup = 0;
    std::optional<std::u16string_view> owner = {};  // changes only when given,
    ByteView objInfo = {};                          // and so do the attributes
};
Rc cuBackUpd(SessionObject& session, const BackupUpdate& update);

Rc cuBackRebind(SessionObject& session, const fileSpec_t& spec, ObjType objType, std::uint32_t copyGroup,
                std::uint32_t newMgmtClass);

struct ObjectName {
    std::u16string_view hl, ll;

    friend bool operator==(const ObjectName&, const ObjectName&) = default;
};
// Equal names need no verb.
Rc cuBackRename(SessionObject& session, std::uint32_t fsID, ObjType objType, ObjectName from, ObjectName to,
                Unicode unicode);

struct BackupRename {
    std::uint32_t fsID = 0;
    ObjType objType = ObjType::file;
    ObjectName from, to;
    Unicode unicode = Unicode::yes;  // of the file space
    char16_t delimiter = u'\\';
    std::uint8_t merge = 0;  // with what already has the new name
};
// rc::serverTooOld for an old server.
Rc cuBackRenameEnhanced(SessionObject& session, const BackupRename& rename);

// Groups: open, close, begin with a leader, add, assign or remove members. Members count only for actions
// that take them; a verb holds 8190, so callers split longer lists. rc::serverTooOld when the server has no
// groups, rc::invalidParameter for an unknown action or type and for too many members.
Rc cuGroupHandler(SessionObject& session, GroupAction action, std::uint8_t groupType,
                  std::uint64_t leader = 0, std::span<const std::uint64_t> members = {});

}  // namespace zar
