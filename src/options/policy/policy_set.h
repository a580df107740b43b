// The policy set of a node, as the server keeps it: the management classes that
// objects can be bound to, and how many versions their copy groups keep for how long.
//
// A policy set never changes once it is built. Whoever holds a class holds its set.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "base/text/ds_date.h"

namespace zar {

// Both kinds of copy groups; fields that one kind lacks stay 0.
struct CopyGroup {
    std::u16string name;
    std::uint32_t number = 0;
    std::uint16_t frequency = 0;        // days between two backups
    std::uint16_t versionsExists = 0;   // backup: kept while the file exists
    std::uint16_t versionsDeleted = 0;  // backup: kept after its deletion
    std::uint16_t retainExtra = 0;      // backup: days for all but the newest
    std::uint16_t retainOnly = 0;       // backup: days for the last one of a deleted file
    std::uint16_t retainVersion = 0;    // archive: days
    std::uint8_t serialization = 0;     // 1 static, 2 shared static, 3 shared dynamic, else dynamic
    std::uint8_t copyMode = 0;          // 1 modified, else absolute
    std::u16string destination;
    bool lanFree = false;
    bool nas = false;                // meant for nodes of network-attached storage
    std::uint8_t retentionInit = 0;  // archive: as the server gives them
    std::uint16_t retentionMinimum = 0;
    bool deduplicate = false;
};

struct MgmtClass {
    std::optional<CopyGroup> backup, archive;
    std::uint32_t number = 0;
    std::u16string name;
    std::u16string description;
    std::uint8_t spaceManagement = 0;  // 1 automatic, 2 selective, 3 none
    std::uint16_t autoMigNonUse = 0;   // days
    bool migRequiresBackup = false;
    std::u16string migDestination;
    bool migFlag = false;  // migrated files take the LAN-free way
};

struct PolicySet {
    std::u16string domainName;
    std::u16string name;
    std::u16string defaultClassName;
    std::uint32_t defaultClassNumber = 0;
    std::uint32_t graceClassNumber = 0;
    std::uint16_t graceBackupRetention = 0, graceArchiveRetention = 0;  // days
    dsDate activation;
    std::vector<MgmtClass> classes;  // in the server's order

    std::optional<MgmtClass> defaultClass;  // a copy of one of them, named "DEFAULT"
    MgmtClass unknownClass, graceClass;

    bool hasBackupGroup() const;
    bool hasArchiveGroup() const;
    std::size_t longestClassName() const;  // at least that of "<Grace Period>"
};
using PolicySetPtr = std::shared_ptr<const PolicySet>;

// A class that keeps its set alive; null stays null.
std::shared_ptr<const MgmtClass> sharedClass(const PolicySetPtr& set, const MgmtClass* mgmtClass);

// --- Looking up; a null set has nothing ---

// An empty name or "DEFAULT" is the default class. Exact.
const MgmtClass* psqGetMCByName(const PolicySet* set, std::u16string_view name);
// A number that no class has gives the class "<Unknown>".
const MgmtClass* psqGetMCByNumber(const PolicySet* set, std::uint32_t number);
std::u16string psqGetMCName(const PolicySet* set, std::uint32_t number);
std::vector<std::u16string> psqGetSortedMCNames(const PolicySet* set);

// --- The form in which it travels (psData of PSQryResp) ---

// Takes the answers of one query, in their order.
//
//     PolicySetReader reader(charSet);
//     for each response: if (const Rc rc = reader.add(response.psData); rc.failed()) return rc;
//     return reader.finish(set);
class PolicySetReader {
public:
    explicit PolicySetReader(std::uint8_t charSet);  // of the server's texts, CS_EBCDIC for one
    // Goes on with a set that was read before.
    PolicySetReader(std::uint8_t charSet, const PolicySet& before);

    // rc::outOfSequence for malformed or unknown data, rc::twoBackupGroups, rc::twoArchiveGroups.
    Rc add(ByteView psData);
    // rc::noDefaultClass when the default class is missing; `set` is null then.
    Rc finish(PolicySetPtr& set);
    // What came so far; its default class may be missing.
    PolicySetPtr soFar() const;

private:
    std::uint8_t charSet_;
    PolicySet set_;
};

// The server's side: what PolicySetReader reads.
std::vector<std::uint8_t> psqWritePolicyData(const PolicySet& set);

// Into the trace, class POLICY.
void DumpPS(const PolicySet& set);

}  // namespace zar
