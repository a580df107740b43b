// Archived objects: inserts, queries with their answers, and changes to single
// versions. Migrated objects come in by verbs of the same kind.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"
#include "wire/object_fields.h"

namespace zar::verb {

struct ArchIns : Verb<0x89, 47>, BoundObject {
    Text<VF_DESCR> descr;
    ByteView objInfo;
    std::uint64_t sizeEstimate = 0;
    std::uint8_t spaceWait = 0, mountWait = 0;

    void fields(auto&& field) {
        BoundObject::fields(field);
        ZAR_EACH(field, descr, objInfo);
        field("sizeEstimateHi", "sizeEstimateLo", sizeEstimate);
        ZAR_EACH(field, spaceWait, mountWait);
    }
};

// From version 1 on with an encryption key.
struct ArchInsNorm : Verb<0x92, 70> {
    std::uint8_t version = 2;
    Text<VF_NODE> nodeName, platform, domainName;
    Text<VF_FS> fsName;
    ObjType objType{};
    Text<VF_HL> hl;
    Text<VF_LL> ll;
    Text<VF_NODE> copyGroupName, mgmtClassName;
    Text<VF_OWNER> owner;
    Text<VF_DESCR> descr;
    ByteView objInfo;
    std::uint64_t sizeEstimate = 0;
    dsDate archiveDate;
    std::uint8_t spaceWait = 0, mountWait = 0;
    SecretBytes clientEncrKey;

    void fields(auto&& field) {
        field("version", version);
        if (version != 0) field.variableArea(83);
        ZAR_EACH(field, nodeName, platform, domainName, fsName, objType, hl, ll, copyGroupName, mgmtClassName,
                 owner, descr, objInfo);
        field("sizeEstimateHi", "sizeEstimateLo", sizeEstimate);
        ZAR_EACH(field, archiveDate, spaceWait, mountWait);
        if (version != 0) field("clientEncrKey", clientEncrKey);
    }
};

struct ArchDel : Verb<0x88, 12> {
    std::uint64_t versId = 0;

    void fields(auto&& field) { field("versIdHi", "versIdLo", versId); }
};

struct ArchUpd : Verb<0x8A, 26> {
    std::uint64_t versId = 0;
    std::uint16_t actionVector = 0;
    Text<VF_OWNER> owner;
    ByteView objInfo;
    Text<VF_DESCR, DOENCODE> descr;

    void fields(auto&& field) {
        field("versIdHi", "versIdLo", versId);
        ZAR_EACH(field, actionVector, owner, objInfo, descr);
    }
};

struct ArchRename : Verb<0x98, 42> {
    std::uint8_t version = 0;
    std::uint32_t fsID = 0;
    ObjType objType{};
    std::uint64_t versId = 0;
    Text<VF_NEWHL> newhl;
    Text<VF_NEWLL> newll;

    void fields(auto&& field) {
        ZAR_EACH(field, version, fsID, objType);
        field("versIdHi", "versIdLo", versId);
        ZAR_EACH(field, newhl, newll);
    }
};

// signalType: 1 an event, 2 hold, 3 release.
struct ObjectSignal : Verb<0x50000, 38> {
    std::uint8_t version = 0, signalType = 0;
    ObjectIds versIdList;

    void fields(auto&& field) { ZAR_EACH(field, version, signalType, versIdList); }
};

struct MigrIns : Verb<0x30, 50> {
    std::uint32_t fsID = 0;
    ByteView extObjId;
    std::uint32_t mgmtClass = 0;
    ByteView objInfo;
    Text<VF_TEXT> alias;
    std::uint64_t sizeEstimate = 0;
    std::uint8_t spaceWait = 0, mountWait = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, fsID, extObjId, mgmtClass, objInfo, alias);
        field("sizeEstimateHi", "sizeEstimateLo", sizeEstimate);
        ZAR_EACH(field, spaceWait, mountWait);
    }
};

struct MigrInsNorm : Verb<0x93, 73> {
    std::uint8_t version = 0;
    Text<VF_NODE> nodeName, platform, domainName;
    Text<VF_FS> fsName;
    ByteView extObjId;
    Text<VF_NODE> mgmtClassName;
    ByteView objInfo;
    Text<VF_TEXT> alias;
    std::uint64_t sizeEstimate = 0;
    std::uint8_t spaceWait = 0, mountWait = 0;
    dsDate migrDate;

    void fields(auto&& field) {
        ZAR_EACH(field, version, nodeName, platform, domainName, fsName, extObjId, mgmtClassName, objInfo,
                 alias);
        field("sizeEstimateHi", "sizeEstimateLo", sizeEstimate);
        ZAR_EACH(field, spaceWait, mountWait, migrDate);
    }
};

struct ArchQry : Verb<0x46, 67>, ObjectQuestion {
    std::uint8_t ordering = 0;
    dsDate insDateLowerBound, insDateUpperBound, expDateLowerBound, expDateUpperBound;
    Text<VF_DESCR, DOENCODE> descr;
    std::uint8_t defunct = 0;

    void fields(auto&& field) {
        ObjectQuestion::fields(field);
        ZAR_EACH(field, ordering, insDateLowerBound, insDateUpperBound, expDateLowerBound, expDateUpperBound,
                 descr, defunct);
    }
};

struct ArchDescQry : Verb<0x45, 46> {
    Text<VF_NODE> node;
    Text<VF_DESCR, DOENCODE> descr;
    Text<VF_OWNER, DOENCODE> owner;
    dsDate insDateLowerBound, insDateUpperBound;

    void fields(auto&& field) { ZAR_EACH(field, node, descr, owner, insDateLowerBound, insDateUpperBound); }
};

struct ArchDescQryResp : Verb<0x0F, 44> {
    Text<VF_DESCR> descr;
    Text<VF_FS> fsName;
    std::uint32_t fsId = 0;
    Text<VF_OWNER> owner;
    dsDate insDate;
    std::uint8_t descrVer = 0;
    std::uint16_t codePage = 0;

    void fields(auto&& field) { ZAR_EACH(field, descr, fsName, fsId, owner, insDate, descrVer, codePage); }
};

template <class Order>
struct ArchiveAnswer : StoredObject<Order> {
    dsDate insDate, expDate;
    Text<VF_DESCR> descr;
    std::uint8_t defunct = 0;
    ByteView objInfo;

    void fields(auto&& field) {
        StoredObject<Order>::fields(field);
        ZAR_EACH(field, insDate, expDate, descr, defunct, objInfo);
    }
};

struct ArchQryResp : Verb<0x0D, 69>, ArchiveAnswer<std::uint64_t> {};

struct ArchQryRespEnhanced2 : Verb<0xC3, 97>, ArchiveAnswer<RestoreOrder> {
    std::uint8_t retentionInitiated = 0, objHeld = 0;

    void fields(auto&& field) {
        ArchiveAnswer::fields(field);
        ZAR_EACH(field, retentionInitiated, objHeld);
    }
};

}  // namespace zar::verb
