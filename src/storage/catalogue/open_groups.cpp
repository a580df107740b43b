/*
 * Decides whether an object still lies in unfinished groups alone. hide() lists the leaders of one
 * version, and a single one that is not open is enough to show it. isOpen() climbs from a leader
 * to the outermost groups and keeps the answer in known_, so that members of one group cost one
 * climb.
 */
#include "storage/catalogue/open_groups.h"

#include <vector>

#include "verbs/group_queries.h"

namespace zar {

bool OpenGroups::hide(const StoredVersion& version, Rc& rc) {
    if (!(version.flags & StoredVersion::isMember)) return false;
    std::vector<std::uint64_t> leaders;
    rc = sql_.list(leaders, "SELECT leader FROM members WHERE member = ? AND type <> ?", version.id,
                   groupType::delta);
    for (const std::uint64_t leader : leaders)
        if (rc.failed() || !isOpen(leader, rc)) return false;
    // Without any leader the loop has refused nothing, yet there is no group to wait for.
    return !leaders.empty();
}

// Groups lie in groups: the outermost ones tell. Clients could lead in a circle.
bool OpenGroups::isOpen(std::uint64_t leader, Rc& rc) {
    const auto [known, isNew] = known_.try_emplace(leader, false);
    if (!isNew) return known->second;
    // UNION drops ids that were met before, which ends the climb in a circle. A circle that
    // nothing leads has no outermost group and gives no row: open stays false, and the members are
    // shown.
    SqlRows rows = sql_.query(
        "WITH RECURSIVE above(id) AS (VALUES(?1) UNION SELECT m.leader FROM members m "
        "JOIN above a ON m.member = a.id WHERE m.type <> ?2) "
        "SELECT o.path FROM above a CROSS JOIN objects o ON o.id = a.id "
        "WHERE NOT EXISTS (SELECT 1 FROM members m WHERE m.member = a.id AND m.type <> ?2)",
        leader, groupType::delta);
    bool open = false, complete = false;
    while (rows.next()) (isOpenGroup(nameText(rows.bytes(0))) ? open : complete) = true;
    rc = rows.result();
    return known->second = open && !complete;
}

}  // namespace zar
