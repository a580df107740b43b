/*
 * Keeps the group leaders at the server that hold a component's backup together. A backup starts
 * with createComponentGroup, which makes a leader marked open and, unless it is a part of another,
 * two groups below it for documents and state. When the files are sent, closeComponentGroup or
 * updatePartGroup clears the mark and stores size and result; both rely on the names, id and
 * attributes that creation left in the ComponentGroup. The searches for earlier backups pass over
 * those still open, and vssExpireBackup deletes incremental and differential ones.
 */
#include "vss/component_groups.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "session/conversation/server_events.h"
#include "session/conversation/transaction.h"
#include "session/session.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "verbs/backup_updates.h"
#include "vss/requestor.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

// The second name of the member that vssFindFiles looks for.
constexpr std::u16string_view filesGroup = u"\\FILES";

// All but the two names, the file space above all, comes from the spec given, so a leader's own
// names can serve as the base for the groups below it.
fileSpec_t named(const fileSpec_t& fileSpace, std::u16string_view hl, std::u16string_view ll) {
    fileSpec_t spec = fileSpace;
    spec.hl = hl;
    spec.ll = ll;
    return spec;
}

// Without a date, so that the next one is a version of it; incremental ones, and parts, stand side by side.
fileSpec_t leaderOf(const fileSpec_t& fileSpace, const vssCompInfo& component, bool ofAnyDate = false) {
    // Searches set ofAnyDate to reach a component's leaders whatever their date; creation leaves
    // it false to name one backup.
    const VssObjectNames names = vssBuildHLLLNames({.component = component,
                                                    .ofWriter = component.usage == VSS_UT_BOOTABLESYSTEMSTATE,
                                                    .blankDate = component.ancestryLevel == 1,
                                                    .toExpire = ofAnyDate});
    return named(fileSpace, names.hl, names.ll);
}

// Says how a backup has ended.
fileSpec_t stateOf(const fileSpec_t& fileSpace, BackupDest destination, const dsDate& backupTime) {
    // Creation and closing both build this name, the latter from the time kept in the group's
    // attributes. The two must agree, or closing would update another object than the one created.
    const std::u16string hl =
        std::u16string(vssBackupState).append(u"\\").append(vssDestinationName(destination));
    return named(fileSpace, hl, u'\\' + dateToWString(backupTime));
}

// Complete backups of a component that are of one type.
Rc findBackups(SessionObject& session, const fileSpec_t& fileSpace, vssCompInfo component, VssBackupType type,
               std::vector<BackupObject>& found) {
    // The component is a copy, so the caller's keeps its own type.
    component.backupType = type;
    const fileSpec_t leaders = leaderOf(fileSpace, component, true);
    if (const Rc rc = cuBackQryEnh(
            session, {.spec = leaders, .objType = ObjType::groupBase, .node = session.attr.names.node()});
        rc.failed())
        return rc;
    // Matches are appended and the list isn't cleared, so callers can gather several types in one.
    return forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        if (object.isGroupLeader && !isOpenGroup(object.hl)) found.push_back(object);
    });
}

// Incremental groups have the date in their names, so what an interrupted backup left of one is nobody's.
Rc removeInterrupted(SessionObject& session, const fileSpec_t& fileSpace, const vssCompInfo& component) {
    fileSpec_t leaders = leaderOf(fileSpace, component, true);
    leaders.hl = leaders.hl.str().append(temporaryGroupName);
    if (const Rc rc = cuBackQryEnh(session, {.spec = leaders,
                                             .objType = ObjType::groupLeader,
                                             .node = session.attr.names.node(),
                                             .objState = ObjState::any});
        rc.failed())
        return rc;
    // The ids are gathered first, because recovery uses the same session and has to wait until the
    // answers are read to the end.
    std::vector<std::uint64_t> left;
    const Rc rc = forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        if (isOpenGroup(object.hl)) left.push_back(object.record.objId);
    });
    // A leftover that can't be removed doesn't stop the new backup; a failed query does.
    if (rc.ok())
        for (const std::uint64_t id : left) static_cast<void>(GroupRecoveryProcess(session, id));
    return rc;
}

}  // namespace

// On entry group.names gives the file space, on return the name of the leader. A parent other than
// 0 makes this group a part of that one.
Rc createComponentGroup(SessionObject& session, const vssCompInfo& component,
                        std::u16string_view stagingDirectory, ComponentGroup& group, std::uint64_t parent) {
    const auto failed = [](const fileSpec_t& spec, Rc rc) {
        return vssFailed(
            "vssInitBackupSpec",
            formatText(u"baCreateGroupLeader() for file '%s%s' returned rc=%d", spec.hl, spec.ll, rc), rc);
    };
    const std::uint16_t selectable =
        component.selectableForRestore ? VssGroupInformation::selectableForRestore : std::uint16_t{0};
    // The group starts out open, so a backup that breaks off is passed over by vssFindBackup.
    vssGroupInitializeAttribs(group.attrib,
                              {.backupTime = component.backupTime,
                               .dest = component.backupDest,
                               .state = static_cast<std::uint16_t>(VssGroupInformation::open | selectable)});
    if (component.backupType == VssBackupType::incremental && parent == 0)
        if (const Rc rc = removeInterrupted(session, group.names, component); rc.failed()) return rc;
    group.names = leaderOf(group.names, component);
    GroupLeader leader = group.leader();
    leader.parent = parent;
    // From here on the leader exists at the server and group.id names it, even if a later step
    // fails.
    if (const Rc rc = baCreateGroupLeader(session, leader, group.id); rc.failed())
        return failed(group.names, rc);
    // A part has no documents or state of its own; those belong to the parent.
    if (parent != 0) return {};

    const auto createBelow = [&](const fileSpec_t& spec, std::uint64_t& id) {
        const Rc rc =
            baCreateGroupLeader(session, {.spec = spec, .attrib = group.attrib, .parent = group.id}, id);
        return rc.failed() ? failed(spec, rc) : rc;
    };
    // This id isn't kept, since closing finds the state group by its name.
    std::uint64_t state = 0;
    Rc rc = createBelow(named(group.names, vssMetadataGroup, u'\\' + std::u16string(stagingDirectory)),
                        group.documents);
    if (rc.ok()) rc = createBelow(stateOf(group.names, component.backupDest, component.backupTime), state);
    return rc;
}

namespace {

// What the backup has become.
void note(ComponentGroup& group, std::uint64_t bytes, std::uint32_t result) {
    // The attributes must already hold group information, as createComponentGroup leaves them; it
    // is dereferenced unchecked.
    VssGroupInformation information = *vssGroupInformationOf(group.attrib);
    // The other bits stay, such as the one that says whether the component can be selected for
    // restore.
    information.state = static_cast<std::uint16_t>((information.state & ~VssGroupInformation::open) |
                                                   VssGroupInformation::updated);
    // Bits are added to those already there. For a local destination the result passed in is
    // ignored.
    information.result |=
        group.destination == BackupDest::local ? VssGroupInformation::notEnciphered : result;
    group.attrib.fileSize = bytes;
    vssGroupInitializeAttribs(group.attrib, information);
}

// Takes the names from the group, so both ways of finishing report a failed update alike.
Rc notUpdated(const ComponentGroup& group, Rc rc) {
    return vssFailed("vssUpdateGroups",
                     formatText(u"baUpdateGroupLeader() for file '%s%s' returned rc=%d", group.names.hl,
                                group.names.ll, rc),
                     rc);
}

}  // namespace

// For groups created with a parent: the leader is updated but not closed, and no state group is
// touched.
Rc updatePartGroup(SessionObject& session, ComponentGroup& group, std::uint64_t bytes, std::uint32_t result) {
    note(group, bytes, result);
    const Rc rc = baUpdateGroupLeader(session, group.leader());
    return rc.failed() ? notUpdated(group, rc) : rc;
}

Rc closeComponentGroup(SessionObject& session, ComponentGroup& group, std::uint64_t bytes,
                       std::uint32_t result) {
    // Closing comes first. If it fails, the attributes still say open, and the backup isn't taken
    // for a complete one.
    if (const Rc rc = baCloseGroupLeader(session, group.leader(), group.id); rc.failed())
        return vssFailed("vssCloseGroups",
                         formatText(u"baCloseGroupLeader() for file '%s%s' returned rc=%d", group.names.hl,
                                    group.names.ll, rc),
                         rc);
    note(group, bytes, result);
    // Clients read the one or the other.
    const fileSpec_t state =
        stateOf(group.names, group.destination, vssGroupInformationOf(group.attrib)->backupTime);
    // The leader follows only when the state group has been updated, and both carry the same
    // attributes.
    Rc rc = baUpdateGroupLeader(session, {.spec = state, .attrib = group.attrib});
    if (rc.ok()) rc = baUpdateGroupLeader(session, group.leader());
    return rc.failed() ? notUpdated(group, rc) : rc;
}

// The messages go out in a fixed order, with 14940 before the details and 14941 after them. Empty
// names are sent as "NULL".
void vssTellServer(SessionObject& session, const vssCompInfo& component) {
    const std::u16string application = vssIsExchange(component.writerName)    ? u"Microsoft Exchange"
                                       : vssIsSqlServer(component.writerName) ? u"Microsoft SQL"
                                                                              : component.writerName;
    const std::u16string& name = component.shownName();
    const std::u16string_view machine = session.attr.names.authorizingNode(),
                              node = session.attr.names.node();
    // The result is dropped: a message that doesn't reach the server has no effect on the backup.
    const auto tell = [&](auto message, const auto&... inserts) {
        static_cast<void>(cuLogEvent(eventTo::server, &session, message, inserts...));
    };
    tell(MessageNumber(14940), application, name);
    tell(MessageNumber(14182), node);
    tell(MessageNumber(14183), name.empty() ? u"NULL" : name);
    tell(MessageNumber(14184), vssGetBackupTypeStr(component.backupType));
    tell(MessageNumber(14181), application);
    tell(MessageNumber(14186), machine.empty() ? u"NULL" : machine);
    tell(MessageNumber(14941), application, name);
}

// The id is both input and output: backups with a lower one are ignored. When nothing fits, the
// call succeeds and leaves id, time and result as they were, so the caller has to compare the id.
Rc vssFindBackup(SessionObject& session, const fileSpec_t& fileSpace, const vssCompInfo& component,
                 std::initializer_list<VssBackupType> types, std::uint64_t& id, dsDate& backupTime,
                 std::uint32_t* result) {
    std::vector<BackupObject> found;
    for (const VssBackupType type : types)
        if (const Rc rc = findBackups(session, fileSpace, component, type, found); rc.failed()) return rc;
    // The highest object id wins, across all the types asked for. Starting from 0, with 40 closed,
    // 55 open and 50 closed, the loop takes 40, skips 55 and ends with 50.
    for (const BackupObject& object : found) {
        const auto information = vssGroupInformationOf(object.attrib);
        // One that is open was left by an interrupted backup, or belongs to one that still runs.
        if (!information || object.record.objId < id || (information->state & VssGroupInformation::open))
            continue;
        id = object.record.objId;
        backupTime = information->backupTime;
        if (result) *result = information->result;
    }
    return {};
}

// Replaces the id of a component's leader by that of its files group. Without such a member the id
// stays that of the leader.
Rc vssFindFiles(SessionObject& session, std::uint32_t fsID, std::uint64_t& id) {
    std::vector<groupEntry_t> members;
    const Rc rc = baQueryGroupLeaders(
        session, {.fsID = fsID, .leader = id, .node = session.attr.names.node(), .objState = ObjState::any},
        members);
    const auto files = std::ranges::find(members, filesGroup, &groupEntry_t::secondName);
    if (files != members.end()) id = files->id;
    return rc;
}

Rc vssExpireBackup(SessionObject& session, const fileSpec_t& fileSpace, const vssCompInfo& component) {
    FirstFailure failure;
    std::vector<BackupObject> superseded;
    // A failed query for one type doesn't keep the backups of the other from being deleted.
    for (const VssBackupType type : {VssBackupType::incremental, VssBackupType::differential})
        failure.note(findBackups(session, fileSpace, component, type, superseded));
    for (const BackupObject& object : superseded) {
        // One transaction for each object, so a failed deletion leaves the others in force. The
        // first failure is what the caller gets.
        Transaction transaction(session);
        Rc rc = transaction.begin();
        // The names come from the object found, because leaders of different dates can have
        // different names.
        if (rc.ok())
            rc = cuBackDel(session, named(fileSpace, object.hl, object.ll), ObjType::groupBase,
                           object.attrib.cgNum);
        if (rc.ok()) rc = transaction.end();
        failure.note(rc);
    }
    return failure.result();
}

}  // namespace zar
