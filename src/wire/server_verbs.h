// Small questions about the server and the session itself.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

// Answered by another Ping.
struct Ping {
    static constexpr std::uint32_t code = 0x18;
    static constexpr std::size_t fixedPart = 4;

    template <class Visitor>
    void fields(Visitor&&) {}
};

struct TimeQry {
    static constexpr std::uint32_t code = 0xB6;
    static constexpr std::size_t fixedPart = 4;

    template <class Visitor>
    void fields(Visitor&&) {}
};

struct TimeQryResp {
    static constexpr std::uint32_t code = 0xB7;
    static constexpr std::size_t fixedPart = 18;

    dsDate serverDate, gmtDate;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("serverDate", serverDate);
        field("gmtDate", gmtDate);
    }
};

struct GetStats {
    static constexpr std::uint32_t code = 0x10004;
    static constexpr std::size_t fixedPart = 33;

    std::uint8_t version = 1;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
    }
};

struct GetStatsResp {
    static constexpr std::uint32_t code = 0x10005;
    static constexpr std::size_t fixedPart = 81;

    std::uint8_t version = 1;
    std::uint64_t VsAgntBytesSent = 0, VsAgntBytesRecv = 0, VsAgntDataBytesSent = 0, VsAgntDataBytesRecv = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field("VsAgntBytesSentHi", "VsAgntBytesSentLo", VsAgntBytesSent);
        field("VsAgntBytesRecvHi", "VsAgntBytesRecvLo", VsAgntBytesRecv);
        field("VsAgntDataBytesSentHi", "VsAgntDataBytesSentLo", VsAgntDataBytesSent);
        field("VsAgntDataBytesRecvHi", "VsAgntDataBytesRecvLo", VsAgntDataBytesRecv);
    }
};

struct CSSchedPing {
    static constexpr std::uint32_t code = 0x26;
    static constexpr std::size_t fixedPart = 8;

    Text<VF_NODE> nodeName;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("nodeName", nodeName);
    }
};

// Without an address unless addressType is 1.
struct CSQryPending {
    static constexpr std::uint32_t code = 0x20;
    static constexpr std::size_t fixedPart = 20;

    Text<VF_NODE> nodeName;
    std::uint32_t addressType = 0;
    Text<VF_NODE> hlAddress, llAddress;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("nodeName", nodeName);
        field("addressType", addressType);
        field("hlAddress", hlAddress);
        field("llAddress", llAddress);
    }
};

// The name begins one byte before the place from which the length counts.
struct QryNodes {
    static constexpr std::uint32_t code = 0x22500;
    static constexpr std::size_t fixedPart = 51;
    static constexpr std::size_t spareBytes = 1;

    std::uint16_t verbVersion = 1;
    Text<VF_NODE> nodeName;
    std::uint8_t nodeType = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
        field("nodeType", nodeType);
    }
};

struct QryNodesResp {
    static constexpr std::uint32_t code = 0x22600;
    static constexpr std::size_t fixedPart = 68;

    std::uint16_t verbVersion = 1;
    Text<VF_NODE> nodeName;
    std::uint8_t nodeType = 0;
    Text<VF_NODE> platform, policyDomain;
    std::uint32_t daysSinceLastAccess = 0, daysSincePasswordSet = 0;
    std::uint8_t locked = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVersion", verbVersion);
        field("nodeName", nodeName);
        field("nodeType", nodeType);
        field("platform", platform);
        field("policyDomain", policyDomain);
        field("daysSinceLastAccess", daysSinceLastAccess);
        field("daysSincePasswordSet", daysSincePasswordSet);
        field("locked", locked);
    }
};

struct OptQry {
    static constexpr std::uint32_t code = 0xA2;
    static constexpr std::size_t fixedPart = 16;

    template <class Visitor>
    void fields(Visitor&&) {}
};

// Items of the option set that the server keeps for the node, as src/options/ reads them.
struct OptQryResp {
    static constexpr std::uint32_t code = 0xA3;
    static constexpr std::size_t fixedPart = 20;

    ByteView optData;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("optData", optData);
    }
};

struct EventLog {
    static constexpr std::uint32_t code = 0xE0;
    static constexpr std::size_t fixedPart = 30;

    std::uint16_t eventNum = 0;
    std::uint8_t severity = 0;
    std::uint16_t numInserts = 0;
    std::uint8_t charSet = CS_ASCII;
    ByteView inserts;
    Text<VF_TEXT> msgText;
    ByteView sourceTrail;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("eventNum", eventNum);
        field("severity", severity);
        field("numInserts", numInserts);
        field("charSet", charSet);
        field("inserts", inserts);
        field("msgText", msgText);
        field("sourceTrail", sourceTrail);
    }
};

// Protects the verb behind it. A stop flag from the server ends the protection.
struct CRC {
    static constexpr std::uint32_t code = 0x30000;
    static constexpr std::size_t fixedPart = 21;

    std::uint8_t crcVer = 0;
    std::uint32_t crcValue = 0, vbFollowing = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("crcVer", crcVer);
        field("crcValue", crcValue);
        field("vbFollowing", vbFollowing);
    }
};

// A command line of an administrator; enciphered when the session demands it.
struct AdmCmd {
    static constexpr std::uint32_t code = 0xF0;
    static constexpr std::size_t fixedPart = 10;

    SecretBytes command;
    std::uint8_t impliedCommit = 0, confirmation = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("command", command);
        field("impliedCommit", impliedCommit);
        field("confirmation", confirmation);
    }
};

// A piece of a command's answer, whose records are described in command_answer.h.
struct AdmCmdResp {
    static constexpr std::uint32_t code = 0xF1;
    static constexpr std::size_t fixedPart = 4;

    ByteView piece;

    template <class Visitor>
    void fields(Visitor&& field) {
        field.rest("piece", piece);
    }
};

}  // namespace zar::verb
