// Thins the versions of objects by the rules of their copy groups: so many while the object exists,
// and the older ones for so many days. Members of groups stay with their leaders.
#pragma once

#include <set>
#include <span>

#include "vserver/repository/object_database.h"
#include "vserver/repository/policy_database.h"

namespace zar {

class QzcPolicyEnforcer {
public:
    QzcPolicyEnforcer(lqDbObjectDatabase& objects, std::span<const PolicyEntry> policy)
        : objects_(objects), policy_(policy) {}

    // Of the objects that these versions belong to. Versions that are gone are passed over.
    Rc EnforcePolicy(const std::set<std::uint64_t>& versions);
    // Of all objects in these file spaces.
    Rc PerformDataStoreExpiration(std::span<const LqFileSpace> fileSpaces);

private:
    Rc enforce(const LqObjectName& name);

    lqDbObjectDatabase& objects_;
    const std::span<const PolicyEntry> policy_;
};

}  // namespace zar
