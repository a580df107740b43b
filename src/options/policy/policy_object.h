// psqHandle is the policy object of a session: what binds the objects of its node.
// It brings the policy set of the server together with the options: the statements in
// force, each with the class that it names, and the classes of ARCHMC, DIRMC and BACKMC.
//
// Whoever binds takes the rules once for a directory or a run, and works with them
// while sessions sign on and options change:
//
//     const BindRulesPtr rules = policy.rules();
//     for each entry: pbFileBind(*rules, name, attrib, kind, entry.systemObject);
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "options/policy/policy_set.h"
#include "options/statements/include_exclude.h"
#include "settings/current_options.h"

namespace zar {

// Classes that options choose for all objects of a kind; null for none.
struct ClassSlots {
    const MgmtClass* archive = nullptr;           // ARCHMC
    const MgmtClass* directory = nullptr;         // DIRMC, or BACKMC; else the one that keeps the longest
    const MgmtClass* archiveDirectory = nullptr;  // ARCHMC, else chosen among the classes
    const MgmtClass* backup = nullptr;            // BACKMC
    const MgmtClass* vmGroup = nullptr;           // full files of VM groups
};

// A statement with the class that it gives: the default class when it names none.
struct BoundStatement {
    const ieEntry* entry;
    const MgmtClass* mgmtClass;
};

// Everything that binding reads, as it was at one moment.
struct BindRules {
    std::shared_ptr<const ieListAnchor> statements;  // never null
    PolicySetPtr policy;                             // null before the first query
    ClassSlots slots;
    std::vector<BoundStatement> files, sizes;  // the lists of `statements`
    std::vector<const ieEntry*>
        namedAlone;  // EXCLUDE without a wildcard in the name: people may mean a folder
    AuditLogging auditLevel = AuditLogging::off;
};
using BindRulesPtr = std::shared_ptr<const BindRules>;

// What decides about classes beside the options. The session fills it.
struct PolicyNode {
    bool keepsDefaultForDirectories = false;  // server function 9
    bool isNasNode = false;                   // node type "DEVIVU"
    bool lenientDirMc = false;                // a NAS or proxy session: an unknown DIRMC does no harm
};

class psqHandle {
public:
    explicit psqHandle(std::shared_ptr<OptionSet> options);

    // Never null. One short lock.
    BindRulesPtr rules();

    // The set of the session's own node; it drops the alternate one. rc::classUnknown when ARCHMC or BACKMC
    // names an unknown class, rc::dirClassUnknown and rc::dirClassWithoutGroup for a DIRMC that can't hold
    // directories. Messages tell of statements that name unknown classes: they mean the default class.
    Rc setActive(PolicySetPtr set, const PolicyNode& node);
    // The set of another node, or one that came by another way.
    void setAlternate(PolicySetPtr set);
    // rc::outOfSequence or another code of PolicySetReader; `extend` adds to the alternate set.
    Rc psqSetObjectFromVerbPsDataBuf(std::uint8_t charSet, ByteView psData, bool extend);

    // The class for the full files of VM groups, by name, until the next setActive.
    void setVmGroupClass(std::u16string_view name);

    enum class Which : std::uint8_t { active, alternate };  // the active one when there is no other
    PolicySetPtr psqGetPolicySet(Which which = Which::active) const;

    // While it is off the session asks the server for no policy set.
    bool queryEnabled() const;
    void psqEnableQuery();
    void psqDisableQuery();

private:
    BindRulesPtr build(const Options& options, Rc* result) const;

    const std::shared_ptr<OptionSet> options_;
    mutable std::mutex mutex_;  // guards what follows
    bool queryEnabled_ = true;
    PolicyNode node_;
    PolicySetPtr active_, alternate_;
    std::u16string vmGroupClass_;
    Options builtFrom_;
    BindRulesPtr rules_;
};

}  // namespace zar
