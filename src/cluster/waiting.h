// Clusters need time. Who waits for one goes by this clock, so that a test need not.
#pragma once

#include <chrono>

#include "base/codes.h"

namespace zar {

class ClusterClock {
public:
    virtual ~ClusterClock() = default;
    virtual Rc wait(std::chrono::milliseconds time);
};

// rc::abortedByUser when the thread is asked to stop.
Rc clusterWait(std::chrono::milliseconds time);

}  // namespace zar
