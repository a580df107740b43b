/*
 * Thins out the last backup's objects to those that the new tables still refer to. It walks the
 * sorted list one megablock at a time, and replaces the caller's list only after all megablocks
 * have passed.
 */
#include "vm/tables/kept_objects.h"

#include <algorithm>

#include "base/trace/trace.h"
#include "vm/tables/codes.h"

namespace zar {

Rc VmFilterOutObsoleteItems(VolumeControl& tables, JobObjects& objects) {
    // A copy, because sorted() returns a reference to the list that is replaced at the end.
    const std::vector<JobObject> before = objects.sorted();
    std::vector<JobObject> kept;
    for (auto object = before.begin(); object != before.end();) {
        if (object->kind == JobObject::Kind::bitmap) {
            ++object;
            continue;
        }
        const Megablock megablock = object->megablock;
        const JobNumber newest = tables.getJobIdForMegablock(megablock);
        if (newest != tables.job().job) {  // nothing of it has changed
            for (; object != before.end() && object->megablock == megablock; ++object)
                kept.push_back(*object);
            continue;
        }
        // If the new table names jobs 3, 5 and 9 and this is job 9, the data of 3 and 5 stays;
        // that of job 4 and the older tables go.
        std::set<JobNumber> needed;
        if (Rc rc = tables.jobsOf(megablock, needed); rc.failed()) return rc;
        needed.erase(tables.job().job);  // its own objects are there already

        for (; object != before.end() && object->megablock == megablock; ++object)
            if (object->kind == JobObject::Kind::data && needed.erase(object->job) != 0)
                kept.push_back(*object);
        // What is left are jobs that the table names but that have no data object in the list.
        if (!needed.empty()) {
            ZAR_TRACE(TR_VMBACK, "megablock 0x%X: data is missing at the server\n", megablock.value);
            return rc::tablesDamaged;
        }
    }
    objects.all() = std::move(kept);
    return rc::success;
}

}  // namespace zar
