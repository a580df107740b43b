#include "archive/listed_kinds.h"

#include <algorithm>
#include <functional>
#include <vector>

#include "archive/listed_changes.h"
#include "backup/backup_kind.h"
#include "backup/local_snapshots.h"
#include "base/codes.h"
#include "base/trace/trace.h"
#include "session/conversation/object_requests.h"
#include "verbs/archive_queries.h"
#include "verbs/archive_updates.h"
#include "verbs/backup_updates.h"

namespace zar {
namespace {

// One verb for each object.
auto oneByOne(auto send) {
    return [send](std::span<const restListEntry> objects) -> Rc {
        for (const restListEntry& object : objects)
            if (const Rc rc = send(object); rc.failed()) return rc;
        return {};
    };
}

// What the request's file space says of its names goes with them.
fileSpec_t nameOf(const restListEntry& object) {
    fileSpec_t name = object.spec->srcFileSpec;
    name.fsID = object.fsID;
    name.hl = object.hl;
    name.ll = object.ll;
    return name;
}

// For who trusts that the server has all that it was sent. Older versions are nothing to them.
Rc loseActive(restoreObj& restObj, const std::function<Rc()>& lose) {
    LostObjects lost;
    lost.forEach = [&](const LostObjects::Take& take) {
        for (std::size_t i = 0; i < restObj.list.count(); ++i) {
            const restListEntry entry = restObj.list.entry(i);
            const bool isFile = entry.objType == ObjType::file || entry.objType == ObjType::directory;
            if (!entry.ignore && isFile) take(nameOf(entry), entry.active);
        }
    };
    for (RequestStep* step : backupKinds().steps) step->losesObjects(*restObj.sessP, lost);
    const Rc rc = lose();
    for (RequestStep* step : backupKinds().steps) step->hasLostObjects(*restObj.sessP, lost);
    return rc;
}

// Whoever hears of the run may prevent it.
Rc askFirst(restoreObj& restObj, std::span<restoreSpec* const> unit, RestoreNews question) {
    const bool isAsked = std::ranges::any_of(unit, &restoreSpec::notifyAtStart);
    restObj.notifyInfo.messageText.clear();
    return isAsked && !restObj.list.empty() ? restObj.notify(question) : rc::success;
}

// 2 when no request found anything.
Rc changeUnit(restoreObj& restObj, const ListedChange& change) {
    return restObj.list.empty() ? Rc(abortReason::noMatch) : changeListed(restObj, change);
}

}  // namespace

// --- Archives ---

Rc RetrieveArchives::setUp(restoreObj& restObj, restoreSpec& spec) {
    restObj.rpType = RestoreMode::retrieve;
    spec.latest = true;
    return {};
}

Rc RetrieveArchives::query(restoreObj& restObj, const restoreSpec& spec, const BackupQuery& question,
                           const Take& take, std::size_t& unreadable) {
    SessionObject& session = *restObj.sessP;
    const WantedArchives* const wanted = spec.extras.find<WantedArchives>();
    const ArchiveQuery query{
        .spec = question.spec,
        .objType = question.objType,
        .node = question.node,
        .owner = question.owner,
        .description = wanted ? std::u16string_view(wanted->description) : std::u16string_view(),
        .ordering = 1};
    if (const Rc rc = cuArchQry(session, query); rc.failed()) return rc;
    BackupAnswers answers(session);
    BackupObject object;
    Rc rc;
    while ((rc = cuGetArchQryResp(answers, object)).ok()) {
        if (wanted && wanted->found) wanted->found->insert(object.description);
        if (const Rc taken = take(object); taken.failed()) return taken;
    }
    unreadable = answers.skipped();
    return rc == rc::finished ? rc::success : rc;
}

Rc DeleteArchives::setUp(restoreObj& restObj, restoreSpec& spec) {
    restObj.rpType = RestoreMode::retrieve;
    spec.bringsObjects = false;
    return {};
}

Rc DeleteArchives::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    if (const Rc answer = askFirst(restObj, unit, RestoreNews::archiveDeleteConfirm); answer.failed())
        return answer;
    return changeUnit(restObj, {.done = RestoreNews::archiveDeleted,
                                .tellServer = oneByOne([&](const restListEntry& object) {
                                    return cuArchDel(*restObj.sessP, object.versId);
                                })});
}

Rc SignalRetention::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    const auto signal = unit.back()->extras.get<WantedArchives>().signal;
    const auto tellServer = [&](std::span<const restListEntry> objects) {
        std::vector<std::uint64_t> ids;
        for (const restListEntry& object : objects) ids.push_back(object.versId);
        return cuSignalObj(*restObj.sessP, signal, ids);
    };
    return changeUnit(restObj,
                      {.done = RestoreNews::retentionEvent, .tellServer = tellServer, .most = mostSignalled});
}

// --- Backups ---

Rc ExpireBackups::setUp(restoreObj& restObj, restoreSpec& spec) {
    spec.bringsObjects = false;
    restObj.objState = ObjState::active;
    return {};
}

Rc ExpireBackups::process(restoreObj& restObj, std::span<restoreSpec* const>) {
    return loseActive(restObj, [&] {
        return changeUnit(restObj, {.done = RestoreNews::backupExpired,
                                    .tellServer = oneByOne([&](const restListEntry& object) {
                                        return cuBackDel(*restObj.sessP, nameOf(object), object.objType,
                                                         object.attrib.cgNum);
                                    }),
                                    .toldBefore = true});
    });
}

Rc DeleteBackups::setUp(restoreObj& restObj, restoreSpec& spec) {
    spec.bringsObjects = false;
    if (!spec.pitDate)
        restObj.objState = spec.stateSelector == StateSelector::active     ? ObjState::active
                           : spec.stateSelector == StateSelector::inactive ? ObjState::inactive
                                                                           : ObjState::any;
    // The versions that stay need their folders, which say who may see them.
    spec.filesOnly |= spec.stateSelector != StateSelector::any && !spec.dirsOnly;
    return {};
}

Rc DeleteBackups::process(restoreObj& restObj, std::span<restoreSpec* const> unit) {
    const bool ofImages = done_ == RestoreNews::groupMemberDeleted;
    const Rc answer = askFirst(restObj, unit,
                               ofImages ? RestoreNews::groupDeleteConfirm : RestoreNews::backupDeleteConfirm);
    if (answer.failed()) return answer;
    const Rc rc = loseActive(restObj, [&] {
        return changeUnit(restObj, {.done = done_,
                                    .tellServer = oneByOne([&](const restListEntry& object) {
                                        return cuObjectDel(*restObj.sessP, Repository::backup, object.versId);
                                    }),
                                    .toldBefore = done_ == RestoreNews::groupDeleted});
    });
    // A component's snapshot that stays here goes with its backup.
    const auto isComponent = [](const restoreSpec* spec) {
        return !spec->srcFileSpec.fs.view().starts_with(u"\\\\");
    };
    LocalSnapshots* const kept = current<LocalSnapshots>();
    if (rc.ok() && kept && std::ranges::any_of(unit, isComponent))
        if (const Rc reconciled = kept->lpmPerformReconcile(*restObj.sessP); reconciled.failed())
            ZAR_TRACE(TR_VSS, "rpDoBackDel: LPM reconciliation returned rc=%d.\n", reconciled);
    return rc;
}

}  // namespace zar
