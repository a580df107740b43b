// Operations that the server runs for a node without its data passing the
// client. Some lengths count one byte behind the variable area.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

struct QryAuthNodes {
    static constexpr std::uint32_t code = 0x20000;
    static constexpr std::size_t fixedPart = 48;

    std::uint16_t verbVersion = 1;
    std::uint8_t nodeType = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("nodeType", nodeType);
    }
};

struct QryAuthNodesResp {
    static constexpr std::uint32_t code = 0x20100;
    static constexpr std::size_t fixedPart = 67;

    std::uint16_t verbVersion = 0;
    Text<VF_NODE> nodeName, platform, policyDomain;
    std::uint32_t daysSinceLastAccess = 0, daysSincePasswordSet = 0;
    std::uint8_t locked = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
        field("platform", platform);
        field("policyDomain", policyDomain);
        field("daysSinceLastAccess", daysSinceLastAccess);
        field("daysSincePasswordSet", daysSincePasswordSet);
        field("locked", locked);
    }
};

struct QryRemoteFS {
    static constexpr std::uint32_t code = 0x20200;
    static constexpr std::size_t fixedPart = 50;
    static constexpr std::size_t spareBytes = 1;

    std::uint16_t verbVersion = 1;
    Text<VF_NODE> nodeName;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
    }
};

struct QryRemoteFSResp {
    static constexpr std::uint32_t code = 0x20300;
    static constexpr std::size_t fixedPart = 70;

    std::uint16_t verbVersion = 0;
    Text<VF_FS> fsName;
    Text<VF_NODE> fsType;
    std::uint64_t capacity = 0, occupancy = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("fsName", fsName);
        field("fsType", fsType);
        field("capacityHi", "capacityLo", capacity);
        field("occupancyHi", "occupancyLo", occupancy);
    }
};

struct RemoteOpInit {
    static constexpr std::uint32_t code = 0x20400;
    static constexpr std::size_t fixedPart = 57;

    std::uint16_t verbVersion = 1;
    std::uint8_t remoteMoverType = 0, operation = 0, mountWait = 0;
    Text<VF_NODE> destinationPool, nodeName;
    ByteView diskList;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("remoteMoverType", remoteMoverType);
        field("operation", operation);
        field("mountWait", mountWait);
        field("destinationPool", destinationPool);
        field("nodeName", nodeName);
        field("diskList", diskList);
    }
};

struct RemoteOpInitResp {
    static constexpr std::uint32_t code = 0x20500;
    static constexpr std::size_t fixedPart = 20;

    std::uint16_t verbVersion = 0, resultCode = 0;
    ByteView handleList;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("resultCode", resultCode);
        field("handleList", handleList);
    }
};

struct RemoteOpEndDef {
    static constexpr std::uint32_t code = 0x20600;
    static constexpr std::size_t fixedPart = 50;
    static constexpr std::size_t spareBytes = 1;

    std::uint16_t verbVersion = 1;
    Text<VF_NODE> nodeName;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
    }
};

struct RemoteOpEndDefResp {
    static constexpr std::uint32_t code = 0x20700;
    static constexpr std::size_t fixedPart = 105;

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

    template <class Visitor>
    void fields(Visitor&& field) {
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

struct RemoteOpProgress {
    static constexpr std::uint32_t code = 0x20800;
    static constexpr std::size_t fixedPart = 50;
    static constexpr std::size_t spareBytes = 1;

    std::uint16_t verbVersion = 1;
    ByteView procToken;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("procToken", procToken);
    }
};

struct RemoteOpProgressResp {
    static constexpr std::uint32_t code = 0x20900;
    static constexpr std::size_t fixedPart = 42;

    std::uint16_t verbVersion = 0;
    std::uint32_t processID = 0;
    dsDate procEndTime;
    std::uint32_t elapsedTime = 0;
    std::uint64_t bytesMoved = 0;
    std::uint8_t status = 0, abortReasonCode = 0, percentComplete = 0;
    std::uint16_t statusQryDelay = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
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

struct RemoteOpQry {
    static constexpr std::uint32_t code = 0x20A00;
    static constexpr std::size_t fixedPart = 51;

    std::uint16_t verbVersion = 1;
    Text<VF_NODE, DOENCODE> nodeName;
    std::uint8_t remoteMoverType = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
        field("remoteMoverType", remoteMoverType);
    }
};

struct RemoteOpQryResp {
    static constexpr std::uint32_t code = 0x20B00;
    static constexpr std::size_t fixedPart = 117;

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

    template <class Visitor>
    void fields(Visitor&& field) {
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

struct RemoteRefNDMPBck {
    static constexpr std::uint32_t code = 0x20C00;
    static constexpr std::size_t fixedPart = 47;

    std::uint16_t verbVersion = 1;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
    }
};

struct RemoteRefNDMPRst {
    static constexpr std::uint32_t code = 0x20D00;
    static constexpr std::size_t fixedPart = 58;

    std::uint16_t verbVersion = 1;
    Text<VF_FS> destFsName;
    Text<VF_HL> destHL;
    Text<VF_LL> destLL;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("destFsName", destFsName);
        field("destHL", destHL);
        field("destLL", destLL);
    }
};

struct RemoteDataRef {
    static constexpr std::uint32_t code = 0x21000;
    static constexpr std::size_t fixedPart = 50;

    std::uint16_t verbVersion = 1;
    ByteView extentList;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("extentList", extentList);
    }
};

struct RemoteOpCancel {
    static constexpr std::uint32_t code = 0x21200;
    static constexpr std::size_t fixedPart = 50;
    static constexpr std::size_t spareBytes = 1;

    std::uint16_t verbVersion = 1;
    ByteView procToken;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("procToken", procToken);
    }
};

}  // namespace zar::verb
