// Acting for another node, and the address of a client's acceptor.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/fields.h"

namespace zar::verb {

struct ProxyNodeBegin {
    static constexpr std::uint32_t code = 0x31100;
    static constexpr std::size_t fixedPart = 31;

    std::uint8_t proxBegVer = 1;
    Text<VF_NODE, DOENCODE> targetNode;
    Text<VF_NODE> platform;
    std::uint16_t serverAffinityID = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("proxBegVer", proxBegVer);
        field("targetNode", targetNode);
        field("platform", platform);
        field("serverAffinityID", serverAffinityID);
    }
};

struct ProxyNodeOpResp {
    static constexpr std::uint32_t code = 0x31200;
    static constexpr std::size_t fixedPart = 50;

    std::uint8_t verbVer = 1, opType = 0;
    std::uint16_t opRc = 0;
    Text<VF_NODE> nodeName, platform;
    std::uint8_t compression = 0, encryption = 0, archDel = 0, backDel = 0, disasterBackDel = 0;
    std::uint16_t txnGroupLimit = 0;
    std::uint8_t subfileBackup = 0, autofsrename = 0;
    std::uint16_t maxNumMP = 0;
    std::uint8_t protocol = 0;
    ByteView eventVector;
    std::uint16_t serverAffinityID = 0;
    std::uint8_t distDedup = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("verbVer", verbVer);
        field("opType", opType);
        field("opRc", opRc);
        field("nodeName", nodeName);
        field("platform", platform);
        field("compression", compression);
        field("encryption", encryption);
        field("archDel", archDel);
        field("backDel", backDel);
        field("disasterBackDel", disasterBackDel);
        field("txnGroupLimit", txnGroupLimit);
        field("subfileBackup", subfileBackup);
        field("autofsrename", autofsrename);
        field("maxNumMP", maxNumMP);
        field("protocol", protocol);
        field("eventVector", eventVector);
        field("serverAffinityID", serverAffinityID);
        field("distDedup", distDedup);
    }
};

struct ProxyNodeEnd {
    static constexpr std::uint32_t code = 0x31300;
    static constexpr std::size_t fixedPart = 25;

    std::uint8_t proxEndVer = 1;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("proxEndVer", proxEndVer);
    }
};

struct ProxyNodeQry {
    static constexpr std::uint32_t code = 0x31400;
    static constexpr std::size_t fixedPart = 26;

    std::uint8_t proxQryVer = 1, qryType = 0;
    Text<VF_NODE, DOENCODE> targetNode;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("proxQryVer", proxQryVer);
        field("qryType", qryType);
        field("targetNode", targetNode);
    }
};

struct ProxyNodeQryResp {
    static constexpr std::uint32_t code = 0x31500;
    static constexpr std::size_t fixedPart = 48;

    std::uint8_t proxQryRVer = 1;
    std::uint16_t opRc = 0;
    Text<VF_NODE> authTargetNode, peerTargetNode, hlAddress, llAddress;
    std::uint8_t addrType = 1;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("proxQryRVer", proxQryRVer);
        field("opRc", opRc);
        field("authTargetNode", authTargetNode);
        field("peerTargetNode", peerTargetNode);
        field("hlAddress", hlAddress);
        field("llAddress", llAddress);
        field("addrType", addrType);
    }
};

struct RegisterCad {
    static constexpr std::uint32_t code = 0x31600;
    static constexpr std::size_t fixedPart = 38;

    std::uint8_t registerCadVer = 1;
    Text<VF_NODE> hlAddress, llAddress;
    std::uint8_t addrType = 1;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("registerCadVer", registerCadVer);
        field("hlAddress", hlAddress);
        field("llAddress", llAddress);
        field("addrType", addrType);
    }
};

struct RegisterCadResp {
    static constexpr std::uint32_t code = 0x31700;
    static constexpr std::size_t fixedPart = 33;

    std::uint8_t regCadRespVer = 1;
    std::uint32_t opRC = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("regCadRespVer", regCadRespVer);
        field("opRC", opRC);
    }
};

}  // namespace zar::verb
