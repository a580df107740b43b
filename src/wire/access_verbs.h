// Rules by which a node lets others read its objects.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

struct AuthDef {
    static constexpr std::uint32_t code = 0xC1;
    static constexpr std::size_t fixedPart = 25;

    Repository repository{};
    Text<VF_NODE, DOENCODE> node;
    Text<VF_OWNER, DOENCODE> owner;
    std::uint32_t fsId = 0;
    Text<VF_HL, DOENCODE> hl;
    Text<VF_LL, DOENCODE> ll;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("repository", repository);
        field("node", node);
        field("owner", owner);
        field("fsId", fsId);
        field("hl", hl);
        field("ll", ll);
    }
};

struct AuthDefEnhanced {
    static constexpr std::uint32_t code = 0xC8;
    static constexpr std::size_t fixedPart = 44;

    Repository repository{};
    std::uint8_t version = 1;
    std::uint16_t codePage = 0;
    Text<VF_NODE, DOENCODE> node;
    Text<VF_OWNER, DOENCODE> owner;
    std::uint32_t fsId = 0;
    Text<VF_HL, DOENCODE> hl;
    Text<VF_LL, DOENCODE> ll;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("repository", repository);
        field("version", version);
        field("codePage", codePage);
        field("node", node);
        field("owner", owner);
        field("fsId", fsId);
        field("hl", hl);
        field("ll", ll);
    }
};

struct AuthDel {
    static constexpr std::uint32_t code = 0x03;
    static constexpr std::size_t fixedPart = 8;

    std::uint32_t ruleNum = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("ruleNum", ruleNum);
    }
};

struct AuthQry {
    static constexpr std::uint32_t code = 0x04;
    static constexpr std::size_t fixedPart = 4;

    template <class Visitor>
    void fields(Visitor&&) {}
};

struct AuthQryResp {
    static constexpr std::uint32_t code = 0xC2;
    static constexpr std::size_t fixedPart = 29;

    std::uint32_t ruleNum = 0;
    Repository repository{};
    Text<VF_NODE> node;
    Text<VF_OWNER> owner;
    std::uint32_t fsId = 0;
    Text<VF_HL> hl;
    Text<VF_LL> ll;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("ruleNum", ruleNum);
        field("repository", repository);
        field("node", node);
        field("owner", owner);
        field("fsId", fsId);
        field("hl", hl);
        field("ll", ll);
    }
};

struct AuthQryRespEnhanced {
    static constexpr std::uint32_t code = 0xC7;
    static constexpr std::size_t fixedPart = 48;

    std::uint8_t version = 1;
    std::uint32_t ruleNum = 0;
    Repository repository{};
    Text<VF_NODE> node;
    Text<VF_OWNER> owner;
    std::uint16_t codePage = 0;
    std::uint32_t fsId = 0;
    Text<VF_HL> hl;
    Text<VF_LL> ll;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field("ruleNum", ruleNum);
        field("repository", repository);
        field("node", node);
        field("owner", owner);
        field("codePage", codePage);
        field("fsId", fsId);
        field("hl", hl);
        field("ll", ll);
    }
};

}  // namespace zar::verb
