#include "sysstate/state_groups.h"

#include <algorithm>
#include <functional>

#include "backup/groups/vss_groups.h"
#include "base/codes.h"
#include "base/text/format.h"
#include "filespace/registration.h"
#include "session/session.h"
#include "system/paths/system_state_names.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"

namespace zar {
namespace {

constexpr std::u16string_view topPath = u"\\KRV\\FULL\\00000000000000\\TOP\\SYSTEMSTATE";
constexpr std::u16string_view topName = u"\\SYSTEM STATE\\0\\SYSTEMSTATE";
constexpr std::u16string_view bootable = u"\\BOOTABLE", bootableName = u"\\BOOTABLE\\0\\BOOTABLE";

constexpr std::uint8_t databaseToken = 'e';  // the first byte of such a leader's attributes

// What the server calls an object, and who has written it. Others go by their keyword for both.
struct StoredName {
    std::u16string_view keyword, name, writer;
};
constexpr StoredName storedNames[] = {{u"SYSFILES", u"SYSTEM FILES", u"SYSTEM WRITER"},
                                      {u"REGISTRY", u"REGISTRY", u"REGISTRY WRITER"},
                                      {u"CLUSTERDB", u"CLUSTERDB", u"CLUSTER DATABASE"}};

std::u16string keywordOf(const groupEntry_t& object) {
    const std::u16string name = object.secondName.substr(object.secondName.rfind(u'\\') + 1);
    const auto known = std::ranges::find(storedNames, name, &StoredName::name);
    return known == std::end(storedNames) ? name : std::u16string(known->keyword);
}

Rc membersOf(SessionObject& session, const fileSpec_t& leader, std::uint64_t group,
             std::vector<groupEntry_t>& members) {
    // One that several backups share is the newest of its name in none of them.
    return baQueryGroupLeaders(
        session,
        {.fsID = leader.fsID, .leader = group, .node = session.attr.names.node(), .objState = ObjState::any},
        members);
}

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
    const auto known = std::ranges::find(storedNames, keyword, &StoredName::keyword);
    const StoredName names = known == std::end(storedNames) ? StoredName{keyword, keyword, keyword} : *known;
    fileSpec_t leader = bootableLeader(fsName);
    leader.hl = formatText(u"%s%s\\%s", topPath, bootable, names.name);
    leader.ll = formatText(u"\\%s\\1\\%s", names.name, names.writer);
    return leader;
}

fileSpec_t bootableLeader(std::u16string_view fsName) {
    fileSpec_t leader = systemStateLeader(fsName);
    leader.hl = std::u16string(topPath).append(bootable);
    leader.ll = bootableName;
    return leader;
}

void setDatabaseToken(attrib_t& attrib, std::vector<std::uint8_t> token) {
    attrib.dep.attribVersion = databaseToken;
    attrib.dep.special = std::make_shared<const std::vector<std::uint8_t>>(std::move(token));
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

Rc findSystemStateObjects(SessionObject& session, const fileSpec_t& leader, const SystemStateVersion& version,
                          std::vector<SystemStateObject>& found) {
    std::vector<groupEntry_t> members;
    Rc rc = membersOf(session, leader, version.id, members);
    const auto above = std::ranges::find(members, bootableName, &groupEntry_t::name);
    if (rc.ok() && above != members.end()) {
        const std::uint64_t group = above->id;
        members.clear();
        rc = membersOf(session, leader, group, members);
    }
    for (const groupEntry_t& member : members) {
        SystemStateObject& object = found.emplace_back(keywordOf(member), member.id, version.begun);
        if (const auto its = vssGroupInformationOf(member.attrib)) object.begun = its->backupTime;
        const depAttrib_t& dep = member.attrib.dep;
        if (dep.attribVersion == databaseToken && dep.special) object.token = *dep.special;
    }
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
