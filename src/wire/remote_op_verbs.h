// Operations that the server runs for a node without its data passing the
// client. Some lengths count one byte behind the variable area.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

struct QryAuthNodes : Verb<0x20000, 48> {
    std::uint16_t verbVersion = 1;
    std::uint8_t nodeType = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("nodeType", nodeType);
    }
};

struct QryAuthNodesResp : Verb<0x20100, 67> {
    std::uint16_t verbVersion = 0;
    Text<VF_NODE> nodeName, platform, policyDomain;
    std::uint32_t daysSinceLastAccess = 0, daysSincePasswordSet = 0;
    std::uint8_t locked = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
        field("platform", platform);
        field("policyDomain", policyDomain);
        field("daysSinceLastAccess", daysSinceLastAccess);
        field("daysSincePasswordSet", daysSincePasswordSet);
        field("locked", locked);
    }
};

template <std::uint32_t code>
struct RemoteNodeVerb : Verb<code, 50, 1> {
    std::uint16_t verbVersion = 1;
    Text<VF_NODE> nodeName;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
    }
};
using QryRemoteFS = RemoteNodeVerb<0x20200>;

struct QryRemoteFSResp : Verb<0x20300, 70> {
    std::uint16_t verbVersion = 0;
    Text<VF_FS> fsName;
    Text<VF_NODE> fsType;
    std::uint64_t capacity = 0, occupancy = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("fsName", fsName);
        field("fsType", fsType);
        field("capacityHi", "capacityLo", capacity);
        field("occupancyHi", "occupancyLo", occupancy);
    }
};

struct RemoteOpInit : Verb<0x20400, 57> {
    std::uint16_t verbVersion = 1;
    std::uint8_t remoteMoverType = 0, operation = 0, mountWait = 0;
    Text<VF_NODE> destinationPool, nodeName;
    ByteView diskList;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("remoteMoverType", remoteMoverType);
        field("operation", operation);
        field("mountWait", mountWait);
        field("destinationPool", destinationPool);
        field("nodeName", nodeName);
        field("diskList", diskList);
    }
};

struct RemoteOpInitResp : Verb<0x20500, 20> {
    std::uint16_t verbVersion = 0, resultCode = 0;
    ByteView handleList;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("resultCode", resultCode);
        field("handleList", handleList);
    }
};

using RemoteOpEndDef = RemoteNodeVerb<0x20600>;

struct RemoteOpEndDefResp : Verb<0x20700, 105> {
    std::uint16_t verbVersion = 0;
    std::uint32_t processID = 0;
    dsDate procStartTime;
    ByteView procToken;
    std::uint8_t remoteMoverType = 0, operationType = 0;
    Text<VF_FS> sourceFsName;
    Text<VF_HL> sourceHL;
    Text<VF_LL> sourceLL;
    Text<VF_FS> destFsName;
    Text<VF_HL> destHL;
    Text<VF_LL> destLL;
    std::uint64_t totalBytesInOp = 0;
    Text<VF_NODE> nodeName, initiatingAdmin;
    std::uint8_t status = 0, abortReasonCode = 0, valuesToIgnore = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("processID", processID);
        field("procStartTime", procStartTime);
        field("procToken", procToken);
        field("remoteMoverType", remoteMoverType);
        field("operationType", operationType);
        field("sourceFsName", sourceFsName);
        field("sourceHL", sourceHL);
        field("sourceLL", sourceLL);
        field("destFsName", destFsName);
        field("destHL", destHL);
        field("destLL", destLL);
        field("totalBytesInOpHi", "totalBytesInOpLo", totalBytesInOp);
        field("nodeName", nodeName);
        field("initiatingAdmin", initiatingAdmin);
        field("status", status);
        field("abortReasonCode", abortReasonCode);
        field("valuesToIgnore", valuesToIgnore);
    }
};

template <std::uint32_t code>
struct RemoteProcessVerb : Verb<code, 50, 1> {
    std::uint16_t verbVersion = 1;
    ByteView procToken;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("procToken", procToken);
    }
};
using RemoteOpProgress = RemoteProcessVerb<0x20800>;

struct RemoteOpProgressResp : Verb<0x20900, 42> {
    std::uint16_t verbVersion = 0;
    std::uint32_t processID = 0;
    dsDate procEndTime;
    std::uint32_t elapsedTime = 0;
    std::uint64_t bytesMoved = 0;
    std::uint8_t status = 0, abortReasonCode = 0, percentComplete = 0;
    std::uint16_t statusQryDelay = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("processID", processID);
        field("procEndTime", procEndTime);
        field("elapsedTime", elapsedTime);
        field("bytesMovedHi", "bytesMovedLo", bytesMoved);
        field("status", status);
        field("abortReasonCode", abortReasonCode);
        field("percentComplete", percentComplete);
        field("statusQryDelay", statusQryDelay);
    }
};

struct RemoteOpQry : Verb<0x20A00, 51> {
    std::uint16_t verbVersion = 1;
    Text<VF_NODE, DOENCODE> nodeName;
    std::uint8_t remoteMoverType = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
        field("remoteMoverType", remoteMoverType);
    }
};

struct RemoteOpQryResp : Verb<0x20B00, 117> {
    std::uint16_t verbVersion = 0;
    ByteView procToken;
    std::uint32_t processID = 0;
    dsDate procStartTime;
    std::uint8_t remoteMoverType = 0, operationType = 0;
    Text<VF_FS> sourceFsName;
    Text<VF_HL> sourceHL;
    Text<VF_LL> sourceLL;
    Text<VF_FS> destFsName;
    Text<VF_HL> destHL;
    Text<VF_LL> destLL;
    std::uint32_t elapsedTime = 0;
    std::uint64_t bytesMoved = 0, totalBytesInOp = 0;
    Text<VF_NODE> nodeName;
    std::uint8_t status = 0, percentComplete = 0;
    Text<VF_NODE> initiatingAdmin;
    std::uint8_t valuesToIgnore = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("procToken", procToken);
        field("processID", processID);
        field("procStartTime", procStartTime);
        field("remoteMoverType", remoteMoverType);
        field("operationType", operationType);
        field("sourceFsName", sourceFsName);
        field("sourceHL", sourceHL);
        field("sourceLL", sourceLL);
        field("destFsName", destFsName);
        field("destHL", destHL);
        field("destLL", destLL);
        field("elapsedTime", elapsedTime);
        field("bytesMovedHi", "bytesMovedLo", bytesMoved);
        field("totalBytesInOpHi", "totalBytesInOpLo", totalBytesInOp);
        field("nodeName", nodeName);
        field("status", status);
        field("percentComplete", percentComplete);
        field("initiatingAdmin", initiatingAdmin);
        field("valuesToIgnore", valuesToIgnore);
    }
};

struct RemoteRefNDMPBck : Verb<0x20C00, 47> {
    std::uint16_t verbVersion = 1;

    void fields(auto&& field) { field("verbVersion", verbVersion); }
};

struct RemoteRefNDMPRst : Verb<0x20D00, 58> {
    std::uint16_t verbVersion = 1;
    Text<VF_FS> destFsName;
    Text<VF_HL> destHL;
    Text<VF_LL> destLL;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("destFsName", destFsName);
        field("destHL", destHL);
        field("destLL", destLL);
    }
};

struct RemoteDataRef : Verb<0x21000, 50> {
    std::uint16_t verbVersion = 1;
    ByteView extentList;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("extentList", extentList);
    }
};

using RemoteOpCancel = RemoteProcessVerb<0x21200>;

}  // namespace zar::verb
