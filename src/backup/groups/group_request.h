// What a request has whose objects become a group at the server: among its extras.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "backup/backup_spec.h"
#include "verbs/high_level_queries.h"

namespace zar {

// Management class and copy group of a group's objects.
struct GroupVals {
    std::uint32_t mgmtClass = 0, copyGroup = 0;
};

struct RequestGroups;

struct GroupRequest {
    std::uint32_t mode = 0;           // file-space id of the group
    std::u16string text, fsName;      // its name, its virtual file space
    std::uint64_t handle = 0;         // object id of the master group
    std::uint64_t prior = 0;          // of the part of the last full one that has the same file space
    RequestGroups* groups = nullptr;  // in it, while it is open: one for each file space of the members
    bool bindRoot = false;
    GroupVals vals;
    std::shared_ptr<const fileSpec_t> list;  // is sent as a request of its own when all went well
};

// The group that objects join by their numbers when they need not be sent; null for none.
inline const GroupRequest* groupToJoin(const baSpec& spec) {
    static const GroupRequest unknown;
    if (spec.opType != RequestType::groupIncremental) return nullptr;
    const auto* const group = spec.extras.find<GroupRequest>();
    return group ? group : &unknown;
}

inline GroupCheck memberCheck(const GroupRequest* group) {
    return group ? GroupCheck{GroupCheck::Kind::member, group->handle} : GroupCheck{};
}

}  // namespace zar
