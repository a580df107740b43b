/*
 * Starts and stops the cluster service on nodes, and collects the nodes where it runs.
 * psEnumNodesAndResources() drives most of it: one walk over nodes and resources starts the
 * service where it is down and takes the cluster's name offline when it comes by. A node's failure
 * is logged and does not end the walk, so callers get a shorter list instead of an error. Pauses
 * go through clusterWait(), and a failed pause ends the waiting with what is known by then.
 */
#include "cluster/nodes.h"

#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "cluster/functions.h"
#include "cluster/waiting.h"
#include "platform/processes/services.h"

namespace zar {
namespace {

using namespace std::chrono_literals;

constexpr const WCHAR* service = u"clussvc";

void logFailure(std::string_view operation, std::string_view function, const std::u16string& node,
                DWORD error) {
    (void)errorLogWrite(
        formatNarrow("%s(): %s for node %s err='%s', rc=%d.", operation, function, node, "", error));
}

DWORD stateOf(const std::u16string& node) {
    DWORD state = 0;
    std::u16string name;
    return dsGetNodeClusterState(node, state, name) ? unknownClusterState : state;
}

// The service takes its time after it was told to start.
DWORD waitWhileNotRunning(const std::u16string& node) {
    constexpr std::chrono::seconds pause = 2s, longest = 10min;
    DWORD state = stateOf(node);
    // With pauses of 2 s this makes at most 300 rounds. Any state but notRunning ends the wait, so
    // the caller still has to compare the answer with running.
    for (std::chrono::milliseconds waited{}; state == nodeClusterState::notRunning && waited < longest;
         waited += pause) {
        if (clusterWait(pause).failed()) break;
        state = stateOf(node);
    }
    (void)errorLogWrite(formatNarrow("GetNodeClusterState() for node %s state=%u.", node, state));
    return state;
}

// A paused cluster is asked again.
DWORD enumerate(const OpenedCluster& cluster, const char*& asked, auto visit) {
    for (int retries = 1;; ++retries) {
        bool begun = false;
        const DWORD error = forEachInCluster(
            cluster, clusterItem::node | clusterItem::resource,
            [&](DWORD kind, const std::u16string& name) {
                begun = true;
                return visit(kind, name);
            },
            &asked);
        // Once an item has been visited there is no second attempt, because it would visit the
        // same nodes again and list them twice. Otherwise there are four attempts, with three
        // pauses between them.
        if (error != ERROR_SHARING_PAUSED || begun || retries > 3) return error;
        ZAR_TRACE(TR_CLUSTER, "Wait 5 seconds and retry #%d\n", retries);
        if (clusterWait(5s).failed()) return error;
    }
}

void takeNameOffline(const OpenedCluster& cluster, const std::u16string& name) {
    OpenedResource resource;
    if (const DWORD error = dsOpenClusterResource(cluster, name, resource)) {
        ZAR_TRACE(TR_CLUSTER, "'%s' can't be opened, error %u. Error is ignored\n", name, error);
        return;
    }
    const DWORD error = callCluster(clusterFunctions().OfflineClusterResource, resource.get());
    // Pending is accepted and not waited for, unlike in psTakeVMResourcesOffline().
    if (error && error != ERROR_IO_PENDING) (void)nlMsgTextLogW(1672, name, error);
}

}  // namespace

std::vector<std::u16string> psEnumNodesAndResources() {
    std::vector<std::u16string> running;
    OpenedCluster cluster;
    if (const DWORD error = dsOpenCluster(cluster)) {
        (void)nlMsgTextLogW(1675, "OpenCluster()", error);
        return running;
    }
    const char* asked = nullptr;
    const DWORD error = enumerate(cluster, asked, [&](DWORD kind, const std::u16string& name) {
        if (kind == clusterItem::resource) {
            if (StriCmp(name, std::u16string_view(u"Cluster Name")) == 0) takeNameOffline(cluster, name);
            return true;
        }
        DWORD state = stateOf(name);
        // The state is asked anew only after a successful start. Otherwise it stays notRunning and
        // the node is left out.
        if (state == nodeClusterState::notRunning && psStartMSClusterService(name)) state = stateOf(name);
        if (state == nodeClusterState::running) running.push_back(name);
        return true;
    });
    // The nodes found before the error are still returned.
    if (error) (void)nlMsgTextLogW(1675, asked, error);
    return running;
}

bool psStartMSClusterService(const std::u16string& node) {
    constexpr DWORD onItsWay = 24;
    DWORD error = 0;
    bool started = StartSvc(node.c_str(), service, error);
    // This is logged before the wait below, so the entry can also stand for a node that does come
    // up later.
    if (!started) logFailure("psStartMSClusterService", "StartSvc", node, error);
    // Just this one error is worth waiting for; after any other the answer is false at once.
    if (!started && error == onItsWay) started = waitWhileNotRunning(node) == nodeClusterState::running;
    ZAR_TRACE(TR_CLUSTER, "the cluster service runs on %s: %s\n", node, started ? "yes" : "no");
    return started;
}

bool psStopMSClusterService(const std::u16string& node) {
    DWORD error = 0;
    const bool stopped = StopSvc(node.c_str(), service, error);
    if (!stopped) logFailure("psStopMSClusterService", "StopSvc", node, error);
    return stopped;
}

void psStartClusterServices(const std::vector<std::u16string>& nodes) {
    for (const std::u16string& node : nodes) {
        ZAR_TRACE(TR_CLUSTER, "Start the cluster service on node %s...\n", node);
        if (!psStartMSClusterService(node)) (void)nlMsgTextLogW(1673, node);
    }
}

}  // namespace zar
