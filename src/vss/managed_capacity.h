// How much data is protected by snapshots: what lies on this machine as versions, and what the server
// was told of, for all machines that act for the same node.
//
//     VssCapacity capacity;
//     Rc rc = vssGetCapacityInfo(session, protectedVolumes, {}, capacity);
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "versions/capacity.h"

namespace zar {

class SessionObject;

inline constexpr std::u16string_view protectedVolumes = u"JQT Filesystem Volume";

struct VssCapacity {
    std::u16string node, computer;
    std::uint16_t product = 0;
    LocalCapacity local;
    std::uint64_t serverVolumes = 0;
    std::uint64_t serverCapacity = 0;  // MiB
    bool isCopyManager = false;        // the server only manages copies of storage systems
};

// rc::leftOut for an unknown product, or when local versions are switched off. `asNode` adds what the server
// knows of that node; the session speaks for its own one again afterwards.
Rc vssGetCapacityInfo(SessionObject& session, std::u16string_view product, std::u16string_view asNode,
                      VssCapacity& capacity);

struct VolumeCapacity {
    std::u16string volume;
    std::uint64_t capacity = 0;  // bytes, the largest that was seen
};
Rc vssQueryManagedCapacity(SessionObject& session, std::vector<VolumeCapacity>& volumes);
// Also of that node, unless it is empty.
Rc vssQueryManagedCapacity(SessionObject& session, std::u16string_view asNode,
                           std::vector<VolumeCapacity>& volumes);
// By the name of an object at the server: "\HIGH\LOW\VOLUME". Another name adds nothing.
void addToManagedCapacityList(std::u16string_view hl, std::vector<VolumeCapacity>& volumes);

}  // namespace zar
