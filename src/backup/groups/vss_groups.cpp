#include "backup/groups/vss_groups.h"

#include <memory>
#include <vector>

#include "base/trace.h"

namespace zar {

Rc vssGroupInitializeAttribs(attrib_t& leader, const VssGroupInfo* info) {
    if (!info) return {};
    leader.dep = {};
    leader.dep.attribVersion = info->front();
    leader.dep.special = std::make_shared<const std::vector<std::uint8_t>>(info->begin(), info->end());
    return {};
}

bool snapIsPersistentProviderType(std::uint32_t type) {
    constexpr std::uint32_t system = 3, vlq = 7, enterprise = 10, zyl = 12;
    if (type == system) return testFlag(TEST_IR_SIM_ON_MSVSS);
    return type == vlq || type == enterprise || type == zyl;
}

}  // namespace zar
