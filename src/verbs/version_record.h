// What the server knows of one version of an object.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"

namespace zar {

using RestoreOrder = std::array<std::uint32_t, 5>;  // compares as the server reads its volumes

struct qryRespObj_t {
    std::uint64_t objId = 0;
    std::uint64_t groupObjId = 0;  // leader of its group
    RestoreOrder restoreOrder{};
    RestoreOrder baseRestoreOrder{};  // of the base of a delta
    dsDate insDate, expDate;
    ObjType objType{};
    ObjState objState{};
    std::uint8_t groupType = 0;
    std::uint8_t retentionInitiated = 0, objHeld = 0;  // archive objects
    std::vector<GroupMember> groupMembers;             // the groups it belongs to, when asked for

    bool isActive() const { return objState == ObjState::active; }
    bool isDelta() const { return groupType == groupType::delta && objType == ObjType::delta; }
    bool isMemberOf(std::uint64_t group) const {
        return std::ranges::find(groupMembers, group, &GroupMember::objectId) != groupMembers.end();
    }
};

}  // namespace zar
