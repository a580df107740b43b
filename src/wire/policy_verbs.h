// Policy sets, and what a LAN-free client and its storage agent tell each other.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/fields.h"

namespace zar::verb {

struct PSQry : Verb<0xA0, 8> {
    Text<VF_NODE> node;

    void fields(auto&& field) { field("node", node); }
};

struct PSQryEnhanced : Verb<0x9100, 37> {
    std::uint8_t version = 1;
    Text<VF_NODE> node, ssName;

    void fields(auto&& field) { ZAR_EACH(field, version, node, ssName); }
};

// The policy set in the form that src/options/ parses.
struct PSQryResp : Verb<0xA1, 8> {
    ByteView psData;

    void fields(auto&& field) { field("psData", psData); }
};

struct QueryConfig : Verb<0x9200, 29> {
    std::uint8_t version = 1;

    void fields(auto&& field) { field("version", version); }
};

struct QueryConfigResp : Verb<0x9300, 41> {
    std::uint8_t version = 0;
    Text<VF_NODE> hlAddress, llAddress, ssName;
    std::uint8_t ssl = 0;

    void fields(auto&& field) { ZAR_EACH(field, version, hlAddress, llAddress, ssName, ssl); }
};

// Tells the virtual server what the coming transaction is bound to.
struct VsTxnMcSetting : Verb<0x10006, 41> {
    std::uint32_t copyGroup = 0, mgmtClass = 0;
    std::uint8_t txnType = 0;

    void fields(auto&& field) { ZAR_EACH(field, copyGroup, mgmtClass, txnType); }
};

}  // namespace zar::verb
