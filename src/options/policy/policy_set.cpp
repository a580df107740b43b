/*
 * Finds classes in a policy set by name or number, and writes a whole set into the trace. The
 * lookups return pointers into the set they were given, so a caller must keep that set alive or
 * wrap the pointer with sharedClass. The default class is a separate copy beside the list, which
 * is why the lookups test for it before they search the list. DumpPS prints the head of the set
 * and then hands each class to dumpClass, which hands its copy groups to dumpGroup.
 */
#include "options/policy/policy_set.h"

#include <algorithm>

#include "base/text/strings.h"
#include "base/trace/trace.h"

namespace zar {
namespace {

constexpr std::u16string_view graceName = u"<Grace Period>";
constexpr std::u16string_view defaultName = u"DEFAULT";

std::string_view yesNo(bool value) {
    return value ? "YES" : "NO";
}

// `backup` decides which retention fields are printed, since the other kind's fields mean nothing
// in this group.
void dumpGroup(const CopyGroup& group, bool backup) {
    // The order is that of the numbers in CopyGroup::serialization: 3 gives "Shared Dynamic". A
    // number of 4 or more would run past the array, so it is shown as entry 0, "Dynamic".
    constexpr std::string_view serializations[] = {"Dynamic", "Static", "Shared Static", "Shared Dynamic"};
    traceLine(backup ? "    ---- BACKUP Copy Group ----" : "    ---- ARCHIVE Copy Group ----");
    traceLine(formatNarrow("    Name / number:      %s / %u", group.name, group.number));
    traceLine(formatNarrow("    Frequency:          %u", group.frequency));
    if (backup) {
        traceLine(formatNarrow("    Versions exists:    %u", group.versionsExists));
        traceLine(formatNarrow("    Versions deleted:   %u", group.versionsDeleted));
        traceLine(formatNarrow("    Retain extra:       %u", group.retainExtra));
        traceLine(formatNarrow("    Retain only:        %u", group.retainOnly));
    } else {
        traceLine(formatNarrow("    Retain version:     %u", group.retainVersion));
    }
    traceLine(formatNarrow("    Serialization:      %s",
                           serializations[group.serialization < 4 ? group.serialization : 0]));
    traceLine(formatNarrow("    Copy mode:          %s", group.copyMode == 1 ? "Modified" : "Absolute"));
    traceLine(formatNarrow("    Destination:        %s", group.destination));
    traceLine(formatNarrow("    LAN-free:           %s", yesNo(group.lanFree)));
    traceLine(formatNarrow("    Deduplicate data:   %s", yesNo(group.deduplicate)));
}

void dumpClass(const MgmtClass& mgmtClass) {
    constexpr std::string_view techniques[] = {"Not supported - old server", "Auto", "Selective", "None"};
    // Keeps the index inside the four texts; 4 or more is shown like 0.
    const std::size_t technique = mgmtClass.spaceManagement < 4 ? mgmtClass.spaceManagement : 0;
    traceLine("################## MANAGEMENT CLASS ################");
    traceLine(formatNarrow("Name / number:        %s / %u", mgmtClass.name, mgmtClass.number));
    traceLine(formatNarrow("Description:          %s", mgmtClass.description));
    traceLine(formatNarrow("Space management:     %s", techniques[technique]));
    traceLine(formatNarrow("Days of non-use:      %u", mgmtClass.autoMigNonUse));
    traceLine(
        formatNarrow("Backup Required Before Migration: %s", mgmtClass.migRequiresBackup ? "Yes" : "No"));
    traceLine(formatNarrow("Destination:          %s",
                           mgmtClass.migDestination.empty() ? u"<NULL>" : mgmtClass.migDestination));
    if (mgmtClass.backup) dumpGroup(*mgmtClass.backup, true);
    if (mgmtClass.archive) dumpGroup(*mgmtClass.archive, false);
}

}  // namespace

// Looks at the listed classes, not at the default copy, and is false for an empty list.
bool PolicySet::hasBackupGroup() const {
    return std::ranges::any_of(classes, [](const MgmtClass& one) { return one.backup.has_value(); });
}

bool PolicySet::hasArchiveGroup() const {
    return std::ranges::any_of(classes, [](const MgmtClass& one) { return one.archive.has_value(); });
}

std::size_t PolicySet::longestClassName() const {
    // Starting from the 14 characters of the grace name gives a lower bound even for an empty set:
    // with ARCHONLY, 8 characters, as the longest class the result is still 14.
    std::size_t longest = graceName.size();
    for (const MgmtClass& one : classes) longest = std::max(longest, one.name.size());
    return longest;
}

// Uses the aliasing constructor of shared_ptr: the result points at the class but shares ownership
// of the set. The class must therefore lie inside this very set, or nothing would keep it alive.
std::shared_ptr<const MgmtClass> sharedClass(const PolicySetPtr& set, const MgmtClass* mgmtClass) {
    return mgmtClass ? std::shared_ptr<const MgmtClass>(set, mgmtClass) : nullptr;
}

// --- Looking up ---

const MgmtClass* psqGetMCByName(const PolicySet* set, std::u16string_view name) {
    if (!set) return nullptr;
    // Gives the copy, whose name reads "DEFAULT", whereas asking for its real name finds the entry
    // in the list. Null when the set has no default class.
    if (name.empty() || name == defaultName) return set->defaultClass ? &*set->defaultClass : nullptr;
    // Case counts, and of two classes with one name the first in the server's order is found. The
    // grace class is not searched.
    const auto found = std::ranges::find(set->classes, name, &MgmtClass::name);
    return found == set->classes.end() ? nullptr : &*found;
}

// With a set the result is never null: a number that nothing matches gives the unknown class. The
// default is tested first, so its number yields the copy named "DEFAULT" and not the listed class;
// if the copy is missing, the search goes on to the list.
const MgmtClass* psqGetMCByNumber(const PolicySet* set, std::uint32_t number) {
    if (!set) return nullptr;
    if (number == set->defaultClassNumber && set->defaultClass) return &*set->defaultClass;
    if (number == set->graceClassNumber) return &set->graceClass;
    const auto found = std::ranges::find(set->classes, number, &MgmtClass::number);
    return found == set->classes.end() ? &set->unknownClass : &*found;
}

// Tests the grace number before the default one, unlike psqGetMCByNumber, so if both numbers were
// equal the grace name would win here. The literal serves a null set.
std::u16string psqGetMCName(const PolicySet* set, std::uint32_t number) {
    if (set && number == set->graceClassNumber) return set->graceClass.name;
    const MgmtClass* found = psqGetMCByNumber(set, number);
    return found ? found->name : u"<Unknown>";
}

// Holds the listed classes alone, without "DEFAULT" or the grace class. A null set gives an empty
// list.
std::vector<std::u16string> psqGetSortedMCNames(const PolicySet* set) {
    std::vector<std::u16string> names;
    if (set)
        for (const MgmtClass& one : set->classes) names.push_back(one.name);
    std::ranges::sort(names, [](const auto& a, const auto& b) { return StrColl(a, b) < 0; });
    return names;
}

void DumpPS(const PolicySet& set) {
    // Leaves before any text is formatted, so callers may dump each new set at little cost while
    // tracing is off.
    if (!traceOn(TR_POLICY)) return;
    traceLine("DumpPS ---------  Active Policy Set Dump  ----------");
    traceLine(formatNarrow("Domain Name:          %s", set.domainName));
    traceLine(formatNarrow("Act. PS Name:         %s", set.name));
    traceLine(formatNarrow("Default MC Name:      %s", set.defaultClassName));
    traceLine(formatNarrow("Def MC num. tag:      %u", set.defaultClassNumber));
    traceLine(formatNarrow("GPMC number:          %u", set.graceClassNumber));
    traceLine(formatNarrow("GPMC Back Retention:  %u", set.graceBackupRetention));
    traceLine(formatNarrow("GPMC Arch Retention:  %u", set.graceArchiveRetention));
    traceLine(formatNarrow("Number of MCs:        %u", set.classes.size()));
    traceLine(formatNarrow("Longest MC name:      %u", set.longestClassName()));
    traceLine(formatNarrow("Has a backup CG:      %s", yesNo(set.hasBackupGroup())));
    traceLine(formatNarrow("Has an archive CG:    %s", yesNo(set.hasArchiveGroup())));
    for (const MgmtClass& one : set.classes) dumpClass(one);
}

}  // namespace zar
