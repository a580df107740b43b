// Changes to backup objects. What the server can do chooses between the forms
// of an insert; the objects' data follows it, see data_verbs.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"
#include "wire/object_fields.h"

namespace zar::verb {

struct BackIns : Verb<0x8D, 43>, BoundObject {
    ByteView objInfo;
    std::uint64_t sizeEstimate = 0;
    std::uint8_t spaceWait = 0, mountWait = 0;

    void fields(auto&& field) {
        BoundObject::fields(field);
        field("objInfo", objInfo);
        field("sizeEstimateHi", "sizeEstimateLo", sizeEstimate);
        ZAR_EACH(field, spaceWait, mountWait);
    }
};

struct BackInsEnhanced : BackIns {
    static constexpr std::uint32_t code = 0xC6;
    static constexpr std::size_t fixedPart = 79;

    ByteView recogToken;
    std::uint8_t sendClientHdr = 0;
    ByteView clientDataHdr;

    void fields(auto&& field) {
        BackIns::fields(field);
        ZAR_EACH(field, recogToken, sendClientHdr, clientDataHdr);
    }
};

// "Norm": by the names of file space, class and copy group in place of their numbers.
template <std::size_t longestLowLevel>
struct NamedBackup {
    std::uint8_t version = 0;
    Text<VF_NODE> nodeName, platform, domainName;
    Text<VF_FS> fsName;
    ObjType objType{};
    Text<VF_HL> hl;
    Text<VF_LL, NOENCODE, longestLowLevel> ll;
    Text<VF_NODE> copyGroupName, mgmtClassName;
    Text<VF_OWNER> owner;
    ByteView objInfo;
    std::uint64_t sizeEstimate = 0;
    dsDate backupDate;
    std::uint8_t spaceWait = 0, mountWait = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, version, nodeName, platform, domainName, fsName, objType, hl, ll, copyGroupName,
                 mgmtClassName, owner, objInfo);
        field("sizeEstimateHi", "sizeEstimateLo", sizeEstimate);
        ZAR_EACH(field, backupDate, spaceWait, mountWait);
    }
};

struct BackInsNorm : Verb<0x8F, 66>, NamedBackup<longestField> {};

struct BackInsNormEnhanced : Verb<0xC5, 104>, NamedBackup<maxLowLevel> {
    std::uint8_t groupType = 0;
    std::uint64_t groupObjId = 0;
    std::uint8_t objBackState = 0, sendClientHdr = 0;
    ByteView clientDataHdr, recogToken;
    SecretBytes clientEncrKey;
    std::uint8_t bypassRecogToken = 0;
    std::uint32_t metaDataSize = 0;

    void fields(auto&& field) {
        NamedBackup::fields(field);
        field("groupType", groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        ZAR_EACH(field, objBackState, sendClientHdr);
        field.later("clientDataHdr", clientDataHdr);
        field("recogToken", recogToken);
        field.place();
        ZAR_EACH(field, clientEncrKey, bypassRecogToken, metaDataSize);
    }
};

struct BackDel : Verb<0x8C, 21>, ObjectIdentity {};

// actionVector: 1 the owner changes, 2 the attribute block.
struct BackUpd : Verb<0x91, 31>, ObjectIdentity {
    std::uint16_t actionVector = 0;
    Text<VF_OWNER> owner;
    ByteView objInfo;

    void fields(auto&& field) {
        ObjectIdentity::fields(field);
        ZAR_EACH(field, actionVector, owner, objInfo);
    }
};

struct BackRebind : Verb<0x90, 25>, ObjectIdentity {
    std::uint32_t newMgmtClass = 0;

    void fields(auto&& field) {
        ObjectIdentity::fields(field);
        field("newMgmtClass", newMgmtClass);
    }
};

struct BackRename : Verb<0x96, 25> {
    std::uint32_t fsID = 0;
    ObjType objType{};
    Text<VF_HL> hl;
    Text<VF_LL> ll;  // a "*" in it is a letter
    Text<VF_NEWHL> newhl;
    Text<VF_NEWLL> newll;

    void fields(auto&& field) { ZAR_EACH(field, fsID, objType, hl, ll, newhl, newll); }
};

struct BackRenameEnhanced : BackRename {
    static constexpr std::uint32_t code = 0x97;
    static constexpr std::size_t fixedPart = 43;

    std::uint8_t version = 0, merge = 0, forceMerge = 0;

    void fields(auto&& field) {
        field("version", version);
        BackRename::fields(field);
        ZAR_EACH(field, merge, forceMerge);
    }
};

struct ObjectDel : Verb<0x9A, 30> {
    std::uint8_t version = 0;
    Repository repository{};
    std::uint64_t versId = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, version, repository);
        field("versIdHi", "versIdLo", versId);
    }
};

struct GroupHandler : Verb<0x3E00, 47> {
    GroupAction action{};
    std::uint8_t groupType = 0, version = 0;
    std::uint64_t leaderId = 0;
    ObjectIds objList;

    void fields(auto&& field) {
        ZAR_EACH(field, action, groupType, version);
        field("leaderIdHi", "leaderIdLo", leaderId);
        field("objCount", "objList", objList);
    }
};

}  // namespace zar::verb
