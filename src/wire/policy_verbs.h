// Policy sets, and what a LAN-free client and its storage agent tell each other.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/fields.h"

namespace zar::verb {

struct PSQry {
    static constexpr std::uint32_t code = 0xA0;
    static constexpr std::size_t fixedPart = 8;

    Text<VF_NODE> node;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("node", node);
    }
};

struct PSQryEnhanced {
    static constexpr std::uint32_t code = 0x9100;
    static constexpr std::size_t fixedPart = 37;

    std::uint8_t version = 1;
    Text<VF_NODE> node, ssName;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field("node", node);
        field("ssName", ssName);
    }
};

// The policy set in the form that src/options/ parses.
struct PSQryResp {
    static constexpr std::uint32_t code = 0xA1;
    static constexpr std::size_t fixedPart = 8;

    ByteView psData;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("psData", psData);
    }
};

struct QueryConfig {
    static constexpr std::uint32_t code = 0x9200;
    static constexpr std::size_t fixedPart = 29;

    std::uint8_t version = 1;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
    }
};

struct QueryConfigResp {
    static constexpr std::uint32_t code = 0x9300;
    static constexpr std::size_t fixedPart = 41;

    std::uint8_t version = 0;
    Text<VF_NODE> hlAddress, llAddress, ssName;
    std::uint8_t ssl = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field("hlAddress", hlAddress);
        field("llAddress", llAddress);
        field("ssName", ssName);
        field("ssl", ssl);
    }
};

// Tells the virtual server what the coming transaction is bound to.
struct VsTxnMcSetting {
    static constexpr std::uint32_t code = 0x10006;
    static constexpr std::size_t fixedPart = 41;

    std::uint32_t copyGroup = 0, mgmtClass = 0;
    std::uint8_t txnType = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("copyGroup", copyGroup);
        field("mgmtClass", mgmtClass);
        field("txnType", txnType);
    }
};

}  // namespace zar::verb
