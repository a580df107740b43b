// Acting for another node, and the address of a client's acceptor.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/fields.h"

namespace zar::verb {

// Names the node to act for. ProxyNodeEnd closes what this opens.
struct ProxyNodeBegin : Verb<0x31100, 31> {
    std::uint8_t proxBegVer = 1;
    Text<VF_NODE, DOENCODE> targetNode;
    Text<VF_NODE> platform;
    std::uint16_t serverAffinityID = 0;

    void fields(auto&& field) { ZAR_EACH(field, proxBegVer, targetNode, platform, serverAffinityID); }
};

// Brings the result in opRc together with the settings of a node. The settings start at 0, so one
// that was never filled looks just like one that was sent as 0.
struct ProxyNodeOpResp : Verb<0x31200, 50> {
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

    void fields(auto&& field) {
        ZAR_EACH(field, verbVer, opType, opRc, nodeName, platform, compression, encryption, archDel, backDel,
                 disasterBackDel, txnGroupLimit, subfileBackup, autofsrename, maxNumMP, protocol, eventVector,
                 serverAffinityID, distDedup);
    }
};

// Names no node, so which one is meant has to follow from the ProxyNodeBegin before it.
struct ProxyNodeEnd : Verb<0x31300, 25> {
    std::uint8_t proxEndVer = 1;

    void fields(auto&& field) { field("proxEndVer", proxEndVer); }
};

struct ProxyNodeQry : Verb<0x31400, 26> {
    std::uint8_t proxQryVer = 1, qryType = 0;
    Text<VF_NODE, DOENCODE> targetNode;

    void fields(auto&& field) { ZAR_EACH(field, proxQryVer, qryType, targetNode); }
};

// Gives two node names and an address in two parts, the same pair of texts that RegisterCad sends.
struct ProxyNodeQryResp : Verb<0x31500, 48> {
    std::uint8_t proxQryRVer = 1;
    std::uint16_t opRc = 0;
    Text<VF_NODE> authTargetNode, peerTargetNode, hlAddress, llAddress;
    // Starts at 1, as in RegisterCad, so a fresh message is not all zeros.
    std::uint8_t addrType = 1;

    void fields(auto&& field) {
        ZAR_EACH(field, proxQryRVer, opRc, authTargetNode, peerTargetNode, hlAddress, llAddress, addrType);
    }
};

struct RegisterCad : Verb<0x31600, 38> {
    std::uint8_t registerCadVer = 1;
    Text<VF_NODE> hlAddress, llAddress;
    std::uint8_t addrType = 1;

    void fields(auto&& field) { ZAR_EACH(field, registerCadVer, hlAddress, llAddress, addrType); }
};

struct RegisterCadResp : Verb<0x31700, 33> {
    std::uint8_t regCadRespVer = 1;
    // Has 32 bits and another spelling than the 16-bit opRc of the proxy answers: 70000 fits here
    // but would become 4464 there.
    std::uint32_t opRC = 0;

    void fields(auto&& field) { ZAR_EACH(field, regCadRespVer, opRC); }
};

}  // namespace zar::verb
