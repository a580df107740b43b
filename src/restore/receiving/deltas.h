// Objects that the server has as differences to an earlier version, their base.
//
// Bases come from the server in front of what needs them, and lie beside its place in files without
// a name. The object itself takes the way of all others; only its data is made of the two while it
// is written. So a failure leaves the file that was there, and a killed restore leaves nothing.
//
// A server may send them the other way round: then the object is asked for again, by itself, when
// its base is here.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "filedata/fio.h"
#include "restore/choosing/restore_list.h"
#include "restore/writing/object_place.h"

namespace zar {

class DeltaBases {
public:
    // Null for an object that is neither a base nor stored as a difference.
    std::unique_ptr<ObjectPlace> placeOf(const restListEntry& entry);

    bool has(std::uint64_t id) const { return bases_.contains(id); }
    // One that did not come: who needs it fails for the same reason.
    void failed(std::uint64_t id, Rc why) { bases_[id] = {nullptr, nullptr, why}; }
    void forget(std::uint64_t id) { bases_.erase(id); }
    // answer::retry for one that did not come yet.
    Rc find(std::uint64_t id, const FileHandle*& data) const;

private:
    friend class BasePlace;
    struct Base {
        fioHandlePtr file;
        const FileHandle* data = nullptr;
        Rc failure;
    };
    std::map<std::uint64_t, Base> bases_;
};

// What the server is asked for: some objects, and the bases that are not here yet.
class WithBases {
public:
    WithBases(const DeltaBases& here, std::span<restListEntry* const> objects);
    const std::vector<restListEntry*>& all() const { return all_; }

private:
    std::deque<restListEntry> bases_;
    std::vector<restListEntry*> all_;
};

}  // namespace zar
