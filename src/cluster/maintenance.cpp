/*
 * Takes cluster disks into and out of maintenance mode, and brings a virtual machine's resources
 * offline. Each public change opens the cluster, then the resource by name, and then sends the
 * request; nothing is kept between calls. The cluster may answer that a request is still pending,
 * so the extended mode and the offline requests are followed by polling, paced by clusterWait(),
 * whose failure ends the polling early.
 */
#include "cluster/maintenance.h"

#include <algorithm>
#include <cstring>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/trace/trace.h"
#include "base/trace/trace_diagnostics.h"
#include "cluster/codes.h"
#include "cluster/properties.h"
#include "cluster/waiting.h"
#include "system/machine/cluster.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

// Counts rounds of one second each in waitForChange(). The trace text there spells out the 60 as
// well, so the two change together.
constexpr int longestChange = 60;  // seconds

DWORD queryMaintenance(const OpenedResource& resource, ClusterMaintenance& record) {
    std::vector<BYTE> answer;
    const DWORD error = askResource(resource, resourceControl::queryMaintenanceMode, answer);
    // Cleared first, because the answer may be shorter than the record: fields that it does not
    // reach are then zero. A longer answer is cut to the record's size.
    record = {};
    std::memcpy(&record, answer.data(), std::min(answer.size(), sizeof record));
    return error;
}

// A disk that is on its way offline must not be written to yet. One that does not come back is left to the
// cluster.
Rc waitForChange(const OpenedResource& resource, const std::u16string& name, bool into) {
    const DWORD type = into ? ClusterMaintenance::taken : ClusterMaintenance::notWatched;
    const DWORD state = into ? resourceState::offline : resourceState::online;
    const auto givesUp = [&](const char* why) {
        ZAR_TRACE(TR_CLUSTER, "psSetClusterMaintMode(): '%s': %s. Exit now.\n", name, why);
        // On the way in, giving up is a failure, since the caller is about to write to the disk.
        // On the way out it counts as success.
        return into ? rc::clusterRefuses : Rc();
    };
    for (int seconds = 1; seconds <= longestChange; ++seconds) {
        // The pause comes before the first query, so even a change that is complete at once costs
        // a second.
        if (const Rc rc = clusterWait(1s); rc.failed()) return rc;
        ClusterMaintenance now;
        if (const DWORD error = queryMaintenance(resource, now)) {
            ZAR_TRACE(TR_CLUSTER, "psSetClusterMaintMode(): error %u\n", error);
            return failedStep(
                TR_CLUSTER, "psSetClusterMaintMode",
                formatText(u"ClusterResourceControl()- CLUSCTL_RESOURCE_QUERY_MAINTENANCE_MODE - failed for "
                           u"cluster resource <%s>",
                           name),
                rc::clusterRefuses);
        }
        ZAR_TRACE(TR_CLUSTER, "after %d s: type %u, state %u\n", seconds, now.type, now.internalState);
        // Both have to match. The type alone does not tell that the disk has arrived at offline or
        // online.
        if (now.type == type && now.internalState == state) return {};
        if (now.internalState == resourceState::failed)
            return givesUp("InternalState is ClusterResourceFailed");
    }
    return givesUp("Waited for more than 60 seconds");
}

}  // namespace

Rc psSetClusterMaintMode(const std::u16string& name, MaintenanceMode mode, bool into) {
    (void)psInitClusterInfoOnce();
    // This comes before the check of the name, so without an active cluster even an empty name
    // succeeds.
    if (!psIsClusterNodeActive()) {
        ZAR_TRACE(TR_CLUSTER, "CLUSTER is not installed/active/enabled\n");
        return {};
    }
    if (name.empty()) return rc::invalidParameter;
    const auto fails = [&](std::u16string_view what, DWORD error) {
        ZAR_TRACE(TR_CLUSTER, "psSetClusterMaintMode(): error %u\n", error);
        return failedStep(TR_CLUSTER, "psSetClusterMaintMode", what, rc::clusterRefuses);
    };
    const auto ofResource = [&](std::u16string_view what) {
        return formatText(u"%s failed for cluster resource <%s>", what, name);
    };
    OpenedCluster cluster;
    OpenedResource resource;
    ClusterMaintenance record;
    if (const DWORD error = dsOpenCluster(cluster)) return fails(u"OpenCluster() failed", error);
    if (const DWORD error = dsOpenClusterResource(cluster, name, resource))
        return fails(ofResource(u"OpenClusterResource()"), error);
    if (const DWORD error = queryMaintenance(resource, record))
        return fails(ofResource(u"ClusterResourceControl()- CLUSCTL_RESOURCE_QUERY_MAINTENANCE_MODE:"),
                     error);

    const bool isNormal = mode == MaintenanceMode::normal;
    ZAR_TRACE(TR_CLUSTER, "'%s' goes %s %s mode\n", name, into ? "INTO" : "OUT OF",
              isNormal ? "normal" : "extended");
    record = {into, ClusterMaintenance::taken, resourceState::offline, ClusterMaintenance::mark};
    // The normal mode sends just the leading flag, the extended mode the whole record. The size is
    // what tells the two requests apart, as the control code is the same.
    const DWORD error = tellResource(resource, resourceControl::setMaintenanceMode, &record,
                                     isNormal ? sizeof record.inMaintenance : sizeof record);
    // Pending is fine for the extended mode, because waitForChange() follows. Nothing polls after
    // the normal mode, so there it is a failure.
    if (error && (isNormal || error != ERROR_IO_PENDING))
        return fails(
            ofResource(isNormal
                           ? u"ClusterResourceControl()- CLUSCTL_RESOURCE_SET_MAINTENANCE_MODE - NORMAL"
                           : u"ClusterResourceControl()- CLUSCTL_RESOURCE_SET_MAINTENANCE_MODE - EXTENDED"),
            error);
    return isNormal ? Rc() : waitForChange(resource, name, into);
}

bool dsWaitForResourceToGoOffline(const OpenedResource& resource, std::chrono::milliseconds longest) {
    constexpr auto pause = 500ms;
    // Zero or a negative time leaves no round at all: the answer is then false without a query.
    longest = std::clamp<std::chrono::milliseconds>(longest, 0ms, 5000ms);
    // 5000 ms allow ten queries, the first at once and the last after 4500 ms. A query that fails
    // counts as not offline yet and is repeated.
    for (auto waited = 0ms; waited < longest; waited += pause) {
        DWORD state = 0;
        std::u16string node;
        if (dsGetClusterResourceState(resource, state, node) == 0 && state == resourceState::offline)
            return true;
        if (clusterWait(pause).failed()) return false;
    }
    return false;
}

Rc psTakeVMResourcesOffline(const std::u16string& machine) {
    OpenedCluster cluster;
    if (const DWORD error = dsOpenCluster(cluster)) {
        ZAR_TRACE(TR_CLUSTER, "psTakeVMResourcesOffline(): no cluster, error %u\n", error);
        return rc::refused;
    }
    bool found = false;
    FirstFailure failure;
    // The blank at the end of each type is part of the resource's name: for "web" they are
    // "Virtual Machine Configuration web" and "Virtual Machine web".
    for (const char16_t* const type : {u"Virtual Machine Configuration ", u"Virtual Machine "}) {
        const std::u16string name = type + machine;
        OpenedResource resource;
        if (const DWORD error = dsOpenClusterResource(cluster, name, resource)) {
            ZAR_TRACE(TR_CLUSTER, "'%s' is not there, error %u\n", name, error);
            continue;
        }
        found = true;
        const DWORD error = callCluster(clusterFunctions().OfflineClusterResource, resource.get());
        if (!error || (error == ERROR_IO_PENDING && dsWaitForResourceToGoOffline(resource, 5000ms))) continue;
        ZAR_TRACE(TR_CLUSTER, "Failed to take offline resource '%s', error %u\n", name, error);
        (void)nlMsgTextLogW(2337, name);
        // The loop goes on, so the second resource is still tried when the first one stays online.
        failure.note(rc::clusterDiskStays);
    }
    return found ? failure.result() : rc::refused;
}

}  // namespace zar
