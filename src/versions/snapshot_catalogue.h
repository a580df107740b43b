// The snapshots that local versions rest on, as this machine has them.
#pragma once

#include <string>
#include <vector>

#include "base/rc.h"
#include "versions/plan.h"

namespace zar {

class SnapshotCatalogue {
public:
    virtual ~SnapshotCatalogue() = default;

    // A failure when they can't all be listed.
    virtual Rc querySnapshots(std::vector<KeptSnapshots>& found) = 0;
    // Of one set; none of it for what only its filer knows.
    virtual std::vector<KeptVolume> volumesOf(const std::u16string& /*setId*/) { return {}; }
    // Whether a folder can have one more beside those that there are, or could without a set of them.
    virtual bool hasRoom(const std::u16string& /*folder*/, const std::u16string& /*withoutSet*/ = {}) {
        return true;
    }
    // From now on they are removed only when their version goes.
    virtual Rc registerSnapshots(const std::u16string& setId, bool& stillMade) = 0;
    // Of a version that another machine has taken: their disk is here now. Else rc::notFound.
    virtual Rc importSnapshots(const std::u16string& setId) = 0;
    virtual Rc deleteSnapshots(const std::u16string& setId) = 0;
};

// Those of platform/snapshots/.
SnapshotCatalogue& machineSnapshots();

}  // namespace zar
