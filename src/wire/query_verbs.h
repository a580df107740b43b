// Questions for backup objects and the answers, one for each object, closed by EndTxn.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"
#include "wire/object_fields.h"

namespace zar::verb {

struct BackActiveQry : Verb<0x60, 9> {
    std::uint32_t fsID = 0;
    ObjType objType{};

    void fields(auto&& field) { ZAR_EACH(field, fsID, objType); }
};

// An object of which only the name is left: a question asks for such ones, an answer is one.
inline constexpr std::uint8_t defunctObject = 2;

struct BackQry : Verb<0x47, 43>, ObjectQuestion {
    ObjState objState{};
    std::uint8_t defunct = 0, ordering = 0;
    dsDate pitRestDate;

    void fields(auto&& field) {
        ObjectQuestion::fields(field);
        ZAR_EACH(field, objState, defunct, ordering, pitRestDate);
    }
};

// Of the next verb's avoidGroupInfo: members of groups that are still built are wanted, too.
inline constexpr std::uint8_t withOpenGroups = 2;

struct BackQryEnhanced3 : Verb<0x3F00, 80>, ObjectQuestion {
    ObjState objState{};
    dsDate pitRestDate;
    std::uint64_t versId = 0;
    std::uint8_t groupType = 0, defunct = 0, ordering = 0;
    std::uint32_t tocSetToken = 0;
    std::uint8_t version = 0, avoidGroupInfo = 0;
    // Not 0: only the last versions of files that are gone, and of no more than these. Older servers tell
    // all.
    std::uint32_t mostGone = 0;

    void fields(auto&& field) {
        ObjectQuestion::fields(field);
        ZAR_EACH(field, objState, pitRestDate);
        field("versIdHi", "versIdLo", versId);
        ZAR_EACH(field, groupType, defunct, ordering, tocSetToken, version, avoidGroupInfo, mostGone);
    }
};

struct BackQryGroups : Verb<0x4E, 43> {
    std::uint8_t version = 3;
    Text<VF_NODE> node;
    std::uint32_t fsID = 0;
    Text<VF_OWNER, DOENCODE> owner;
    std::uint8_t groupType = 0;
    std::uint64_t grpLeader = 0;
    ObjType objType{};
    Text<VF_HL, DOENCODE> hl;
    ObjState objState{};
    std::uint32_t tocSetToken = 0;
    std::uint8_t ordering = 0, avoidGroupInfo = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, version, node, fsID, owner, groupType);
        field("grpLeaderHi", "grpLeaderLo", grpLeader);
        ZAR_EACH(field, objType, hl, objState, tocSetToken, ordering, avoidGroupInfo);
    }
};

// What changed between two moments. Clocks go wrong, so that a moment is also the number that the next
// version got then; 0 where only its date is known. Older servers look at the dates.
struct PITReconQry : Verb<0x4A, 44> {
    Text<VF_NODE> node;
    std::uint32_t fsID = 0;
    ObjType objType{};
    std::uint8_t action = 0;
    dsDate fromDate, toDate;
    std::uint64_t fromNumber = 0, toNumber = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, node, fsID, objType, action, fromDate, toDate);
        field("fromNumberHi", "fromNumberLo", fromNumber);
        field("toNumberHi", "toNumberLo", toNumber);
    }
};

struct PITReconQryResp : Verb<0x4B, 61> {
    std::uint8_t action = 0;
    Text<VF_HL> hl;
    Text<VF_LL> ll;
    std::uint64_t objId = 0;
    std::array<std::uint32_t, 5> restoreOrder{};
    ByteView objInfo;

    void fields(auto&& field) {
        ZAR_EACH(field, action, hl, ll);
        field("objIdHi", "objIdLo", objId);
        ZAR_EACH(field, restoreOrder, objInfo);
    }
};

struct PITReconQryRespEnh : PITReconQryResp {
    static constexpr std::uint32_t code = 0x4C;
    static constexpr std::size_t fixedPart = 99;

    ObjType objType{};
    std::uint8_t groupType = 0;
    std::uint64_t groupObjId = 0;
    std::array<std::uint32_t, 5> baseRestoreOrder{};
    ByteView baseObjInfo;

    void fields(auto&& field) {
        PITReconQryResp::fields(field);
        ZAR_EACH(field, objType, groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        ZAR_EACH(field, baseRestoreOrder, baseObjInfo);
    }
};

struct BackActiveQryResp : Verb<0x61, 36> {
    Text<VF_HL> hl;
    Text<VF_LL> ll;
    std::uint32_t copyGroup = 0, mgmtClass = 0;
    Text<VF_OWNER> owner;
    dsDate insDate;
    std::uint8_t defunct = 0;
    ByteView objInfo;

    void fields(auto&& field) {
        ZAR_EACH(field, hl, ll, copyGroup, mgmtClass, owner, insDate, defunct, objInfo);
    }
};

template <class Order>
struct BackupAnswer : StoredObject<Order> {
    ObjState objState{};
    dsDate insDate, expDate;
    std::uint8_t defunct = 0;
    ByteView objInfo;

    void fields(auto&& field) {
        StoredObject<Order>::fields(field);
        ZAR_EACH(field, objState, insDate, expDate, defunct, objInfo);
    }
};

struct BackQryResp : Verb<0x0E, 66>, BackupAnswer<std::uint64_t> {};

struct BackQryRespEnhanced2 : Verb<0x59, 94>, BackupAnswer<RestoreOrder> {};

struct BackQryRespEnhanced3 : BackQryRespEnhanced2 {
    static constexpr std::uint32_t code = 0x4D;
    static constexpr std::size_t fixedPart = 131;

    std::uint8_t groupType = 0;
    std::uint64_t groupObjId = 0;
    std::array<std::uint32_t, 5> baseRestoreOrder{};
    ByteView baseObjInfo;
    std::uint8_t isGroupLeader = 0, tocStatus = 0;
    GroupMembers groupInfo;
    std::uint8_t objFlags = 0;

    void fields(auto&& field) {
        BackQryRespEnhanced2::fields(field);
        field("groupType", groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        ZAR_EACH(field, baseRestoreOrder, baseObjInfo, isGroupLeader, tocStatus, groupInfo, objFlags);
    }
};

}  // namespace zar::verb
