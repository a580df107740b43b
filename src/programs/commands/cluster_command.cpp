/*
 * Answers the cluster query: it prepares the cluster information, puts the node's state into text,
 * and treats a machine outside a cluster as an answer, not a failure.
 */
#include "cluster/report.h"
#include "cluster/virtual_machines.h"
#include "programs/client.h"
#include "programs/commands/commands.h"
#include "system/codes.h"
#include "system/machine/cluster.h"

namespace zar {

Rc queryCluster(Client&, Console& console, const CommandLine& line) {
    (void)psInitClusterInfoOnce();
    const Rc problem = psIsClusterNodeActive() ? Rc() : psGetClusterInitMsg();
    std::u16string text = psIsClusterNodeActive() ? describeCluster() : std::u16string();
    if (problem == rc::clusterNotRunning) text = u"This machine is no node of a cluster.\n";
    if (line.options.has(u"DETAIL")) text += u'\n' + psShowClusterInfo() + ShowMSCSHyperVMachines();
    while (text.ends_with(u'\n')) text.pop_back();
    if (!text.empty()) console.say(text);
    // The text has already told that there is no cluster, so this ends as success; other problems
    // go on to the caller.
    return problem == rc::clusterNotRunning ? Rc() : problem;
}

}  // namespace zar
