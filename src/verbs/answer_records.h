// What all forms of an answer about an object say of its version, for the receivers of this room.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "verbs/version_record.h"

namespace zar {

inline RestoreOrder orderOf(const RestoreOrder& order) {
    return order;
}
inline RestoreOrder orderOf(std::uint64_t order) {
    return {0, 0, 0, static_cast<std::uint32_t>(order >> 32), static_cast<std::uint32_t>(order)};
}

// Replaces the record; its list of groups keeps its memory.
void takeRecord(const auto& verb, qryRespObj_t& record, bool wantsMembers) {
    std::vector<GroupMember> members = std::move(record.groupMembers);
    members.clear();
    record = {};
    record.insDate = verb.insDate;
    record.objState = ObjState::active;
    if constexpr (requires { verb.objState; }) record.objState = verb.objState;
    if constexpr (requires { verb.versId; }) {
        record.objId = verb.versId;
        record.expDate = verb.expDate;
        record.objType = verb.objType;
        record.restoreOrder = orderOf(verb.restoreOrder);
    }
    if constexpr (requires { verb.groupType; }) {
        record.groupType = verb.groupType;
        record.groupObjId = verb.groupObjId;
        if (record.isDelta()) record.baseRestoreOrder = verb.baseRestoreOrder;
        if (wantsMembers)
            for (std::size_t i = 0; i < verb.groupInfo.size(); ++i) members.push_back(verb.groupInfo[i]);
    }
    if constexpr (requires { verb.objHeld; }) {
        record.retentionInitiated = verb.retentionInitiated;
        record.objHeld = verb.objHeld;
    }
    record.groupMembers = std::move(members);
}

}  // namespace zar
