// Operations that the server runs for a node without its data passing the
// client. Some lengths count one byte behind the variable area.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

// Asks for nodes of one type. Each QryAuthNodesResp has room for a single node, so several nodes
// take several answers.
struct QryAuthNodes : Verb<0x20000, 48> {
    std::uint16_t verbVersion = 1;
    std::uint8_t nodeType = 0;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, nodeType); }
};

struct QryAuthNodesResp : Verb<0x20100, 67> {
    std::uint16_t verbVersion = 0;
    Text<VF_NODE> nodeName, platform, policyDomain;
    std::uint32_t daysSinceLastAccess = 0, daysSincePasswordSet = 0;
    std::uint8_t locked = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, nodeName, platform, policyDomain, daysSinceLastAccess,
                 daysSincePasswordSet, locked);
    }
};

// QryRemoteFS and RemoteOpEndDef have the same members and differ in their code alone, so one
// template makes both. Each code still gives a type of its own, which lets overloads tell them
// apart. A member added here appears in both requests; one that only a single request needs calls
// for a separate struct.
template <std::uint32_t code>
struct RemoteNodeVerb : Verb<code, 50, 1> {
    std::uint16_t verbVersion = 1;
    Text<VF_NODE> nodeName;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, nodeName); }
};
using QryRemoteFS = RemoteNodeVerb<0x20200>;

struct QryRemoteFSResp : Verb<0x20300, 70> {
    std::uint16_t verbVersion = 0;
    Text<VF_FS> fsName;
    Text<VF_NODE> fsType;
    // Capacity comes first here, while ObjectSetTOC begins with occupancy. The names passed in
    // fields have to follow the right member, because the types would not show a mix-up.
    std::uint64_t capacity = 0, occupancy = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, fsName, fsType);
        field("capacityHi", "capacityLo", capacity);
        field("occupancyHi", "occupancyLo", occupancy);
    }
};

// Starts an operation on the disks in diskList, which stays packed as raw bytes. RemoteOpInitResp
// answers with a result code and a list of handles, packed in the same way.
struct RemoteOpInit : Verb<0x20400, 57> {
    std::uint16_t verbVersion = 1;
    std::uint8_t remoteMoverType = 0, operation = 0, mountWait = 0;
    Text<VF_NODE> destinationPool, nodeName;
    ByteView diskList;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, remoteMoverType, operation, mountWait, destinationPool, nodeName,
                 diskList);
    }
};

struct RemoteOpInitResp : Verb<0x20500, 20> {
    std::uint16_t verbVersion = 0, resultCode = 0;
    ByteView handleList;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, resultCode, handleList); }
};

using RemoteOpEndDef = RemoteNodeVerb<0x20600>;

// Describes one operation in full: its process, its source and destination, each as file space, HL
// and LL, and its outcome.
struct RemoteOpEndDefResp : Verb<0x20700, 105> {
    std::uint16_t verbVersion = 0;
    std::uint32_t processID = 0;
    dsDate procStartTime;
    // RemoteOpProgress and RemoteOpCancel send such a token to name the process. As this is only a
    // view, copy the bytes if a later request needs them after their buffer is gone.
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
        ZAR_EACH(field, verbVersion, processID, procStartTime, procToken, remoteMoverType, operationType,
                 sourceFsName, sourceHL, sourceLL, destFsName, destHL, destLL);
        field("totalBytesInOpHi", "totalBytesInOpLo", totalBytesInOp);
        ZAR_EACH(field, nodeName, initiatingAdmin, status, abortReasonCode, valuesToIgnore);
    }
};

// The counterpart of RemoteNodeVerb for requests that name a process by its token instead of a
// node. Asking for progress and cancelling share it, so a change to the members touches both.
template <std::uint32_t code>
struct RemoteProcessVerb : Verb<code, 50, 1> {
    std::uint16_t verbVersion = 1;
    ByteView procToken;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, procToken); }
};
using RemoteOpProgress = RemoteProcessVerb<0x20800>;

struct RemoteOpProgressResp : Verb<0x20900, 42> {
    std::uint16_t verbVersion = 0;
    std::uint32_t processID = 0;
    dsDate procEndTime;
    std::uint32_t elapsedTime = 0;
    // Comes without the total, so this answer alone does not allow a share to be worked out;
    // percentComplete gives it.
    std::uint64_t bytesMoved = 0;
    std::uint8_t status = 0, abortReasonCode = 0, percentComplete = 0;
    std::uint16_t statusQryDelay = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, processID, procEndTime, elapsedTime);
        field("bytesMovedHi", "bytesMovedLo", bytesMoved);
        ZAR_EACH(field, status, abortReasonCode, percentComplete, statusQryDelay);
    }
};

// Asks for operations by node and type of mover. Unlike in RemoteNodeVerb, the node name carries
// DOENCODE here.
struct RemoteOpQry : Verb<0x20A00, 51> {
    std::uint16_t verbVersion = 1;
    Text<VF_NODE, DOENCODE> nodeName;
    std::uint8_t remoteMoverType = 0;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, nodeName, remoteMoverType); }
};

// Has nearly the same members as RemoteOpEndDefResp but in another order: procToken comes before
// processID, and initiatingAdmin behind the status. The two lists therefore cannot be shared.
// There is no abortReasonCode here.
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
    // Both start at 0. Whoever works out a share from them has to check the total first, or an
    // operation of unknown size leads to a division by zero.
    std::uint64_t bytesMoved = 0, totalBytesInOp = 0;
    Text<VF_NODE> nodeName;
    std::uint8_t status = 0, percentComplete = 0;
    Text<VF_NODE> initiatingAdmin;
    std::uint8_t valuesToIgnore = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, procToken, processID, procStartTime, remoteMoverType, operationType,
                 sourceFsName, sourceHL, sourceLL, destFsName, destHL, destLL, elapsedTime);
        field("bytesMovedHi", "bytesMovedLo", bytesMoved);
        field("totalBytesInOpHi", "totalBytesInOpLo", totalBytesInOp);
        ZAR_EACH(field, nodeName, status, percentComplete, initiatingAdmin, valuesToIgnore);
    }
};

// Has no member but its version, so the message itself names neither a node nor a process.
struct RemoteRefNDMPBck : Verb<0x20C00, 47> {
    std::uint16_t verbVersion = 1;

    void fields(auto&& field) { field("verbVersion", verbVersion); }
};

// Gives a destination as file space, HL and LL, but no source.
struct RemoteRefNDMPRst : Verb<0x20D00, 58> {
    std::uint16_t verbVersion = 1;
    Text<VF_FS> destFsName;
    Text<VF_HL> destHL;
    Text<VF_LL> destLL;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, destFsName, destHL, destLL); }
};

struct RemoteDataRef : Verb<0x21000, 50> {
    std::uint16_t verbVersion = 1;
    // The extents stay packed: this type passes the bytes on and knows nothing of their form or
    // number.
    ByteView extentList;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, extentList); }
};

using RemoteOpCancel = RemoteProcessVerb<0x21200>;

}  // namespace zar::verb
