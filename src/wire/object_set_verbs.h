// Sets of objects that were written to volumes of their own: queries, and the
// verbs that stand on such volumes.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"
#include "wire/object_fields.h"

namespace zar::verb {

// Asks for sets by node, owner and description within a range of dates; ObjectDescQryResp is the
// answer. A visitor learns of the members through fields alone, so a new member has to be added to
// that list as well. As fields is not const, a visitor can fill the members as well as read them,
// but a const verb cannot be visited.
struct ObjectDescQry : Verb<0xB8, 48> {
    std::uint8_t version = 1;
    Text<VF_NODE> node;
    Text<VF_DEVCLASS, DOENCODE> descr;
    Text<VF_OWNER, DOENCODE> owner;
    // Both bounds have the same type, so swapping them in fields would still compile and would
    // turn the range round.
    dsDate insDateLowerBound, insDateUpperBound;
    std::uint8_t objectSetType = 0, objectSetDataType = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, version, node, descr, owner, insDateLowerBound, insDateUpperBound, objectSetType,
                 objectSetDataType);
    }
};

// Describes one set. The version starts at 0, where the question starts at 1, so a fresh answer
// claims no version until one is filled in.
struct ObjectDescQryResp : Verb<0xB9, 38> {
    std::uint8_t version = 0;
    Text<VF_TEXT> descr;
    Text<VF_OWNER> owner;
    dsDate insDate;
    std::uint8_t descrVer = 0, objectSetType = 0, objectSetDataType = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, version, descr, owner, insDate, descrVer, objectSetType, objectSetDataType);
    }
};

// The wider question for sets: it can also give the name of the set and a second range of dates.
// Sets found this way are described by ObjectSetInsNorm. Note that objectSetType stands before
// descr and objectSetDataType behind the dates, while ObjectDescQry has the two side by side.
struct ObjectSetQuery : Verb<0x1400, 90> {
    std::uint8_t version = 2;
    Text<VF_NODE> node;
    Text<VF_OWNER, DOENCODE> owner;
    Text<VF_NODE, DOENCODE> objectSetName;
    std::uint8_t objectSetType = 0;
    Text<VF_TEXT, DOENCODE> descr;
    dsDate insDateLowerBound, insDateUpperBound, expDateLowerBound, expDateUpperBound;
    std::uint8_t objectSetDataType = 0, tocReqd = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, version, node, owner, objectSetName, objectSetType, descr, insDateLowerBound,
                 insDateUpperBound, expDateLowerBound, expDateUpperBound, objectSetDataType, tocReqd);
    }
};

// Puts a version of its own in front of the members that it takes over from ObjectsInSet, so a
// change to that base changes this message too.
struct ObjectSetContentsQuery : Verb<0x1500, 79>, ObjectsInSet {
    std::uint8_t version = 1;

    void fields(auto&& field) {
        field("version", version);
        // The qualified name is needed: the function here hides the inherited one, and a plain
        // call of fields would call itself without end.
        ObjectsInSet::fields(field);
    }
};

// Has no version among its members, so nothing in them can tell a reader that the layout has
// changed.
struct FSObjectSetQry : Verb<0xBA, 49> {
    Text<VF_NODE> node;
    Text<VF_FS, DOENCODE> fsName;
    Text<VF_NODE> objSetName;
    std::uint8_t volType = 0, dataType = 0;

    void fields(auto&& field) { ZAR_EACH(field, node, fsName, objSetName, volType, dataType); }
};

// Asks for sets by node and file space alone, without the set name and the types that
// FSObjectSetQry can give. Its verbVersion has 16 bits, whereas the version of the verbs above has
// 8; a member of the wrong width would shift what follows.
struct ObjectSetforFSQuery : Verb<0x2F000, 38> {
    std::uint16_t verbVersion = 1;
    Text<VF_NODE> node;
    Text<VF_FS, DOENCODE> fsName;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, node, fsName); }
};

// Loads tables of contents into a set that queries name by its token. Here and in
// ImageObjRtrv the variable area begins one byte before the place from which the length counts.
struct LoadToc : Verb<0x22200, 55, 1> {
    std::uint16_t verbVersion = 2;
    std::uint8_t action = 0;
    ObjectIds idList;
    // The same token stands in LoadTocResp, in ImageObjRtrv and in the backup queries; it ties a
    // loaded set to the requests that use it.
    std::uint32_t tocSetToken = 0;
    std::uint8_t mergeActive = 0;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, action, idList, tocSetToken, mergeActive); }
};

// Tells the state of a load and not just its end: percentComplete says how far it has come, and
// statusQryDelay goes with asking again.
struct LoadTocResp : Verb<0x22300, 56> {
    std::uint16_t verbVersion = 0;
    std::uint32_t tocSetToken = 0;
    std::uint8_t status = 0;
    // 16 bits here, but 8 in the answers about remote operations. A reason of 300 would become 44
    // if it were kept in one of those.
    std::uint16_t abortReasonCode = 0;
    std::uint8_t percentComplete = 0;
    std::uint16_t statusQryDelay = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, tocSetToken, status, abortReasonCode, percentComplete, statusQryDelay);
    }
};

// Names the object twice, by file space, hl and ll and also by objId. The token tells which loaded
// tables of contents the request belongs to.
struct ImageObjRtrv : Verb<0x22400, 72, 1> {
    std::uint16_t verbVersion = 1;
    std::uint32_t fsID = 0;
    // The empty braces give it a zero value; an enum without them would start with an undefined
    // one.
    ObjType objType{};
    Text<VF_HL, DOENCODE> hl;
    Text<VF_LL, DOENCODE> ll;
    std::uint64_t objId = 0;
    ObjState objState{};
    std::uint32_t tocSetToken = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, fsID, objType, hl, ll);
        // One 64-bit number goes out under two names, the high half first: 0x100000002 is 1 in
        // objIdHi and 2 in objIdLo. That is why it stands outside the ZAR_EACH lists, which are
        // split around it to keep the order.
        field("objIdHi", "objIdLo", objId);
        ZAR_EACH(field, objState, tocSetToken);
    }
};

// Asks the client for the next volume.
struct GetVolumeInfo : Verb<0x10000, 35> {
    // The order and the number have one byte each, so 255 is the highest volume that can be named;
    // 256 would wrap to 0.
    std::uint8_t version = 1, volumeOrder = 0, volumeNumber = 0;

    void fields(auto&& field) { ZAR_EACH(field, version, volumeOrder, volumeNumber); }
};

// The client's answer to GetVolumeInfo: the name of the volume and, as raw bytes, its recSpecs.
struct GetVolumeInfoResp : Verb<0x10001, 38> {
    std::uint8_t version = 2, volumeType = 0;
    Text<VF_NODE> volumeName;
    ByteView recSpecs;

    void fields(auto&& field) {
        ZAR_EACH(field, version, volumeType);
        // The name goes through later and recSpecs through the plain call, so a visitor needs a
        // member function of that name besides its call operators. Keep the two calls in this
        // order.
        field.later("volumeName", volumeName);
        field("recSpecs", recSpecs);
    }
};

// The header of a set, also the answer to a query for sets.
struct ObjectSetInsNorm : Verb<0x1100, 122> {
    std::uint8_t version = 0;
    Text<VF_NODE> nodeName, platform, domainName, objectSetName;
    std::uint8_t objectSetType = 0, tocExists = 0;
    // This list and nodeNmList are views of bytes that something else owns; they must not be used
    // after those bytes are gone.
    ByteView fsNameList;
    Text<VF_TEXT> descr, command;
    Text<VF_NODE> langAttr;
    std::uint32_t retention = 0;
    dsDate generationDate;
    std::uint64_t objId = 0;
    Text<VF_OWNER> owner;
    Text<VF_NODE> copyGroupName, mgmtClassName, serverName;
    std::uint8_t protocol = 0, dataType = 0;
    std::uint64_t baseObjId = 0;
    ByteView nodeNmList;
    std::uint8_t baseDataType = 0, skipMTOC = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, version, nodeName, platform, domainName, objectSetName, objectSetType, tocExists,
                 fsNameList, descr, command, langAttr, retention, generationDate);
        field("objIdHi", "objIdLo", objId);
        ZAR_EACH(field, owner, copyGroupName, mgmtClassName, serverName, protocol, dataType);
        field("baseObjIdHi", "baseObjIdLo", baseObjId);
        // baseDataType belongs with baseObjId but comes only behind nodeNmList; moving it next to
        // its partner would change the order of the message.
        ZAR_EACH(field, nodeNmList, baseDataType, skipMTOC);
    }
};

// Describes one object of a set: its names, its management, its attributes and its place in a
// group. The attributes stay packed in objInfo, and ObjectInfo::read takes them apart.
struct ObjectInsNorm : Verb<0x1000, 149> {
    std::uint8_t version = 0, entryType = 0;
    Text<VF_NODE> nodeName, platform, domainName;
    Text<VF_FSNAME> fsName;
    Text<VF_NODE> fsType;
    char dirDelim = 0;
    ObjType objType{};
    Text<VF_HL> hl;
    Text<VF_LL> ll;
    Text<VF_NODE> copyGroupName, mgmtClassName;
    Text<VF_OWNER> owner;
    ByteView objInfo;
    // Separate from the fileSize inside objInfo. Nothing here keeps the two equal, so do not take
    // one for the other.
    std::uint64_t sizeEstimate = 0;
    dsDate insertDate;
    std::uint64_t seqNo = 0, objId = 0;
    Text<VF_NODE> langAttr;
    std::uint8_t spaceWait = 0, mountWait = 0;
    Text<VF_DESCR> descr;
    ByteView extObjId;
    Text<VF_TEXT> alias;
    std::uint8_t groupType = 0;
    std::uint64_t groupObjId = 0;
    std::uint16_t codepage = 0;
    std::uint8_t isGroupLeader = 0;
    std::uint32_t groupCount = 0;
    GroupMembers groupInfo;
    // The key has a type of its own, unlike the plain views around it, so a visitor can treat it
    // differently. Making it a ByteView would lose that distinction.
    SecretBytes clientEncrKey;
    ObjState objState{};
    ByteView clientDataHdr;
    Text<VF_HL> hlFilter;

    void fields(auto&& field) {
        ZAR_EACH(field, version, entryType, nodeName, platform, domainName, fsName, fsType, dirDelim, objType,
                 hl, ll, copyGroupName, mgmtClassName, owner, objInfo);
        field("sizeEstimateHi", "sizeEstimateLo", sizeEstimate);
        field("insertDate", insertDate);
        field("seqNoHi", "seqNoLo", seqNo);
        field("objIdHi", "objIdLo", objId);
        ZAR_EACH(field, langAttr, spaceWait, mountWait, descr, extObjId, alias, groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        ZAR_EACH(field, codepage, isGroupLeader, groupCount, groupInfo, clientEncrKey, objState,
                 clientDataHdr, hlFilter);
    }
};

// One entry of a set's table of contents.
struct ObjectSetTOC : Verb<0x1200, 170> {
    std::uint8_t version = 0, entryType = 0;
    Text<VF_NODE> nodeName, platform, domainName;
    Text<VF_FSNAME> fsName;
    Text<VF_NODE> fsType;
    // Together with offset and position this tells where the object's data stand, which
    // ObjectInsNorm does not say.
    std::uint32_t volumeID = 0;
    ByteView fsInfo;
    char dirDelim = 0;
    ObjType objType{};
    Text<VF_HL> hl;
    Text<VF_LL> ll;
    ByteView objInfo;
    dsDate backStartDate, backCompleteDate;
    std::uint64_t occupancy = 0, capacity = 0;
    dsDate insertDate;
    std::uint64_t objId = 0, seqNo = 0, offset = 0;
    std::uint8_t groupType = 0;
    std::uint64_t groupObjId = 0;
    ByteView groupObjInfo;
    Text<VF_NODE> copyGroupName, mgmtClassName;
    std::uint64_t sizeEstimate = 0;
    ByteView position;

    void fields(auto&& field) {
        ZAR_EACH(field, version, entryType, nodeName, platform, domainName, fsName, fsType, volumeID, fsInfo,
                 dirDelim, objType, hl, ll, objInfo, backStartDate, backCompleteDate);
        field("occupancyHi", "occupancyLo", occupancy);
        field("capacityHi", "capacityLo", capacity);
        field("insertDate", insertDate);
        // Here objId comes before seqNo, while ObjectInsNorm has them the other way round. Both
        // are 64-bit numbers, so a list copied from there would compile and exchange them.
        field("objIdHi", "objIdLo", objId);
        field("seqNoHi", "seqNoLo", seqNo);
        field("offsetHi", "offsetLo", offset);
        field("groupType", groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        ZAR_EACH(field, groupObjInfo, copyGroupName, mgmtClassName);
        field("sizeEstimateHi", "sizeEstimateLo", sizeEstimate);
        field("position", position);
    }
};

// Carries a single 64-bit number and no version.
struct ObjectSetTOCIndex : Verb<0x1300, 36> {
    std::uint64_t tocIndex = 0;

    void fields(auto&& field) { field("tocIndexHi", "tocIndexLo", tocIndex); }
};

// The master table of contents: one entry for each set on the volumes.
struct ObjectSetMTOC : Verb<0x1900, 77> {
    std::uint8_t version = 0;
    std::uint32_t dataOffset = 0;
    Text<VF_NODE> nodeName, platform, objectSetName;
    std::uint8_t objectSetType = 0, tocExists = 0, protocol = 0;
    Text<VF_TEXT> descr;
    dsDate generationDate;
    std::uint64_t objId = 0;
    std::uint8_t dataType = 0;
    std::uint64_t baseObjId = 0;
    std::uint8_t baseDataType = 0;
    // Two places are given for each set, each as a volume index and a position: first that of the
    // set itself, then that of its table of contents. The pairs have the same types, so the
    // compiler would not notice if they were exchanged.
    std::uint32_t objectSetVolIdx = 0;
    ByteView objectSetPosition;
    std::uint32_t objSetTocVolIdx = 0;
    ByteView objectSetTocPosition;

    void fields(auto&& field) {
        ZAR_EACH(field, version, dataOffset, nodeName, platform, objectSetName, objectSetType, tocExists,
                 protocol, descr, generationDate);
        field("objIdHi", "objIdLo", objId);
        field("dataType", dataType);
        field("baseObjIdHi", "baseObjIdLo", baseObjId);
        ZAR_EACH(field, baseDataType, objectSetVolIdx, objectSetPosition, objSetTocVolIdx,
                 objectSetTocPosition);
    }
};

// Has the same shape as ObjectSetTOCIndex, but belongs to the master table. The code in the base
// tells the two apart.
struct ObjectSetMTOCIndex : Verb<0x1A00, 36> {
    std::uint64_t mtocIndex = 0;

    void fields(auto&& field) { field("mtocIndexHi", "mtocIndexLo", mtocIndex); }
};

}  // namespace zar::verb
