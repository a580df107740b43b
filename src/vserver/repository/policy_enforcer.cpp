/*
 * Both public methods turn what they are given into object names and hand each name to enforce().
 * That reads the versions of the object, finds the copy group that the newest one names within the
 * active policy set, and removes what exceeds the limits of this group. The first failure ends the
 * run and goes back to the caller; what was removed before it is not restored here.
 */
#include "vserver/repository/policy_enforcer.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/passed_time.h"

namespace zar {

Rc QzcPolicyEnforcer::EnforcePolicy(const std::set<std::uint64_t>& versions) {
    for (const std::uint64_t id : versions) {
        LqVersion version;
        const Rc rc = objects_.find(id, version);
        // An earlier round may have removed this version: when two ids of the set belong to one
        // object, the first of them already thins the whole object.
        if (rc == rc::notFound) continue;
        if (rc.failed()) return rc;
        if (const Rc thinned = enforce(version.name); thinned.failed()) return thinned;
    }
    return {};
}

Rc QzcPolicyEnforcer::PerformDataStoreExpiration(std::span<const LqFileSpace> fileSpaces) {
    for (const LqFileSpace& fileSpace : fileSpaces) {
        lqDbObjQueryCriteria all;
        all.fs = fileSpace.name;
        std::vector<LqVersion> some;
        LqObjectName last;
        Rc rc;
        for (std::u16string goOn; rc.ok();) {
            rc = objects_.query(all, goOn, some);
            // rc::finished comes with the last portion, which is still worked through before the
            // loop ends.
            if (rc.failed() && rc != rc::finished) return rc;
            for (const LqVersion& version : some) {
                // Versions of one object that follow each other are handled once, even when a
                // portion ends between them.
                if (version.name.hl == last.hl && version.name.ll == last.ll) continue;
                last = version.name;
                if (const Rc thinned = enforce(last); thinned.failed()) return thinned;
            }
        }
    }
    return {};
}

Rc QzcPolicyEnforcer::enforce(const LqObjectName& name) {
    if (name.fs.find(u"MAILBOXINFO") != std::u16string::npos) return {};
    std::vector<LqVersion> versions;
    if (const Rc rc = objects_.versionsOf(name, versions); rc.failed()) return rc;
    const auto isGrouped = [](const LqVersion& version) {
        return version.object.groupId != 0 || version.object.leads != 0;
    };
    if (versions.empty() || isGrouped(versions.back())) return {};
    std::erase_if(versions, isGrouped);  // those go with their groups
    const LqObject& newest = versions.back().object;
    const PolicyEntry* const active = activePolicySet(policy_, newest.domain.text);
    const auto group = std::ranges::find_if(policy_, [&](const PolicyEntry& entry) {
        return active && entry.kind == LqEntry::copyGroup && entry.names.domain == newest.domain.text &&
               entry.names.policySet == active->names.policySet &&
               entry.names.mgmtClass == newest.mgmtClass.text &&
               entry.names.copyGroup == newest.copyGroup.text;
    });
    if (group == policy_.end()) return {};  // nobody says that anything may go

    const PolicyValues& values = group->values;
    // At least one version is kept, also where the group says 0.
    const std::size_t kept =
        values.verDataExists == lqNoLimit ? versions.size() : std::max<std::size_t>(values.verDataExists, 1);
    PassedTime passed(dateGetCurrent());
    for (std::size_t i = versions.size(); i-- > 0;) {
        const LqObject& object = versions[i].object;
        // Counted from the newest: of 5 versions with 2 to keep, index 3 gives 5 - 3 = 2 and
        // stays, index 2 gives 3 and goes.
        const bool isTooMany = versions.size() - i > kept;
        // The days run from the insertion: with a limit of 30, a version goes once 31 days have
        // passed, even if the number to keep is not reached.
        const bool isTooOld =
            values.verRetainExtra != lqNoLimit && passed.daysSince(object.inserted) > values.verRetainExtra;
        if (object.state == ObjState::active || !(isTooMany || isTooOld)) continue;
        if (const Rc rc = objects_.remove(object.id); rc.failed()) return rc;
    }
    return {};
}

}  // namespace zar
