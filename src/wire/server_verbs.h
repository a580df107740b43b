// Small questions about the server and the session itself.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

// Answered by another Ping.
using Ping = BareVerb<0x18>;

using TimeQry = BareVerb<0xB6>;

struct TimeQryResp : Verb<0xB7, 18> {
    dsDate serverDate, gmtDate;

    void fields(auto&& field) { ZAR_EACH(field, serverDate, gmtDate); }
};

struct GetStats : Verb<0x10004, 33> {
    std::uint8_t version = 1;

    void fields(auto&& field) { field("version", version); }
};

struct GetStatsResp : Verb<0x10005, 81> {
    std::uint8_t version = 1;
    std::uint64_t VsAgntBytesSent = 0, VsAgntBytesRecv = 0, VsAgntDataBytesSent = 0, VsAgntDataBytesRecv = 0;

    void fields(auto&& field) {
        field("version", version);
        field("VsAgntBytesSentHi", "VsAgntBytesSentLo", VsAgntBytesSent);
        field("VsAgntBytesRecvHi", "VsAgntBytesRecvLo", VsAgntBytesRecv);
        field("VsAgntDataBytesSentHi", "VsAgntDataBytesSentLo", VsAgntDataBytesSent);
        field("VsAgntDataBytesRecvHi", "VsAgntDataBytesRecvLo", VsAgntDataBytesRecv);
    }
};

struct CSSchedPing : Verb<0x26, 8> {
    Text<VF_NODE> nodeName;

    void fields(auto&& field) { field("nodeName", nodeName); }
};

// Without an address unless addressType is 1.
struct CSQryPending : Verb<0x20, 20> {
    Text<VF_NODE> nodeName;
    std::uint32_t addressType = 0;
    Text<VF_NODE> hlAddress, llAddress;

    void fields(auto&& field) { ZAR_EACH(field, nodeName, addressType, hlAddress, llAddress); }
};

// The name begins one byte before the place from which the length counts.
struct QryNodes : Verb<0x22500, 51, 1> {
    std::uint16_t verbVersion = 1;
    Text<VF_NODE> nodeName;
    std::uint8_t nodeType = 0;

    void fields(auto&& field) { ZAR_EACH(field, verbVersion, nodeName, nodeType); }
};

struct QryNodesResp : Verb<0x22600, 68> {
    std::uint16_t verbVersion = 1;
    Text<VF_NODE> nodeName;
    std::uint8_t nodeType = 0;
    Text<VF_NODE> platform, policyDomain;
    std::uint32_t daysSinceLastAccess = 0, daysSincePasswordSet = 0;
    std::uint8_t locked = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, nodeName, nodeType, platform, policyDomain, daysSinceLastAccess,
                 daysSincePasswordSet, locked);
    }
};

using OptQry = BareVerb<0xA2, 16>;

// Items of the option set that the server keeps for the node, as src/options/ reads them.
struct OptQryResp : Verb<0xA3, 20> {
    ByteView optData;

    void fields(auto&& field) { field("optData", optData); }
};

struct EventLog : Verb<0xE0, 30> {
    std::uint16_t eventNum = 0;
    std::uint8_t severity = 0;
    std::uint16_t numInserts = 0;
    std::uint8_t charSet = CS_ASCII;
    ByteView inserts;
    Text<VF_TEXT> msgText;
    ByteView sourceTrail;

    void fields(auto&& field) {
        ZAR_EACH(field, eventNum, severity, numInserts, charSet, inserts, msgText, sourceTrail);
    }
};

// Protects the verb behind it. A stop flag from the server ends the protection.
struct CRC : Verb<0x30000, 21> {
    std::uint8_t crcVer = 0;
    std::uint32_t crcValue = 0, vbFollowing = 0;

    void fields(auto&& field) { ZAR_EACH(field, crcVer, crcValue, vbFollowing); }
};

// A command line of an administrator; enciphered when the session demands it.
struct AdmCmd : Verb<0xF0, 10> {
    SecretBytes command;
    std::uint8_t impliedCommit = 0, confirmation = 0;

    void fields(auto&& field) { ZAR_EACH(field, command, impliedCommit, confirmation); }
};

// A piece of a command's answer, whose records are described in command_answer.h.
struct AdmCmdResp : Verb<0xF1, 4> {
    ByteView piece;

    void fields(auto&& field) { field.rest("piece", piece); }
};

}  // namespace zar::verb
