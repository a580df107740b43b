// Keeps whole what containers tell (description.h): before one is removed, what it has told of
// others is told again elsewhere; and what was never told, or did not reach the disk, is told now.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <utility>

#include "storage/catalogue/object_changes.h"
#include "storage/object_store.h"

namespace zar {

class Retelling {
public:
    // Of a container whose own versions are gone.
    explicit Retelling(std::uint32_t container) : container_(container) {}

    Rc add(ByteView facts);
    std::size_t size() const { return versions_.size() + rows_.size() + emptied_.size(); }
    // As things are now; then there is nothing left to tell.
    Rc tell(ObjectCatalogue& catalogue, ObjectChanges& changes);

private:
    const std::uint32_t container_;
    std::map<std::uint64_t, std::uint32_t> versions_;  // and where their data was
    std::map<std::pair<std::uint32_t, Repository>, std::uint64_t> emptied_;
    std::set<std::pair<Told, std::int64_t>> rows_;
};

Rc describeUntold(ObjectStore& store, const PolicySet& policy);

}  // namespace zar
