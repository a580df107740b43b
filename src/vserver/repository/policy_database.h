// Who may use the repository, who may act for whom, and how long objects are kept: policy domains
// hold policy sets, these hold management classes, and classes hold copy groups. Objects name their
// class and group; clients know them by numbers, which are never used again.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "options/policy/policy_set.h"
#include "vserver/repository/database.h"

namespace zar {

inline constexpr std::uint16_t lqNoLimit = 10000;

struct PolicyNames {
    std::u16string domain, policySet, mgmtClass, copyGroup;  // as many as its kind has
};
struct PolicyValues {
    std::uint16_t backRetDays = 0;
    std::uint16_t verDataExists = 0, verDataDeleted = 0, verRetainExtra = 0, verRetainOnly = 0;
    std::uint32_t groupNumber = 0, classNumber = 0;
    std::uint32_t active = 0, isDefault = 0;
    WideText<256> description;

    void fields(auto&& field) {
        field(backRetDays, verDataExists, verDataDeleted, verRetainExtra, verRetainOnly, Gap<2>{},
              groupNumber, classNumber, active, isDefault, description);
    }
};
struct PolicyEntry {
    LqEntry kind{};
    PolicyNames names;
    PolicyValues values;
};

// The last one that is active; one that says what belongs to no class by name comes before all others. Null
// when the domain has none.
const PolicyEntry* activePolicySet(std::span<const PolicyEntry> entries, std::u16string_view domain);
// Empty without one.
std::u16string defaultClassOf(const std::vector<PolicyEntry>& entries, std::u16string_view domain);

struct LqNode {
    std::uint32_t administrator = 1;
    std::array<std::uint8_t, 7> options{1, 3, 3, 1, 1, 2, 1};  // [1] on: compression, encryption, deletions
    dsDate lastAccess;
    WideText<31> domain{u"STANDARD"};
    WideText<64> address;
    WideText<32> port;
    WideText<48> platform;
    WideText<255> description;

    void fields(auto&& field) {
        field(administrator, Gap<1>{}, options, lastAccess, Gap<1>{}, domain, address, port, platform,
              description);
    }
};

class lqDbNodeProxyDatabase final : public LqDatabase {
public:
    explicit lqDbNodeProxyDatabase(std::u16string path);

    // --- Policy ---
    enum class Define { newOne, existing };
    // rc::alreadyExists for one that is there, rc::notFound for one that is not. The number of a class or
    // group stays, and the description of a group.
    Rc definePolicy(LqEntry kind, const PolicyNames& names, const PolicyValues& values, Define mode);
    // What is called STANDARD stays; so does what lies below the entry.
    Rc deletePolicy(LqEntry kind, const PolicyNames& names);
    Rc listPolicy(std::vector<PolicyEntry>& entries);
    // What holds for a node, as clients know it. rc::notFound without an active set or a default class.
    Rc policySetOf(std::u16string_view domain, PolicySet& set);

    // --- Nodes ---
    Rc findNode(std::u16string_view name, LqNode& node);
    Rc saveNode(std::u16string_view name, const LqNode& node);
    Rc deleteNode(std::u16string_view name);  // with the rules about it
    Rc listNodes(std::vector<std::u16string>& names);
    // The node and each of the others may act for one another.
    Rc addProxyRulesFor(std::u16string_view node);
    Rc mayActFor(std::u16string_view agent, std::u16string_view target);  // 104: no
    using ProxyRule = std::pair<std::u16string, std::u16string>;          // target, agent
    Rc listProxyRules(std::vector<ProxyRule>& rules);

private:
    Rc begin() override;
    Rc recount() override;
};

}  // namespace zar
