/*
 * Looks up bases by id, and builds request lists in which each base still needed stands in front
 * of the first object that needs it.
 */
#include "restore/receiving/deltas.h"

#include <set>

#include "base/answer.h"

namespace zar {

Rc DeltaBases::find(std::uint64_t id, const FileHandle*& data) const {
    const auto base = bases_.find(id);
    if (base == bases_.end()) return answer::retry;
    data = base->second.data;
    return base->second.failure;
}

WithBases::WithBases(const DeltaBases& here, std::span<restListEntry* const> objects) {
    std::set<std::uint64_t> coming;
    for (restListEntry* object : objects) {
        const std::uint64_t id = object->baseId;
        if (id != 0 && !here.has(id) && coming.insert(id).second) {
            // A copy of the object under its base's id. A deque keeps the pointers in all_ valid
            // as it grows.
            restListEntry& base = bases_.emplace_back(*object);
            base.versId = id;
            base.baseId = 0;
            base.isBase = true;
            all_.push_back(&base);
        }
        all_.push_back(object);
    }
}

}  // namespace zar
