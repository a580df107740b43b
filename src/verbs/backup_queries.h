// Questions for backup objects; backup_answers.h reads the answers. Each begins a transaction
// of its own (the caller does not call cuBeginTxn), and the server ends it with the answers.
// After rc::nameTooLong or rc::invalidParameter a name could not travel, and nothing was sent.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "object/file_spec.h"
#include "wire/codes.h"
#include "wire/names.h"

namespace zar {

class SessionObject;

// All active objects of a file space that are of one type: the fastest way to an inventory.
Rc cuBackActiveQry(SessionObject& session, std::uint32_t fsID, ObjType objType);

struct BackupQuery {
    const fileSpec_t& spec;  // "*" and "?" in path and name are wildcards
    ObjType objType = ObjType::filesAndDirs;
    std::u16string_view node = {};   // empty: the session's
    std::u16string_view owner = {};  // empty: everybody
    ObjState objState = ObjState::active;
    std::uint8_t ordering = 0;  // 1: in the order in which the server can restore them
    dsDate pitDate = {};        // the versions of that moment; any state then
    WildcardMode wildcards = DOENCODE;
    std::uint32_t mgmtClass = 0, copyGroup = 0;  // 0: all

    // Only cuBackQryEnh
    std::uint64_t versionId = 0;
    std::uint32_t tocSetToken = 0;
    std::uint32_t mostGone = 0;  // only files that are gone, so many; old servers tell all
    bool defunct = false;     // those whose version of pitDate the server has removed; others may come, too
    bool openGroups = false;  // also what belongs to groups that somebody still builds
};
// The path goes out with the file space in front where the object was renamed to another one.
Rc cuBackQry(SessionObject& session, const BackupQuery& query);
// Falls back to cuBackQry at old servers.
Rc cuBackQryEnh(SessionObject& session, const BackupQuery& query);

struct GroupQuery {
    std::uint32_t fsID = 0;
    std::uint8_t groupType = groupType::peer;
    std::uint64_t leader = 0;
    ObjType objType = ObjType::groupMember;
    const fileSpec_t* below = nullptr;  // only members of this directory
    std::u16string_view node = {};
    std::u16string_view owner = {};
    ObjState objState = ObjState::active;
    std::uint32_t tocSetToken = 0;
    std::uint8_t ordering = 0;
    std::uint8_t avoidGroupInfo = 0;
};
Rc cuBackQryGroups(SessionObject& session, const GroupQuery& query);

// What changed between two moments.
struct PitReconQuery {
    std::u16string_view node = {};
    std::uint32_t fsID = 0;
    ObjType objType{};
    std::uint8_t action = 0;  // reconcileAction
    dsDate fromDate = {}, toDate = {};
    std::uint64_t fromNumber = 0, toNumber = 0;  // of the same moments, where they are known
};
Rc cuPitReconQry(SessionObject& session, const PitReconQuery& query);
// The moment at hand: the number that the next version gets, or the one that it got at a date. 0 from an old
// server, and for a date that says it all: no clock has jumped.
Rc cuQryNumber(SessionObject& session, std::uint64_t& number, const dsDate& then = {});

}  // namespace zar
