#include "vm/mover/backup_queries.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/codes.h"
#include "base/text/dates.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "settings/client_options.h"
#include "settings/current_options.h"
#include "system/codes.h"
#include "vm/mover/object_info.h"
#include "vm/mover/server_groups.h"
#include "vm/mover/session_start.h"

namespace zar {
namespace {

constexpr std::uint8_t active = 1, inactive = 2, anyState = 255;

std::u16string_view applicationOf(const SessionObject& session) {
    return session.options()->vmBackupType == VmBackupType::hyperVFull ? hyperVApplication
                                                                       : vmwareApplication;
}

}  // namespace

dsDate vmReadTimeStamp(std::u16string_view text) {
    constexpr std::size_t length = 14;
    if (text.size() != length || text.find_first_not_of(u"0123456789") != text.npos) return {};
    return dateFromWString(text);
}

dsDate vmBackupTime(const vmQueryEntry& entry) {
    VmObjInfo info;
    return vmGetObjInfoVM(entry.objInfo, info).ok() ? vmReadTimeStamp(info.timestamp) : dsDate();
}

bool vmCompareBackupsByTime(const vmQueryEntry& a, const vmQueryEntry& b) {
    return a.objId < b.objId;
}

Rc vmVddkQueryVM(const std::shared_ptr<SessionObject>& session, const VmBackupQuery& query,
                 std::vector<vmQueryEntry>& found, vmAPISendData* api) {
    std::unique_ptr<vmAPISendData> own;
    if (!api) {
        if (!session) return rc::systemError;
        if (const Rc rc = vmVddkQueryVMInit(session, own); rc.failed()) return rc;
        api = own.get();
    }
    std::vector<vmQueryEntry> all;
    FirstFailure failure;
    failure.note(api->queryAll({.type = query.groupLeader ? apiQuery::groupMembers : apiQuery::backups,
                                .name = query.name,
                                .leader = query.groupLeader,
                                .objState = query.objState},
                               all));
    if (own) failure.note(vmVddkQueryVMTerm(std::move(own)));
    if (failure.result().failed()) return failure.result();
    if (query.groupLeader == 0 && !query.dateLimit.isZero()) {
        const vmQueryEntry* newest = nullptr;
        for (const vmQueryEntry& entry : all)
            if (vmBackupTime(entry) <= query.dateLimit && (!newest || vmCompareBackupsByTime(*newest, entry)))
                newest = &entry;
        if (newest) found.push_back(*newest);
        return {};
    }
    std::ranges::move(all, std::back_inserter(found));
    return {};
}

Rc vmVddkQueryMachines(vmAPISendData& api, std::vector<vmQueryEntry>& found) {
    const VmObjectName everything{vmFileSpaceOf(u"*"), {}, {}};
    return api.queryAll({.type = apiQuery::fileSpaces, .name = everything}, found);
}

Rc vmVddkQueryBackups(vmAPISendData& api, const VmBackupsOf& query, std::vector<vmQueryEntry>& found) {
    const bool ofMoment = !query.dateLimit.isZero();
    const std::uint8_t asked = ofMoment || query.objState == inactive ? anyState : query.objState;
    VmLastBackup last;
    if (const Rc rc = VmVddkGetLastBackupInfo(api, query.vmName, query.fs, last); rc.failed()) return rc;
    const bool isIncremental = last.incrJob != 0;
    const auto ask = [&](std::u16string_view leaderHl) {
        return vmVddkQueryVM(nullptr,
                             {.name = vmLeaderName(query.fs, leaderHl, query.vmName),
                              .objState = asked,
                              .dateLimit = query.dateLimit},
                             found, &api);
    };
    if (!query.skipIncr)
        if (const Rc rc = ask(incrLeaderHl); rc.failed()) return rc;
    if (query.objState == active && !ofMoment && !found.empty()) {
        if (isIncremental) return {};
        found.clear();
    }
    if (const Rc rc = ask(fullLeaderHl); rc.failed()) return rc;
    std::ranges::stable_sort(found, vmCompareBackupsByTime);
    if (ofMoment) {
        if (found.size() > 2) return rc::notUsable;
        if (found.size() == 2) found.erase(found.begin());
    }
    for (vmQueryEntry& entry : found)
        if (entry.hl == (isIncremental ? fullLeaderHl : incrLeaderHl)) entry.objState = inactive;
    if (query.objState == inactive) {
        const auto current = std::ranges::find(found.rbegin(), found.rend(), active, &vmQueryEntry::objState);
        if (current != found.rend()) found.erase(std::next(current).base());
    }
    // Without the full one that they belong to they are of no use.
    if (query.objState != active && !ofMoment)
        found.erase(found.begin(), std::ranges::find(found, fullLeaderHl, &vmQueryEntry::hl));
    return {};
}

Rc vmVddkQueryVMInit(const std::shared_ptr<SessionObject>& session, std::unique_ptr<vmAPISendData>& api,
                     bool reuse, const VmQueryAs& as) {
    if (reuse && api) return {};
    if (!as.asNode.empty() && !as.fromNode.empty()) {
        ZAR_TRACE(TR_VMGEN,
                  "vmVddkQueryVMInit(): Error.  Asnode and Fromnode are mutually exclusive options.\n");
        return rc::refused;
    }
    std::u16string options;
    if (!as.asNode.empty()) options = formatText(u"-asnode=%s", as.asNode);
    if (!as.fromNode.empty()) options = formatText(u"-fromnode=%s", as.fromNode);
    if (!as.fromNode.empty() && !as.fromOwner.empty()) options += formatText(u" -fromowner=%s", as.fromOwner);
    api = std::make_unique<vmAPISendData>();
    const Rc rc = VmStartAPISession(session, *api,
                                    {.disableDedup = true,
                                     .application = applicationOf(*session),
                                     .options = options,
                                     .blankAsNode = !as.fromNode.empty()});
    if (rc.failed()) api.reset();
    return rc;
}

Rc vmVddkQueryVMTerm(std::unique_ptr<vmAPISendData> api) {
    return api ? api->endSession() : Rc();
}

}  // namespace zar
