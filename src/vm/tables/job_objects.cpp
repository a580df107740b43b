/*
 * Collects the objects of a disk from their names and answers questions about them. add() turns
 * each pair of names into a JobObject or refuses it, sorted() orders the list in place, and
 * hasTablesForAllData() works in any order.
 */
#include "vm/tables/job_objects.h"

#include <algorithm>
#include <map>
#include <tuple>

#include "base/trace/trace.h"
#include "localdb/codes.h"
#include "vm/tables/codes.h"
#include "vm/tables/object_names.h"

namespace zar {
namespace {

auto place(const JobObject& object) {
    // False sorts before true, so bitmaps lead; within a megablock the tables come before the
    // data, each by ascending job.
    return std::tuple(object.kind != JobObject::Kind::bitmap, object.megablock, object.kind, object.job);
}

}  // namespace

Rc JobObjects::add(std::u16string_view highLevel, std::u16string_view lowLevel, std::uint64_t id) {
    const auto job = vmCommonParseJobNumber(highLevel);
    JobObject object{JobObject::Kind::bitmap, {}, job.value_or(JobNumber()), id};
    // Tested before the megablock is parsed, since a bitmap has no number in its name and gets the
    // default one.
    const bool isBitmap = lowLevel.ends_with(bitmapName);
    const auto megablock = isBitmap ? std::optional(Megablock()) : vmCommonParseMblkNumber(lowLevel);
    const bool isData = lowLevel.ends_with(u".DAT");
    if (!job || !megablock || (!isData && !lowLevel.ends_with(u".CTL"))) {
        ZAR_TRACE(TR_VMBACK, "JobObjects: %s%s (%llu) has no job or megablock\n", highLevel, lowLevel, id);
        return rc::pathNotFound;
    }
    object.megablock = *megablock;
    if (!isBitmap) object.kind = isData ? JobObject::Kind::data : JobObject::Kind::control;
    objects_.push_back(object);
    return rc::success;
}

// The reference is to the list itself, so a later add() or a change through all() affects it.
const std::vector<JobObject>& JobObjects::sorted() {
    const auto before = [](const JobObject& a, const JobObject& b) { return place(a) < place(b); };
    if (!std::is_sorted(objects_.begin(), objects_.end(), before))
        std::sort(objects_.begin(), objects_.end(), before);
    return objects_;
}

bool JobObjects::hasTablesForAllData() const {
    std::map<Megablock, JobNumber> newest;
    for (const JobObject& object : objects_)
        if (object.kind == JobObject::Kind::control) {
            JobNumber& job = newest.try_emplace(object.megablock, object.job).first->second;
            job = std::max(job, object.job);
        }
    // Tables of job 5 cover data of jobs 3 and 5, but not of job 7. An empty list passes.
    return std::ranges::all_of(objects_, [&](const JobObject& object) {
        if (object.kind != JobObject::Kind::data) return true;
        const auto table = newest.find(object.megablock);
        return table != newest.end() && table->second >= object.job;
    });
}

}  // namespace zar
