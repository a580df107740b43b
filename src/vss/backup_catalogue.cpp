#include "vss/backup_catalogue.h"

#include <algorithm>
#include <functional>
#include <map>
#include <tuple>

#include "base/codes.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "filespace/server_corr_table.h"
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
    FirstFailure failure;
    const auto take = [&](const BackupObject& object) -> Rc {
        const auto information = vssGroupInformationOf(object.attrib);
        const bool isPart = object.record.groupObjId != 0;  // of another one
        if (!object.isGroupLeader || isPart || isOpenGroup(object.hl) || !information ||
            (information->state & VssGroupInformation::open) ||
            (!query.pitDate.isZero() && information->backupTime > query.pitDate))
            return {};
        VssStoredBackup backup;
        if (const Rc rc = vssParseCompGroupName(fileSpace.fsName, object.hl, object.ll, backup.component);
            rc.failed())
            return rc;
        // That comes back by itself, as 'systemstate'.
        if (backup.component.usage == VSS_UT_BOOTABLESYSTEMSTATE || !isMeant(query, backup.component))
            return {};
        backup.component.backupTime = information->backupTime;
        backup.fsName = fileSpace.fsName;
        backup.id = object.record.objId;
        backup.bytes = object.attrib.fileSize;
        backup.result = information->result;
        backup.isActive = object.record.isActive();
        const Rc rc = vssCreateRestRequestStr(
            {backup.fsName, object.hl, object.ll, information->backupTime, {backup.id}}, backup.token);
        backups.push_back(std::move(backup));
        return rc;
    };
    failure.note(forEachAnswer(BackupAnswers(session), [&](const BackupObject& object) {
        if (failure.result().ok()) failure.note(take(object));
    }));
    return failure.result();
}

}  // namespace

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
    KeptComponents kept;
    std::erase_if(found, [&](VssStoredBackup& one) {
        if (one.component.backupDest != BackupDest::local) return false;
        VssRequestor requestor;
        if (requestor.useDocumentsOf(session, one.component.backupTime).failed()) return true;
        if (!kept.has(requestor)) {  // its version went by the policy, or with its disk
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

Rc vssDeleteBackups(SessionObject& session, std::span<const VssStoredBackup> backups) {
    std::map<std::u16string, dsDate> sets;  // of snapshots
    for (const VssStoredBackup& one : backups) {
        VssRequestor requestor;
        if (one.component.backupDest == BackupDest::local &&
            requestor.useDocumentsOf(session, one.component.backupTime).ok())
            sets.emplace(requestor.snapshotSet(), one.component.backupTime);
        if (const Rc rc = GroupRecoveryProcess(session, one.id); rc.failed()) return rc;
    }
    sets.erase(u"");
    std::vector<VssStoredBackup> others;
    if (sets.empty()) return {};
    if (const Rc rc = vssQueryBackup(session, {.inactive = true}, others); rc.failed()) return rc;
    for (const VssStoredBackup& other : others)
        if (other.component.backupDest == BackupDest::local)
            std::erase_if(sets, [&](const auto& set) { return set.second == other.component.backupTime; });
    CLocalPolicyManager versions;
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
        directory = std::u16string_view(object.ll).substr(1);
    });
    if (rc.ok() && id == 0) return vssFailed("VssGetXMLGroupId", u"XML group id is 0", abortReason::noMatch);
    return rc;
}

}  // namespace zar
