#include "vss/backup_catalogue.h"

#include <algorithm>
#include <functional>
#include <map>
#include <tuple>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "filespace/server_corr_table.h"
#include "platform/machine.h"
#include "platform/system_info.h"
#include "platform/text/text.h"
#include "restore/choosing/group_lists.h"
#include "session/session.h"
#include "verbs/backup_answers.h"
#include "verbs/backup_queries.h"
#include "versions/policy_manager.h"
#include "vss/component_groups.h"
#include "vss/kept_components.h"
#include "vss/vss_texts.h"

namespace zar {
namespace {

bool isMeant(const VssQuery& query, const vssCompInfo& component) {
    return (query.writer.empty() || StriCmp(query.writer, component.writerName) == 0) &&
           vssIsCalled(component, query.component);
}

// Its names say which component it is of.
Rc storedAs(std::u16string_view fsName, const BackupObject& object, VssStoredBackup& backup) {
    if (const Rc rc = vssParseCompGroupName(fsName, object.hl, object.ll, backup.component); rc.failed())
        return rc;
    const VssGroupInformation information =
        vssGroupInformationOf(object.attrib).value_or(VssGroupInformation());
    backup.component.backupTime = information.backupTime;
    backup.fsName = fsName;
    backup.id = object.record.objId;
    backup.bytes = object.attrib.fileSize;
    backup.result = information.result;
    backup.isActive = object.record.isActive();
    return {};
}

bool isOfComponent(const BackupObject& object) {
    return object.isGroupLeader && object.hl != vssMetadataGroup && !object.hl.starts_with(vssBackupState) &&
           object.hl != u"\\FILES";
}

Rc queryFileSpace(SessionObject& session, const ServerCorrEntry& fileSpace, const VssQuery& query,
                  BackupDest destination, std::vector<VssStoredBackup>& backups) {
    fileSpec_t spec;
    spec.fs = fileSpace.fsName;
    spec.fsID = fileSpace.fsID;
    spec.hl = u'\\' + std::u16string(vssDestinationName(destination)) + u"\\*";
    spec.ll = u"\\*";
    spec.space.edit().fsCSType = fileSpace.isUnicode();
    if (const Rc rc = cuBackQryEnh(
            session,
            {.spec = spec,
             .objType = ObjType::groupBase,
             .node = query.node.empty() ? session.attr.names.node() : std::u16string_view(query.node),
             .objState = query.inactive || !query.pitDate.isZero() ? ObjState::any : ObjState::active});
        rc.failed())
        return rc;
    std::vector<BackupObject> wholes, parts;  // of components; parts are members of their wholes
    const auto take = [&](const BackupObject& object) {
        const auto information = vssGroupInformationOf(object.attrib);
        if (!object.isGroupLeader || isOpenGroup(object.hl) || !information ||
            (information->state & VssGroupInformation::open) ||
            (!query.pitDate.isZero() && information->backupTime > query.pitDate))
            return;
        (object.record.groupObjId != 0 ? parts : wholes).push_back(object);
    };
    if (const Rc rc = forEachAnswer(BackupAnswers(session), take); rc.failed()) return rc;
    const auto add = [&](const BackupObject& whole, const BackupObject* part) -> Rc {
        VssStoredBackup backup;
        if (const Rc rc = storedAs(fileSpace.fsName, part ? *part : whole, backup); rc.failed()) return rc;
        // That comes back by itself, as 'systemstate'.
        if (backup.component.usage == VSS_UT_BOOTABLESYSTEMSTATE || !isMeant(query, backup.component))
            return {};
        backup.isActive = whole.record.isActive();
        VssRestoreToken token{
            backup.fsName, whole.hl, whole.ll, backup.component.backupTime, {whole.record.objId}};
        if (part) token.ids.push_back(part->record.objId);
        const Rc rc = vssCreateRestRequestStr(token, backup.token);
        backups.push_back(std::move(backup));
        return rc;
    };
    for (const BackupObject& whole : wholes)
        if (const Rc rc = add(whole, nullptr); rc.failed()) return rc;
    for (const BackupObject& part : parts)
        for (const BackupObject& whole : wholes)
            if (whole.record.objId == part.record.groupObjId)
                if (const Rc rc = add(whole, &part); rc.failed()) return rc;
    return {};
}

// Who reads the backups of another machine goes by its name meanwhile.
std::u16string ownName() {
    const Machine* const machine = current<Machine>();
    std::string name;
    if (!machine || readWholeFile(machine->file("computer-name"), name) != 0) return computerName();
    return toUtf16(name.substr(0, name.find('\n')));
}

// The leaders in a group.
Rc leadersIn(SessionObject& session, std::uint32_t fsID, std::uint64_t group,
             std::vector<BackupObject>& found) {
    if (const Rc rc = cuBackQryGroups(session, {.fsID = fsID,
                                                .leader = group,
                                                .objType = ObjType::groupMember,
                                                .node = session.attr.names.node(),
                                                .objState = ObjState::any});
        rc.failed())
        return vssFailed("VssGetRestCompList", formatText(u"cuBackQryGroups() returned '%d'", rc), rc);
    return forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        if (isOfComponent(object)) found.push_back(object);
    });
}

bool canBeChosen(const BackupObject& object) {
    const auto information = vssGroupInformationOf(object.attrib);
    return information && (information->state & VssGroupInformation::selectableForRestore);
}

Rc addComponent(std::u16string_view fsName, const BackupObject& object,
                std::vector<VssRestoredComponent>& components) {
    VssRestoredComponent one{.component = {}, .group = object.record.objId};
    const Rc rc = vssParseCompGroupName(fsName, object.hl, object.ll, one.component);
    const auto isIt = [&](const VssRestoredComponent& other) { return other.group == one.group; };
    if (rc.ok() && std::ranges::none_of(components, isIt)) components.push_back(std::move(one));
    return rc;
}

// All that is below a part of the system's state, level by level, but for what only its recovery brings back.
Rc AddSysStateRestComp(SessionObject& session, std::uint32_t fsID, std::u16string_view fsName,
                       const std::vector<std::uint64_t>& groups,
                       std::vector<VssRestoredComponent>& components) {
    std::vector<std::uint64_t> below;
    for (const std::uint64_t group : groups) {
        std::vector<BackupObject> leaders;
        if (const Rc rc = leadersIn(session, fsID, group, leaders); rc.failed()) return rc;
        for (const BackupObject& object : leaders) {
            below.push_back(object.record.objId);
            if (const Rc rc = addComponent(fsName, object, components); rc.failed()) return rc;
            if (components.back().component.writerName == writerName::asr) components.pop_back();
        }
    }
    return below.empty() ? Rc() : AddSysStateRestComp(session, fsID, fsName, below, components);
}

}  // namespace

Rc vssQueryGroupMembers(SessionObject& session, std::uint32_t fsID, const VssRestoreToken& group,
                        std::vector<VssStoredBackup>& members) {
    if (group.ids.empty())
        return vssFailed("vssQueryGroupMembers", u"Missing top-level group info", abortReason::noMatch);
    std::vector<BackupObject> leaders;
    if (const Rc rc = leadersIn(session, fsID, group.ids.back(), leaders); rc.failed()) return rc;
    for (const BackupObject& object : leaders) {
        VssStoredBackup& one = members.emplace_back();
        if (const Rc rc = storedAs(group.fs, object, one); rc.failed()) return rc;
        VssRestoreToken token = group;
        token.ids.push_back(one.id);
        if (const Rc rc = vssCreateRestRequestStr(token, one.token); rc.failed()) return rc;
    }
    return {};
}

Rc VssGetRestCompList(SessionObject& session, std::uint32_t fsID, const VssRestoreToken& token,
                      std::vector<VssRestoredComponent>& components) {
    if (token.ids.empty())
        return vssFailed("VssGetRestCompList", u"Invalid parameter passed", rc::invalidParameter);
    const SessionLock lock(session);
    std::u16string hl = token.hl, ll = token.ll;
    for (std::size_t i = 0; i + 1 < token.ids.size(); ++i) {
        std::vector<BackupObject> leaders;
        if (const Rc rc = leadersIn(session, fsID, token.ids[i], leaders); rc.failed()) return rc;
        const auto child = std::ranges::find_if(
            leaders, [&](const BackupObject& object) { return object.record.objId == token.ids[i + 1]; });
        if (child == leaders.end()) {
            const Rc missing = vssFailed("VssGetRestCompList",
                                         formatText(u"Could not locate group '%llu' within group '%llu'",
                                                    token.ids[i + 1], token.ids[i]),
                                         abortReason::noMatch);
            if (i + 2 == token.ids.size()) return missing;
            continue;
        }
        hl = child->hl;
        ll = child->ll;
        for (const BackupObject& object : leaders)
            if (!canBeChosen(object) && (&object != &*child || i + 2 < token.ids.size()))
                if (const Rc rc = addComponent(token.fs, object, components); rc.failed()) return rc;
    }
    VssRestoredComponent chosen{.component = {}, .group = token.ids.back()};
    if (const Rc rc = vssParseCompGroupName(token.fs, hl, ll, chosen.component); rc.failed()) return rc;
    const bool isOfSystem = chosen.component.usage == VSS_UT_BOOTABLESYSTEMSTATE;
    components.push_back(std::move(chosen));
    return isOfSystem ? AddSysStateRestComp(session, fsID, token.fs, {token.ids.back()}, components) : Rc();
}

Rc vssQueryBackup(SessionObject& session, const VssQuery& query, std::vector<VssStoredBackup>& backups) {
    const auto failed = [](Rc rc) {
        return vssFailed("vssQueryBackup", formatText(u"cuBackQry() returned '%d'", rc), rc);
    };
    ServerCorrTable table(query.node);
    if (const Rc rc = table.ctGetTable(session); rc.failed()) return failed(rc);
    std::vector<VssStoredBackup> found;
    for (const ServerCorrEntryPtr& fileSpace : table.ctGetItems()) {
        vssCompInfo component;
        if (fileSpace->fsType != u"VSS" || vssParseFSName(fileSpace->fsName, component).failed()) continue;
        if (!query.writer.empty() && component.usage != VSS_UT_BOOTABLESYSTEMSTATE &&
            StriCmp(query.writer, component.writerName) != 0)
            continue;
        for (const BackupDest destination : {BackupDest::server, BackupDest::local})
            if (const Rc rc = queryFileSpace(session, *fileSpace, query, destination, found); rc.failed())
                return failed(rc);
    }
    vssKeepTyped(found, query.component, std::mem_fn(&VssStoredBackup::component));
    KeptComponents kept;
    std::erase_if(found, [&](VssStoredBackup& one) {
        if (one.component.backupDest != BackupDest::local) return false;
        VssRequestor requestor;
        if (requestor.useDocumentsOf(session, one.component.backupTime).failed()) return true;
        one.isElsewhere =
            StriCmp(one.component.fileSrvName, ownName()) != 0 && !kept.isHere(requestor, one.id);
        if (one.isElsewhere) return false;   // that computer alone can tell what it still has
        if (!kept.has(requestor, one.id)) {  // its version went by the policy, or with its disk
            if (query.node.empty()) (void)GroupRecoveryProcess(session, one.id);
            return true;
        }
        one.shownAt = kept.shownAt(requestor);
        return false;
    });
    std::ranges::stable_sort(found, {}, [](const VssStoredBackup& one) {
        return std::tuple(std::u16string_view(one.fsName),
                          std::u16string_view(one.component.componentFullPath), one.id);
    });
    backups = std::move(found);
    return {};
}

// A version that older programs have noted is known by its set alone: that goes when no other component needs
// it.
Rc vssDeleteBackups(SessionObject& session, std::span<const VssStoredBackup> backups) {
    CLocalPolicyManager versions;
    std::map<std::u16string, dsDate> sets;  // of snapshots
    bool isAnyHere = false;
    const auto goesWithItsWhole = [&](const VssStoredBackup& one) {
        VssRestoreToken token;
        return vssParseQueryTokenString(one.token, token).ok() && token.ids.size() > 1 &&
               std::ranges::find(backups, token.ids.front(), &VssStoredBackup::id) != backups.end();
    };
    for (const VssStoredBackup& one : backups) {
        VssRequestor requestor;
        if (one.component.backupDest == BackupDest::local && !one.isElsewhere &&
            requestor.useDocumentsOf(session, one.component.backupTime).ok()) {
            const std::u16string set = requestor.snapshotSet();
            sets.emplace(set, one.component.backupTime);
            isAnyHere = true;
            if (!set.empty())
                if (const Rc rc = versions.lpmBackupRollback(set, one.id); rc.failed()) return rc;
        }
        if (goesWithItsWhole(one)) continue;
        if (const Rc rc = GroupRecoveryProcess(session, one.id); rc.failed()) return rc;
    }
    sets.erase(u"");
    std::vector<VssStoredBackup> others;
    if (!isAnyHere) return {};
    if (const Rc rc = vssQueryBackup(session, {.inactive = true}, others); rc.failed()) return rc;
    for (const VssStoredBackup& other : others)
        if (other.component.backupDest == BackupDest::local)
            std::erase_if(sets, [&](const auto& set) { return set.second == other.component.backupTime; });
    for (const auto& [set, date] : sets)
        if (const Rc rc = versions.lpmBackupRollback(set); rc.failed()) return rc;
    return versions.lpmPerformReconcile(session);
}

Rc VssGetXMLGroupId(SessionObject& session, std::uint32_t fsID, std::uint64_t leader, std::uint64_t& id,
                    std::u16string& directory) {
    id = 0;
    if (const Rc rc = cuBackQryGroups(session, {.fsID = fsID,
                                                .leader = leader,
                                                .objType = ObjType::groupMember,
                                                .node = session.attr.names.node(),
                                                .objState = ObjState::any});
        rc.failed())
        return vssFailed("VssGetXMLGroupId", formatText(u"cuBackQryGroups() returned '%d'", rc), rc);
    const Rc rc = forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        if (!object.isGroupLeader || object.hl != vssMetadataGroup) return;
        id = object.record.objId;
        directory = fileSpaceOfGroup(object.ll);
    });
    if (rc.ok() && id == 0) return vssFailed("VssGetXMLGroupId", u"XML group id is 0", abortReason::noMatch);
    return rc;
}

}  // namespace zar
