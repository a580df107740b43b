#include "cluster/waiting.h"

#include "base/current.h"
#include "base/threads/threads.h"

namespace zar {

Rc ClusterClock::wait(std::chrono::milliseconds time) {
    return psThreadDelay(time);
}

Rc clusterWait(std::chrono::milliseconds time) {
    ClusterClock usual;
    ClusterClock* const present = current<ClusterClock>();
    return (present ? *present : usual).wait(time);
}

}  // namespace zar
