/*
 * Gathers the objects of one disk from several server groups into maps keyed by megablock and job,
 * so that a table or data object can be looked up straight from a bitmap's entry. Each group is
 * listed by a query of its own, and objects whose names parse are sorted in by kind. The maps are
 * added to and never cleared, so each disk needs a fresh DiskObjects.
 */
#include "vm/chains/disk_objects.h"

#include "vm/tables/object_names.h"

namespace zar {
namespace {

void take(const JobObject& object, std::uint64_t length, DiskObjects& objects) {
    const DiskObjects::Part part{object.megablock, object.job};
    if (object.kind == JobObject::Kind::data) {
        objects.data[part] = object.id;
        objects.lengths[part] = length;
    }
    if (object.kind == JobObject::Kind::control) objects.tables[part] = object.id;
    // Equal jobs pass too, so a bitmap whose job equals the initial bitmapJob is still taken.
    if (object.kind == JobObject::Kind::bitmap && object.job >= objects.bitmapJob) {
        objects.bitmapJob = object.job;
        objects.bitmap = object.id;
    }
}

Rc listGroup(vmAPISendData& api, const VmObjectName& any, std::uint64_t group, DiskObjects& objects) {
    if (const Rc rc = api.beginQuery({.type = apiQuery::groupMembers, .name = any, .leader = group});
        rc.failed())
        return rc;
    FirstFailure failure;
    vmQueryResp found;
    Rc rc;
    while ((rc = api.getNextQueryResp(found)) == moreFollows) {
        JobObjects one;
        if (one.add(found.hl, found.ll, found.objId).ok())
            take(one.all().front(), found.sizeEstimate, objects);
    }
    // A group without objects ends with noMatch, which is no failure.
    if (rc != Rc(apiRc::noMatch)) failure.note(rc);
    failure.note(api.endQuery());
    return failure.result();
}

}  // namespace

Rc vmListDiskObjects(vmAPISendData& api, const std::u16string& fs, std::span<const std::uint64_t> groups,
                     DiskObjects& objects) {
    for (const std::uint64_t group : groups)
        if (const Rc rc = api.despiteLostLines([&] {
                return listGroup(api, {fs, {}, {}}, group, objects);
            });
            rc.failed())
            return rc;
    return {};
}

}  // namespace zar
