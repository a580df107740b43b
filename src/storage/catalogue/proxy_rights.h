// Which nodes may act for others. The server's settings name both, and a name may be somebody else's later:
// a line counts for the nodes that there were when it was written. Written once more, it counts anew.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "base/rc.h"
#include "storage/catalogue/catalogue.h"
#include "storage/settings/storage_settings.h"

namespace zar {

struct ActingNode {
    std::int64_t agent = 0, target = 0;
    std::string agentName;
};
// Those that may now.
Rc actingNodes(ObjectCatalogue& catalogue, std::vector<ActingNode>& acting);
bool mayActFor(ObjectCatalogue& catalogue, std::int64_t agent, std::int64_t target);

// The lines that the settings have from now on.
Rc enactProxies(ObjectCatalogue& catalogue, std::span<const ProxyRight> lines);

}  // namespace zar
