// Rules by which a node lets others read its objects.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

// Has no ruleNum; a rule's number appears only in AuthDel and in the two responses.
struct AuthDef : Verb<0xC1, 25> {
    Repository repository{};
    Text<VF_NODE, DOENCODE> node;
    Text<VF_OWNER, DOENCODE> owner;
    std::uint32_t fsId = 0;
    Text<VF_HL, DOENCODE> hl;
    Text<VF_LL, DOENCODE> ll;

    void fields(auto&& field) { ZAR_EACH(field, repository, node, owner, fsId, hl, ll); }
};

// The fields of AuthDef in the same order, with version and codePage put in after repository.
struct AuthDefEnhanced : Verb<0xC8, 44> {
    Repository repository{};
    std::uint8_t version = 1;
    std::uint16_t codePage = 0;
    Text<VF_NODE, DOENCODE> node;
    Text<VF_OWNER, DOENCODE> owner;
    std::uint32_t fsId = 0;
    Text<VF_HL, DOENCODE> hl;
    Text<VF_LL, DOENCODE> ll;

    void fields(auto&& field) { ZAR_EACH(field, repository, version, codePage, node, owner, fsId, hl, ll); }
};

// Names the rule by its number alone, so the number must be known beforehand, as from a query
// response.
struct AuthDel : Verb<0x03, 8> {
    std::uint32_t ruleNum = 0;

    void fields(auto&& field) { field("ruleNum", ruleNum); }
};

using AuthQry = BareVerb<0x04>;

// The texts are declared without DOENCODE here, unlike those of AuthDef.
struct AuthQryResp : Verb<0xC2, 29> {
    std::uint32_t ruleNum = 0;
    Repository repository{};
    Text<VF_NODE> node;
    Text<VF_OWNER> owner;
    std::uint32_t fsId = 0;
    Text<VF_HL> hl;
    Text<VF_LL> ll;

    void fields(auto&& field) { ZAR_EACH(field, ruleNum, repository, node, owner, fsId, hl, ll); }
};

// The order differs from AuthDefEnhanced: version comes before repository, and codePage after
// owner instead of after version. Keep the list in fields in step with the members.
struct AuthQryRespEnhanced : Verb<0xC7, 48> {
    std::uint8_t version = 1;
    std::uint32_t ruleNum = 0;
    Repository repository{};
    Text<VF_NODE> node;
    Text<VF_OWNER> owner;
    std::uint16_t codePage = 0;
    std::uint32_t fsId = 0;
    Text<VF_HL> hl;
    Text<VF_LL> ll;

    void fields(auto&& field) {
        ZAR_EACH(field, version, ruleNum, repository, node, owner, codePage, fsId, hl, ll);
    }
};

}  // namespace zar::verb
