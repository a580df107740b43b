/*
 * Keeps the tree of policy domains, policy sets, management classes and copy groups, together with
 * the nodes and the rules on who may act for whom, as records of one database. Names go into the
 * keys, so parents and children are linked only by the names they share. Questions about policy
 * first load all policy records through listPolicy and then pick the active set and its default
 * class from that flat list. Changes go through definePolicy, which takes the numbers of new
 * classes and copy groups from counters_; recount derives these again from the records.
 */
#include "vserver/repository/policy_database.h"

#include <algorithm>

#include "base/codes.h"
#include "base/text/strings.h"
#include "localdb/codes.h"

namespace zar {
namespace {

constexpr std::u16string_view nodePrefix = u"::USERNODE::", rulePrefix = u"::PROXYRULE::";
constexpr std::u16string_view standard = u"STANDARD";
// From the top of the tree down. The function begin pairs this array with its values by index, so
// both must keep the same order.
constexpr LqEntry policyKinds[] = {LqEntry::domain, LqEntry::policySet, LqEntry::mgmtClass,
                                   LqEntry::copyGroup};

// Each key repeats the names of all levels above, so sets of the same name in two domains don't
// collide. Any other kind falls into the copy group case, so callers may pass only the four policy
// kinds.
LqKey policyKey(LqEntry kind, const PolicyNames& names) {
    switch (kind) {
        case LqEntry::domain:
            return lqKey(u"::POLICYDOM::", {names.domain});
        case LqEntry::policySet:
            return lqKey(u"::POLICYSET::", {names.domain, names.policySet});
        case LqEntry::mgmtClass:
            return lqKey(u"::POLICYMC::", {names.domain, names.policySet, names.mgmtClass});
        default:
            return lqKey(u"::POLICYCG::", {names.domain, names.policySet, names.mgmtClass, names.copyGroup});
    }
}

// The names that a kind needs: its own and those above it. The subtraction relies on the four
// kinds having consecutive values in LqEntry, in this order; a policy set is then 1 above the
// domain and gets 1 + 1 = 2 names. The pointers lead into the caller's names, which must outlive
// the result.
std::vector<const std::u16string*> namesOf(LqEntry kind, const PolicyNames& names) {
    std::vector<const std::u16string*> all = {&names.domain, &names.policySet, &names.mgmtClass,
                                              &names.copyGroup};
    all.resize(static_cast<std::size_t>(kind) - static_cast<std::size_t>(LqEntry::domain) + 1);
    return all;
}

// Names end up in keys, which "::" parts.
bool isPolicyName(const std::u16string* name) {
    // The record of an object holds domain, class and copy group in fields of WideText<30>, so a
    // longer limit here would have to be matched there.
    constexpr std::size_t longest = 30;
    return !name->empty() && name->size() <= longest && name->find(u"::") == std::u16string::npos;
}

// Both last numbers stand in one counter.
std::uint32_t nextNumber(LqCounters& counters, LqEntry kind) {
    // Classes count in the lowest 16 bits, copy groups in the 16 bits above. With last =
    // 0x00020005 the next class gets 6 and leaves 0x00020006; the next copy group then gets 3 and
    // leaves 0x00030006.
    const int shift = kind == LqEntry::mgmtClass ? 0 : 16;
    const auto number = static_cast<std::uint16_t>((counters.last >> shift) + 1);
    // Only the kind's own 16 bits are cleared and written, so the number of the other kind stays
    // as it was.
    counters.last = (counters.last & ~(std::uint64_t{0xFFFF} << shift)) | std::uint64_t{number} << shift;
    return number;
}

// If several classes of the set carry the mark, the last one in the list wins. The result points
// into the entries and is valid only while they stay unchanged.
const PolicyEntry* defaultClassIn(std::span<const PolicyEntry> entries, const PolicyEntry& set) {
    const PolicyEntry* found = nullptr;
    for (const PolicyEntry& entry : entries)
        if (entry.kind == LqEntry::mgmtClass && entry.values.isDefault != 0 &&
            entry.names.domain == set.names.domain && entry.names.policySet == set.names.policySet)
            found = &entry;
    return found;
}

// Older programs could take the mark away from it: then the first class stands in.
const PolicyEntry* defaultOrFirstClassIn(std::span<const PolicyEntry> entries, const PolicyEntry& set) {
    if (const PolicyEntry* const marked = defaultClassIn(entries, set)) return marked;
    const auto first = std::ranges::find_if(entries, [&](const PolicyEntry& entry) {
        return entry.kind == LqEntry::mgmtClass && entry.names.domain == set.names.domain &&
               entry.names.policySet == set.names.policySet;
    });
    return first == entries.end() ? nullptr : &*first;
}

}  // namespace

// Of several active sets in a domain, the last one with a marked default class wins, even over a
// later active set without one. With A active and marked and B active but unmarked, the answer is
// A; if neither has a marked class, it is B. Null if no set of the domain is active.
const PolicyEntry* activePolicySet(std::span<const PolicyEntry> entries, std::u16string_view domain) {
    const PolicyEntry *last = nullptr, *lastWithDefault = nullptr;
    for (const PolicyEntry& entry : entries) {
        if (entry.kind != LqEntry::policySet || entry.names.domain != domain || entry.values.active == 0)
            continue;
        last = &entry;
        if (defaultClassIn(entries, entry)) lastWithDefault = &entry;
    }
    return lastWithDefault ? lastWithDefault : last;
}

// Empty when the domain has no active set or that set has no class.
std::u16string defaultClassOf(const std::vector<PolicyEntry>& entries, std::u16string_view domain) {
    const PolicyEntry* const set = activePolicySet(entries, domain);
    const PolicyEntry* const mgmtClass = set ? defaultOrFirstClassIn(entries, *set) : nullptr;
    return mgmtClass ? mgmtClass->names.mgmtClass : std::u16string();
}

lqDbNodeProxyDatabase::lqDbNodeProxyDatabase(std::u16string path)
    : LqDatabase({dbid::nodeProxy, 1, u"MirrixManager Virtual Server (NodeProxy)"}, std::move(path)) {}

// Defines one entry of each kind, all named STANDARD. Define::newOne makes an entry that is
// already there end the loop with rc::alreadyExists instead of being overwritten.
Rc lqDbNodeProxyDatabase::begin() {
    const PolicyNames names{std::u16string(standard), std::u16string(standard), std::u16string(standard),
                            std::u16string(standard)};
    PolicyValues domain, set, mgmtClass, group;
    domain.backRetDays = 30;
    domain.description.text = u"Default Domain";
    set.active = 1;
    set.description.text = u"Default Policy Set";
    mgmtClass.isDefault = 1;
    mgmtClass.description.text = u"Default Management Class";
    group.verDataExists = 2;
    group.verDataDeleted = 1;
    group.verRetainExtra = 30;
    group.verRetainOnly = 60;
    group.description.text = u"Default Copy Group";
    const PolicyValues* const values[] = {&domain, &set, &mgmtClass, &group};
    for (std::size_t i = 0; i < std::size(policyKinds); ++i)
        if (const Rc rc = definePolicy(policyKinds[i], names, *values[i], Define::newOne); rc.failed())
            return rc;
    return {};
}

// Finds the highest numbers in use, so that nextNumber goes on after them. If the listing fails,
// the entries read until then still count and the failure is returned.
Rc lqDbNodeProxyDatabase::recount() {
    std::vector<PolicyEntry> entries;
    const Rc rc = listPolicy(entries);
    std::uint32_t mgmtClass = 0, group = 0;
    for (const PolicyEntry& entry : entries) {
        mgmtClass = std::max(mgmtClass, entry.values.classNumber);
        group = std::max(group, entry.values.groupNumber);
    }
    counters_.last = std::max(counters_.last, std::uint64_t{mgmtClass} | std::uint64_t{group} << 16);
    return rc;
}

// --- Policy ---

Rc lqDbNodeProxyDatabase::definePolicy(LqEntry kind, const PolicyNames& names, const PolicyValues& values,
                                       Define mode) {
    // Only the names down to this kind are checked; those of lower levels are ignored and may be
    // empty.
    if (!std::ranges::all_of(namesOf(kind, names), isPolicyName)) return rc::invalidParameter;
    const LqKey key = policyKey(kind, names);
    PolicyValues stored;
    const Rc rc = get(key.text, stored);
    // A missing record is no failure yet: whether it may be missing depends on the mode, which the
    // next two lines decide.
    if (rc.failed() && rc != rc::notFound) return rc;
    if (rc.ok() && mode == Define::newOne) return rc::alreadyExists;
    if (rc.failed() && mode == Define::existing) return rc::notFound;
    PolicyValues changed = values;
    // Numbers stay with an entry for life: those the caller passes are dropped for the stored
    // ones, and only an entry that has none (0) draws a new one.
    changed.classNumber = stored.classNumber;
    changed.groupNumber = stored.groupNumber;
    if (kind == LqEntry::mgmtClass && changed.classNumber == 0)
        changed.classNumber = nextNumber(counters_, kind);
    if (kind == LqEntry::copyGroup && changed.groupNumber == 0)
        changed.groupNumber = nextNumber(counters_, kind);
    // A domain without a default class would be of no use, and no command gives it one.
    if (kind == LqEntry::mgmtClass && rc.ok()) changed.isDefault = stored.isDefault;
    // An empty description leaves that of a copy group as it was; for the other kinds it replaces
    // the old one.
    if (kind == LqEntry::copyGroup && values.description.text.empty())
        changed.description = stored.description;
    return put(key, kind, changed);
}

Rc lqDbNodeProxyDatabase::deletePolicy(LqEntry kind, const PolicyNames& names) {
    const auto all = namesOf(kind, names);
    if (!std::ranges::all_of(all, isPolicyName)) return rc::invalidParameter;
    // Refused only if every name down to this kind is the standard one: the set STANDARD in the
    // domain STANDARD stays, while a set TEST in that domain can go.
    if (std::ranges::all_of(all, [](const std::u16string* name) { return StriCmp(*name, standard) == 0; }))
        return rc::accessDenied;
    const LqKey key = policyKey(kind, names);
    PolicyValues stored;
    const Rc rc = get(key.text, stored);
    return rc.ok() ? erase(key.text) : rc;
}

Rc lqDbNodeProxyDatabase::listPolicy(std::vector<PolicyEntry>& entries) {
    entries.clear();
    // This prefix is the common start of all four kinds of policy keys, so one walk finds them
    // all.
    return walk(
        u"::POLICY",
        [&](std::u16string_view, const lqDbRecordHeader& header, const Names& names, ByteView bytes) -> Rc {
            LqRecord<PolicyValues> record;
            if (!readRecord(bytes, record) || names.empty()) return rc::dbCorrupt;
            PolicyEntry& entry = entries.emplace_back();
            entry.kind = header.type;
            entry.values = std::move(record.content);
            std::u16string* const places[] = {&entry.names.domain, &entry.names.policySet,
                                              &entry.names.mgmtClass, &entry.names.copyGroup};
            // A key has as many names as its level is deep. That of a policy set fills domain and
            // policySet and leaves the other two empty.
            for (std::size_t i = 0; i < std::min(names.size(), std::size(places)); ++i) *places[i] = names[i];
            return {};
        });
}

// Builds the active set of a domain in two passes, first the classes, then the copy groups that
// hang on them. Until an active set is found, the caller's set stays untouched.
Rc lqDbNodeProxyDatabase::policySetOf(std::u16string_view domain, PolicySet& set) {
    std::vector<PolicyEntry> entries;
    if (const Rc rc = listPolicy(entries); rc.failed()) return rc;
    const PolicyEntry* const active = activePolicySet(entries, domain);
    if (!active) return rc::notFound;
    // Clears what an earlier call left, above all the classes, which are appended below. The
    // domain must therefore not be a view into this same set.
    set = {};
    set.domainName = domain;
    set.name = active->names.policySet;
    set.graceBackupRetention = active->values.backRetDays;
    const auto isIts = [&](const PolicyEntry& entry, LqEntry kind) {
        return entry.kind == kind && entry.names.domain == domain && entry.names.policySet == set.name;
    };
    const PolicyEntry* const standing = defaultOrFirstClassIn(entries, *active);
    for (const PolicyEntry& entry : entries) {
        if (!isIts(entry, LqEntry::mgmtClass)) continue;
        MgmtClass& mgmtClass = set.classes.emplace_back();
        mgmtClass.name = entry.names.mgmtClass;
        mgmtClass.number = entry.values.classNumber;
        mgmtClass.description = entry.values.description.text;
        // These three are the same for every class and don't come from its record.
        mgmtClass.spaceManagement = 3;
        mgmtClass.migRequiresBackup = true;
        mgmtClass.migDestination = u"SPACEMGPOOL";
        // Compares addresses, not names, which is why the loop must go over the entries by
        // reference.
        if (&entry != standing) continue;
        set.defaultClassName = mgmtClass.name;
        set.defaultClassNumber = set.graceClassNumber = mgmtClass.number;
    }
    for (const PolicyEntry& entry : entries) {  // their keys come before those of the classes
        if (!isIts(entry, LqEntry::copyGroup)) continue;
        const auto owner = std::ranges::find(set.classes, entry.names.mgmtClass, &MgmtClass::name);
        // The first copy group in the list is the one that counts for its class; a group whose
        // class isn't in the set is skipped.
        if (owner == set.classes.end() || owner->backup) continue;  // a client knows one for each class
        CopyGroup& group = owner->backup.emplace();
        group.name = entry.names.copyGroup;
        group.number = entry.values.groupNumber;
        group.versionsExists = entry.values.verDataExists;
        group.versionsDeleted = entry.values.verDataDeleted;
        group.retainExtra = entry.values.verRetainExtra;
        group.retainOnly = entry.values.verRetainOnly;
        group.serialization = group.copyMode = 1;
        group.destination = u"BACKUPPOOL";
    }
    return {};
}

// --- Nodes ---

Rc lqDbNodeProxyDatabase::findNode(std::u16string_view name, LqNode& node) {
    return get(lqKey(nodePrefix, {name}).text, node);
}

Rc lqDbNodeProxyDatabase::saveNode(std::u16string_view name, const LqNode& node) {
    return put(lqKey(nodePrefix, {name}), LqEntry::node, node);
}

// Takes all proxy rules with it in which the node is target or agent. The node's own record goes
// last: if erasing a rule fails, the node is still found and the call can be repeated.
Rc lqDbNodeProxyDatabase::deleteNode(std::u16string_view name) {
    LqNode node;
    if (const Rc rc = findNode(name, node); rc.failed()) return rc;
    std::vector<ProxyRule> rules;
    if (const Rc rc = listProxyRules(rules); rc.failed()) return rc;
    for (const auto& [target, agent] : rules)
        if (target == name || agent == name)
            if (const Rc rc = erase(lqKey(rulePrefix, {target, agent}).text); rc.failed()) return rc;
    return erase(lqKey(nodePrefix, {name}).text);
}

Rc lqDbNodeProxyDatabase::listNodes(std::vector<std::u16string>& found) {
    found.clear();
    return walk(nodePrefix,
                [&](std::u16string_view, const lqDbRecordHeader&, const Names& names, ByteView) -> Rc {
                    if (!names.empty()) found.push_back(names.front());
                    return {};
                });
}

// Links the node with each other known node in both directions. With A and B known, C gets the
// rules C-A, A-C, B-C and C-B. Rules that exist are left alone, so repeating the call does no
// harm.
Rc lqDbNodeProxyDatabase::addProxyRulesFor(std::u16string_view node) {
    std::vector<std::u16string> nodes;
    if (const Rc rc = listNodes(nodes); rc.failed()) return rc;
    for (const std::u16string& other : nodes) {
        if (other == node) continue;
        for (const LqKey& key : {lqKey(rulePrefix, {node, other}), lqKey(rulePrefix, {other, node})})
            if (dbEntryExists(key.text) == rc::notFound)
                if (const Rc rc = put(key, LqEntry::proxyRule, LqCounters()); rc.failed()) return rc;
    }
    return {};
}

// The key of a rule names the target first and the agent second, the reverse of the parameters
// here. The existence of the record is the answer; its content is ignored.
Rc lqDbNodeProxyDatabase::mayActFor(std::u16string_view agent, std::u16string_view target) {
    LqCounters nothing;
    return get(lqKey(rulePrefix, {target, agent}).text, nothing);
}

Rc lqDbNodeProxyDatabase::listProxyRules(std::vector<ProxyRule>& rules) {
    rules.clear();
    return walk(rulePrefix,
                [&](std::u16string_view, const lqDbRecordHeader&, const Names& names, ByteView) -> Rc {
                    // Target first, then agent, as deleteNode unpacks them. Keys without exactly
                    // two names are passed over.
                    if (names.size() == 2) rules.emplace_back(names[0], names[1]);
                    return {};
                });
}

}  // namespace zar
