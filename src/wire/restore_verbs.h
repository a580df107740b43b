// Requests for objects: by their ids, or by a pattern that the server itself
// works through. An interrupted one of these waits on the server for its restart.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"
#include "wire/object_fields.h"

namespace zar {

// A part of an object's data, as it is restored.
struct ObjectPart {
    std::uint64_t offset = 0, length = 0;

    friend bool operator==(const ObjectPart&, const ObjectPart&) = default;
};
// Tells EntryList how one entry lies on the wire: two 64-bit numbers, 8 + 8 = 16 bytes. `size` has
// to agree with what read and write move, since a list's bytes are a whole multiple of it.
struct ObjectPartFormat {
    using Entry = ObjectPart;
    static constexpr std::size_t size = 16;
    static Entry read(ByteReader& in) {
        // Each u64() takes the next eight bytes, so the offset has to be read before the length,
        // in the order in which write puts them.
        const std::uint64_t offset = in.u64();
        return {offset, in.u64()};
    }
    static void write(ByteWriter& out, const Entry& part) {
        out.u64(part.offset);
        out.u64(part.length);
    }
};
using ObjectParts = EntryList<ObjectPartFormat>;

}  // namespace zar

namespace zar::verb {

struct ObjRtrv : Verb<0x48, 10> {
    Repository repository{};
    std::uint8_t mountWait = 0;
    ObjectIds versIdList;

    // The order of the names is the layout on the wire: a name that is added or moved here shifts
    // the place of those behind it.
    void fields(auto&& field) { ZAR_EACH(field, repository, mountWait, versIdList); }
};

// The version stands ahead of the repository and the token ahead of the ids, so these bytes cannot
// be read with the field list of ObjRtrv.
struct ObjRtrvEnhanced : Verb<0x2F400, 40> {
    std::uint16_t verbVersion = 1;
    Repository repository{};
    std::uint8_t mountWait = 0;
    std::uint32_t tocSetToken = 0;
    ObjectIds versIdList;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, repository, mountWait, tocSetToken, versIdList);
    }
};

// Each part comes as PartialObjData verbs, plain, and ends with EndObjData.
struct ObjectRtrvPartial : Verb<0x2F300, 28> {
    std::uint16_t verbVersion = 1;
    Repository repository{};
    std::uint8_t mountWait = 0;
    std::uint64_t versId = 0;
    ObjectParts parts;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, repository, mountWait);
        // One 64-bit member is described as two fields, high half first: 0x100000002 becomes 1 and
        // then 2.
        field("versIdHi", "versIdLo", versId);
        field("parts", parts);
    }
};

// Byte limits are in KiB where the server has function 46, in bytes elsewhere.
struct NoQueryRestore : Verb<0x53, 58> {
    Text<VF_NODE> node;
    std::uint32_t fsID = 0;
    ObjType objType{};
    Text<VF_OWNER, DOENCODE> owner;
    dsDate pitRestDate;
    std::uint8_t requestMigrInfo = 0, confirmsRequested = 0, aclInfoRequested = 0, mountWait = 0;
    NameQualifier<std::uint16_t> qualifier;
    std::uint8_t includeTopDir = 0, restart = 0;
    // The same number means different sizes: a limit of 65536 is 64 MiB when counted in KiB, but
    // 64 KiB when counted in bytes. Whoever fills it must know the server's functions first.
    std::uint32_t maxTxnByteLimit = 0, minFileSize = 0;
    // A view and no copy: the bytes behind it must live until the verb has been written.
    ByteView options;
    std::uint8_t processLAN = 0;
    dsDate timeStamp;
    Text<VF_NODE, DOENCODE> stAgentName;

    void fields(auto&& field) {
        ZAR_EACH(field, node, fsID, objType, owner, pitRestDate, requestMigrInfo, confirmsRequested,
                 aclInfoRequested, mountWait);
        // later() marks a field that can make the layout depend on the sender. The place of
        // timeStamp, further down, is therefore not fixed for this verb, and DateFinder reads each
        // one anew to find it.
        field.later("qualifierCount", "qualifierStart", qualifier);
        ZAR_EACH(field, includeTopDir, restart, maxTxnByteLimit, minFileSize);
        field.later("options", options);
        ZAR_EACH(field, processLAN, timeStamp, stAgentName);
    }
};

// Hides `code` and `fixedPart` of its base, so that templates which ask the type for them get the
// numbers of this form. Nothing here is virtual: handled as a plain NoQueryRestore, it would go by
// the base's numbers and lose its version.
struct NoQueryRestoreEnh : NoQueryRestore {
    static constexpr std::uint32_t code = 0x65200;
    static constexpr std::size_t fixedPart = 91;

    std::uint8_t version = 1;

    void fields(auto&& field) {
        field("version", version);
        NoQueryRestore::fields(field);
    }
};

struct EndNoQueryRestore : Verb<0x55, 5> {
    std::uint8_t abortReasonCode = 0;

    void fields(auto&& field) { field("abortReasonCode", abortReasonCode); }
};

// The server names the restore by a time, and offers further sessions for it.
struct RestoreObjectInfo : Verb<0x7200, 23> {
    std::uint16_t lanFreeSessions = 0, lanSessions = 0;
    dsDate timeStamp;

    void fields(auto&& field) { ZAR_EACH(field, lanFreeSessions, lanSessions, timeStamp); }
};

struct ObjectNoQueryRestore : Verb<0x1600, 105>, ObjectsInSet {
    std::uint8_t version = 2;
    dsDate pitDate;
    std::uint8_t includeTopDir = 0, confirmsRequested = 0;
    std::uint32_t minFileSize = 0, maxTxnByteLimit = 0;
    std::uint8_t lastRequested = 0;
    std::uint32_t tocSetToken = 0;
    std::uint8_t dataType = 0;

    void fields(auto&& field) {
        field("version", version);
        // Has to be called by its full name, because this class's own fields() hides the inherited
        // one and would call itself without end.
        ObjectsInSet::fields(field);
        ZAR_EACH(field, pitDate, includeTopDir, confirmsRequested, minFileSize, maxTxnByteLimit,
                 lastRequested, tocSetToken, dataType);
    }
};

struct EndObjectNoQueryRestore : Verb<0x1700, 29> {
    std::uint8_t abortReasonCode = 0;

    void fields(auto&& field) { field("abortReasonCode", abortReasonCode); }
};

// Lists the restores that can be restarted.
struct RestoreQry : Verb<0x62, 20> {
    Text<VF_NODE> node;
    Text<VF_OWNER, DOENCODE> owner;

    void fields(auto&& field) { ZAR_EACH(field, node, owner); }
};

// A restore that can go on. `Width`: of its qualifier's count and place.
template <class Width>
struct RestoreInterrupted {
    Text<VF_NODE> node;
    std::uint32_t fsID = 0;
    ObjType objType{};
    Text<VF_OWNER> owner;
    dsDate restStartTime, pitRestDate;
    std::uint8_t requestMigrInfo = 0, confirmsRequested = 0, aclInfoRequested = 0, mountWait = 0;
    NameQualifier<Width> qualifier;
    std::uint8_t includeTopDir = 0, restart = 0;
    std::uint32_t maxTxnByteLimit = 0, minFileSize = 0;
    ByteView options;
    // Together with restStartTime this is what CancelRestore carries, so both are needed to give
    // up a listed restore.
    std::uint32_t sessionNum = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, node, fsID, objType, owner, restStartTime, pitRestDate, requestMigrInfo,
                 confirmsRequested, aclInfoRequested, mountWait);
        field.later("qualifierCount", "qualifierStart", qualifier);
        ZAR_EACH(field, includeTopDir, restart, maxTxnByteLimit, minFileSize);
        field.later("options", options);
        field("sessionNum", sessionNum);
    }
};

// The fields come from the shared base. Apart from code and fixed part, the two answers differ
// only in the width of the qualifier's count and place, so a field added to the base changes both.
struct RestoreQryResp : Verb<0x63, 65>, RestoreInterrupted<std::uint16_t> {};

struct RestoreQryEnhResp : Verb<0x65100, 75>, RestoreInterrupted<std::uint32_t> {};

struct CancelRestore : Verb<0x64, 26> {
    std::uint32_t sessionNum = 0;
    dsDate restStartTime;

    void fields(auto&& field) { ZAR_EACH(field, sessionNum, restStartTime); }
};

}  // namespace zar::verb
