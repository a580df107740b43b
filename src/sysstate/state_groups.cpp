#include "sysstate/state_groups.h"

#include <algorithm>
#include <functional>

#include "backup/groups/vss_groups.h"
#include "base/codes.h"
#include "filespace/registration.h"
#include "session/session.h"
#include "system/paths/system_state_names.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

constexpr std::u16string_view topPath = u"\\KRV\\FULL\\00000000000000\\TOP\\SYSTEMSTATE";
constexpr std::u16string_view topName = u"\\SYSTEM STATE\\0\\SYSTEMSTATE";

}  // namespace

fileSpec_t systemStateLeader(std::u16string_view fsName) {
    fileSpec_t leader = fmNewFileSpec(fsName, topPath, topName);
    leader.objType = systemObject::group;
    leader.groupLeader = true;
    FileSpaceFacts& space = leader.space.edit();
    space.origFsName = fsName;
    space.fsCSType = 1;
    return leader;
}

fileSpec_t systemStateLeader(std::u16string_view fsName, std::u16string_view keyword) {
    fileSpec_t leader = systemStateLeader(fsName);
    leader.ll = u'\\' + std::u16string(keyword);
    leader.hl = std::u16string(topPath).append(leader.ll);
    return leader;
}

void setSystemStateFacts(attrib_t& attrib, const dsDate& begun, bool isComplete) {
    const std::uint16_t state = isComplete ? std::uint16_t{0} : VssGroupInformation::incomplete;
    vssGroupInitializeAttribs(attrib, {.backupTime = begun, .dest = BackupDest::none, .state = state});
}

Rc findSystemState(SessionObject& session, const fileSpec_t& leader, std::vector<SystemStateVersion>& found) {
    Rc rc = cuBackQryEnh(session, {.spec = leader,
                                   .objType = ObjType::groupBase,
                                   .node = session.attr.names.node(),
                                   .objState = ObjState::any,
                                   .wildcards = NOENCODE});
    if (rc.failed()) return rc;
    rc = forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        if (!object.isGroupLeader || isOpenGroup(object.hl)) return;
        const VssGroupInformation its = vssGroupInformationOf(object.attrib).value_or(VssGroupInformation());
        found.push_back({object.record.objId, object.record.insDate, its.backupTime, object.attrib.fileSize,
                         object.record.objState == ObjState::active,
                         (its.state & VssGroupInformation::incomplete) == 0});
    });
    std::ranges::sort(found, std::greater(), &SystemStateVersion::id);
    return rc;
}

Rc findSystemState(SessionObject& session, std::vector<SystemStateVersion>& found, fileSpec_t* leader) {
    const SessionLock lock(session);
    fileSpec_t own = systemStateLeader(psGetSystemStateFsName());
    ServerCorrTable table;
    if (const Rc rc = table.ctGetTable(session); rc.failed()) return rc;
    const Rc rc = fsPrepareFilespaceForRestore(table, own);
    if (leader) *leader = own;
    if (rc.failed()) return rc == Rc(abortReason::noMatch) ? rc::success : rc;
    return findSystemState(session, own, found);
}

Rc findSystemStateObjects(SessionObject& session, const fileSpec_t& leader, std::uint64_t version,
                          std::vector<SystemStateObject>& found) {
    std::vector<groupEntry_t> members;
    // One that several backups share is the newest of its name in none of them.
    const Rc rc = baQueryGroupLeaders(session,
                                      {.fsID = leader.fsID,
                                       .leader = version,
                                       .node = session.attr.names.node(),
                                       .objState = ObjState::any},
                                      members);
    for (const groupEntry_t& member : members)
        found.push_back({member.name.substr(std::min<std::size_t>(1, member.name.size())), member.id,
                         vssGroupInformationOf(member.attrib).value_or(VssGroupInformation()).backupTime});
    return rc;
}

bool hasOnlyDisks(const std::vector<SystemStateObject>& objects) {
    return std::ranges::all_of(objects, [](const auto& object) { return object.keyword == u"ASR"; });
}

dsDate dateOfState(const std::vector<SystemStateObject>& objects) {
    dsDate date;
    for (const SystemStateObject& object : objects)
        if (object.keyword != u"ASR" || hasOnlyDisks(objects)) date = std::max(date, object.begun);
    return date;
}

}  // namespace zar
