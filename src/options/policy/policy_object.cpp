/*
 * Joins the session's policy set with the options in force into one BindRules object, which
 * callers then read without a lock. Both setActive and rules go through build, which binds the
 * statements to classes, fills the slots of the class options and picks the classes for
 * directories. A mutex guards the sets, the node and the cached rules; options are read before it
 * is taken. The rules are built again when the options differ from those they were built from, or
 * after setVmGroupClass. The alternate set is kept beside the active one and plays no part in the
 * rules.
 */
#include "options/policy/policy_object.h"

#include <ranges>
#include <utility>

#include "base/codes.h"
#include "base/messages/messages.h"
#include "base/text/strings.h"
#include "base/trace/trace.h"
#include "options/codes.h"
#include "options/policy/operation_kind.h"
#include "options/statements/statement_display.h"
#include "options/statements/statement_matching.h"
#include "settings/client_options.h"

namespace zar {
namespace {

// A class by the name that an option gives it.
const MgmtClass* classOfOption(const PolicySet& set, std::u16string_view option) {
    // The lookup is exact, so the name is raised to upper case first: "BACKMC big" finds the class
    // BIG.
    std::u16string name(option);
    StrUpr(name);
    return psqGetMCByName(&set, name);
}

// A class without the copy group suits no node. Otherwise the group's NAS flag must equal that of
// the node, so a NAS group is passed over for an ordinary node and the other way round.
bool suits(const PolicyNode& node, const std::optional<CopyGroup>& group) {
    return group && group->nas == node.isNasNode;
}

// Directories are to last as long as anything that may lie in them. Of equal classes
// the one that the server named last is taken.
const MgmtClass* longestKeeping(const PolicySet& set, const PolicyNode& node) {
    const MgmtClass* chosen = nullptr;
    // Walking backwards with a strict comparison is what lets the later of two equal classes win.
    // With retainOnly 30, 60 and 10 the class with 60 is taken; null comes back if no class suits.
    for (const MgmtClass& one : std::views::reverse(set.classes))
        if (suits(node, one.backup) && (!chosen || one.backup->retainOnly > chosen->backup->retainOnly))
            chosen = &one;
    return chosen;
}

// The default class is the first candidate if it has an archive group, and with
// keepsDefaultForDirectories it is final. Without that flag a class must keep strictly longer to
// replace it: from 365, 20 and 900 days the one with 900 wins. With the flag and no archive group
// in the default class, the shortest retention is taken instead.
const MgmtClass* archiveDirectoryClass(const PolicySet& set, const PolicyNode& node) {
    const MgmtClass* chosen = set.defaultClass && set.defaultClass->archive ? &*set.defaultClass : nullptr;
    if (node.keepsDefaultForDirectories && chosen) return chosen;
    for (const MgmtClass& one : std::views::reverse(set.classes)) {
        if (!suits(node, one.archive)) continue;
        const bool better = !chosen || (node.keepsDefaultForDirectories
                                            ? one.archive->retainVersion < chosen->archive->retainVersion
                                            : one.archive->retainVersion > chosen->archive->retainVersion);
        if (better) chosen = &one;
    }
    return chosen;
}

void traceDirectoryClass(const char* purpose, const MgmtClass* chosen) {
    if (chosen)
        ZAR_TRACE(TR_POLICY, "psqSendQuery: Using '%s, mcNum: %d' as the directory MC for %s\n", chosen->name,
                  chosen->number, purpose);
    else
        ZAR_TRACE(TR_POLICY,
                  "psqSendQuery: No management classes could be found with a copy group for %s, dirMC.mcP == "
                  "NULL.\n",
                  purpose);
}

// A failure is noted but does not stop the work: the remaining slots are still filled, so binding
// goes on with fallback classes while the caller gets the code.
Rc fillSlots(const clientOptions& options, const PolicySet& set, const PolicyNode& node, ClassSlots& slots) {
    FirstFailure failure;
    if (!options.archMc.empty()) {
        slots.archive = classOfOption(set, options.archMc);
        if (!slots.archive) failure.note(rc::classUnknown);
    }
    // An unknown ARCHMC leaves the archive slot null, but directories still get a class from the
    // set.
    slots.archiveDirectory = slots.archive ? slots.archive : archiveDirectoryClass(set, node);
    traceDirectoryClass("archive", slots.archiveDirectory);

    if (!options.dirMc.empty()) {
        slots.directory = classOfOption(set, options.dirMc);
        if (!slots.directory) {
            ZAR_TRACE(TR_POLICY, "The management class '%s' is invalid\n", options.dirMc);
            // Leniency spares only the code; the slot stays null and takes the fallback below like
            // that of any unknown name.
            if (!node.lenientDirMc) failure.note(rc::dirClassUnknown);
        } else if (!slots.directory->backup) {
            ZAR_TRACE(TR_POLICY,
                      "Management Class '%s' used for directory objects does not have a backup copy group",
                      options.dirMc);
            failure.note(rc::dirClassWithoutGroup);
            // Set back to null so that the fallback below replaces a class that could not hold
            // backed-up directories.
            slots.directory = nullptr;
        }
    }
    if (!slots.directory) slots.directory = longestKeeping(set, node);
    traceDirectoryClass("backup", slots.directory);

    if (!options.backMc.empty()) {
        slots.backup = classOfOption(set, options.backMc);
        // This has to come after DIRMC, since a known BACKMC overrides the directory class even
        // when DIRMC named a good one.
        if (slots.backup)
            slots.directory = slots.backup;
        else
            failure.note(rc::classUnknown);
    }
    return failure.result();
}

// Keeps the order of the list. The results point into the list and the set, so both must outlive
// them; BindRules holds shared pointers to the two for this.
std::vector<BoundStatement> bindStatements(const StatementList<ieEntry>& list, const PolicySet* set) {
    std::vector<BoundStatement> bound;
    bound.reserve(list.size());
    for (const auto& entry : list) {
        const MgmtClass* mgmtClass =
            entry.mode == IeMode::include ? psqGetMCByName(set, entry.details().mgmtClass) : nullptr;
        // An exclude, an include without a class and an include with an unknown class all end at
        // the default class. It is null when there is no set or the set lacks a default.
        bound.push_back({&entry, mgmtClass ? mgmtClass : psqGetMCByName(set, {})});
    }
    return bound;
}

std::vector<const ieEntry*> excludesOfOneName(const StatementList<ieEntry>& list) {
    std::vector<const ieEntry*> found;
    for (const auto& entry : list) {
        const auto origin = static_cast<StatementOrigin>(entry.sourceId);
        // Statements of the system and those that the client generated are passed over, as are
        // excludes that do not apply to backup.
        if (entry.mode != IeMode::exclude || !mxFuncAppliesTo(OperationKind::backup, entry.kind) ||
            origin == StatementOrigin::system || origin == StatementOrigin::generated)
            continue;
        std::u16string name = mxDisplayPattern(entry.pattern);
        // Cuts the path off: "C:\keep\no" becomes "no". Without a backslash rfind gives npos, and
        // adding 1 wraps to 0, so nothing is erased.
        name.erase(0, name.rfind(u'\\') + 1);
        if (name.find_first_of(u"*?") == npos && mxQuoteBrackets(name) == name) found.push_back(&entry);
    }
    return found;
}

void tellOfUnknownClasses(const clientOptions& options, const PolicySet& set,
                          const StatementList<ieEntry>& list) {
    for (const auto& entry : list) {
        const bool counts =
            entry.mode == IeMode::include && entry.kind != IeKind::nas && entry.kind != IeKind::vapp;
        const std::u16string& name = entry.details().mgmtClass;
        if (!counts || name.empty() || psqGetMCByName(&set, name)) continue;
        // Line number 0 means there is no place to point to, so the other message leaves out the
        // source.
        if (entry.details().lineNumber)
            nlPrintf(9989, name, mxGetSourceName(options, entry.sourceId), entry.details().lineNumber);
        else
            nlPrintf(9990, name);
    }
}

}  // namespace

psqHandle::psqHandle(std::shared_ptr<OptionSet> options) : options_(std::move(options)) {}

// The callers hold the mutex, since this reads the active set, the node and the VM class. Without
// an active set the slots stay null and `result` is left untouched.
BindRulesPtr psqHandle::build(const Options& options, Rc* result) const {
    auto rules = std::make_shared<BindRules>();
    rules->statements = statementsOf(*options);
    rules->policy = active_;
    rules->auditLevel = options->auditLogging;
    rules->files = bindStatements(rules->statements->fileList, active_.get());
    rules->namedAlone = excludesOfOneName(rules->statements->fileList);
    rules->sizes = bindStatements(rules->statements->sizeList, active_.get());
    if (active_) {
        const Rc rc = fillSlots(*options, *active_, node_, rules->slots);
        if (result) *result = rc;
        if (!vmGroupClass_.empty()) rules->slots.vmGroup = psqGetMCByName(active_.get(), vmGroupClass_);
    }
    return rules;
}

BindRulesPtr psqHandle::rules() {
    const Options options = options_->read();
    const std::lock_guard lock(mutex_);
    if (!rules_ || builtFrom_ != options) {
        // No code is asked for here, so a wrong class option that arrives after sign-on is not
        // reported by this call.
        rules_ = build(options, nullptr);
        builtFrom_ = options;
    }
    return rules_;
}

Rc psqHandle::setActive(PolicySetPtr set, const PolicyNode& node) {
    const Options options = options_->read();
    Rc result;
    {
        const std::lock_guard lock(mutex_);
        alternate_.reset();
        vmGroupClass_.clear();
        node_ = node;
        active_ = set;
        rules_ = build(options, &result);
        builtFrom_ = options;
    }
    // A null set has been stored by now, and the rules were rebuilt without classes. Dump and
    // messages follow outside the lock, so threads that want rules do not wait for them.
    if (!set) return rc::noDefaultClass;
    DumpPS(*set);
    tellOfUnknownClasses(*options, *set, statementsOf(*options)->fileList);
    tellOfUnknownClasses(*options, *set, statementsOf(*options)->sizeList);
    return result;
}

void psqHandle::setAlternate(PolicySetPtr set) {
    if (set) DumpPS(*set);
    const std::lock_guard lock(mutex_);
    alternate_ = std::move(set);
}

// The alternate set is replaced only after the data was read without failure; a failing call
// leaves the old one in place.
Rc psqHandle::psqSetObjectFromVerbPsDataBuf(std::uint8_t charSet, ByteView psData, bool extend) {
    PolicySetPtr before;
    if (extend) {
        const std::lock_guard lock(mutex_);
        before = alternate_;
    }
    PolicySetReader reader = before ? PolicySetReader(charSet, *before) : PolicySetReader(charSet);
    if (const Rc rc = reader.add(psData); rc.failed()) return rc;
    // Takes what has come so far rather than finishing, because the default class may arrive with
    // a later call.
    setAlternate(reader.soFar());
    return rc::success;
}

// The name is kept as given, without upper-casing, and looked up exactly at the next build. Rules
// already handed out keep their old class.
void psqHandle::setVmGroupClass(std::u16string_view name) {
    const std::lock_guard lock(mutex_);
    vmGroupClass_ = name;
    rules_.reset();
}

PolicySetPtr psqHandle::psqGetPolicySet(Which which) const {
    const std::lock_guard lock(mutex_);
    return which == Which::alternate && alternate_ ? alternate_ : active_;
}

bool psqHandle::queryEnabled() const {
    const std::lock_guard lock(mutex_);
    return queryEnabled_;
}
void psqHandle::psqEnableQuery() {
    const std::lock_guard lock(mutex_);
    queryEnabled_ = true;
}
void psqHandle::psqDisableQuery() {
    const std::lock_guard lock(mutex_);
    queryEnabled_ = false;
}

}  // namespace zar
