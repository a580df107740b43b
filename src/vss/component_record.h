// A writer's component, as backup, queries and restore hand it on, and the names under which it is
// kept at the server: its file space says everything that a restore has to know first.
//
//     PC1\SQLite\{id of the writer}\caption\orders.db
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "backup/local_snapshots.h"
#include "base/rc.h"
#include "base/text/ds_date.h"
#include "platform/snapshots/shadow_copies.h"

namespace zar {

namespace writerName {
inline constexpr std::u16string_view system = u"System Writer";
inline constexpr std::u16string_view registry = u"Registry Writer";
inline constexpr std::u16string_view asr = u"ASR Writer";
inline constexpr std::u16string_view dfsReplication = u"DFS Replication service writer";
inline constexpr std::u16string_view fileReplication = u"frs writer";
inline constexpr std::u16string_view msde = u"MSDEWriter";
inline constexpr std::u16string_view sqlServer = u"SqlServerWriter";
inline constexpr std::u16string_view exchange = u"Microsoft Exchange Writer";
inline constexpr std::u16string_view exchangeReplica = u"Microsoft Exchange Replica Writer";
inline constexpr std::u16string_view exchangeFaux = u"Microsoft Exchange Faux Writer";
inline constexpr std::u16string_view hyperV = u"Microsoft Hyper-V VSS Writer";
inline constexpr std::u16string_view clusterDatabase = u"Cluster Database";
inline constexpr std::u16string_view fileSystem = u"OKV Velmar Storage File System Writer";
}  // namespace writerName
inline constexpr std::u16string_view exchangeStore =
    u"Microsoft Exchange Server\\Microsoft Information Store";

bool vssIsExchange(std::u16string_view writer);   // or its replica's
bool vssIsSqlServer(std::u16string_view writer);  // by either name

enum class VssBackupType : std::uint32_t {
    full = 38,
    incremental = 39,
    differential = 40,
    other = 41,
    log = 42,
    copy = 43  // whole, but no other backup builds on it
};
constexpr bool isSentWhole(VssBackupType type) {
    return type == VssBackupType::full || type == VssBackupType::copy;
}

struct vssCompInfo {
    std::u16string writerName, writerId, writerInstanceId;  // ids with braces
    std::u16string componentName, componentCaption;
    std::u16string componentLogicalPath;  // in the writer's tree, may be empty
    std::u16string componentFullPath;     // with the name
    std::u16string fileSrvName;           // whose it is: a machine, a cluster, an instance
    std::u16string vssTag;                // stands in for that where a writer has such tags
    VSS_COMPONENT_TYPE componentType = VSS_CT_UNDEFINED;
    VSS_USAGE_TYPE usage = VSS_UT_UNDEFINED;
    std::uint8_t ancestryLevel = 1;  // below the components that hold it
    bool selectableForRestore = false;
    bool selected = false;
    bool isSystemState = false;
    std::uint32_t sysStateRestoreBits = 0;  // 1 for all of the system's state, and one for some writers

    std::vector<VssFiledesc> fileList, excludeFileList;
    std::vector<std::u16string> volumeNames;

    BackupDest backupDest = BackupDest::server;
    VssBackupType backupType = VssBackupType::full;
    dsDate backupTime;

    const std::u16string& shownName() const {
        return componentCaption.empty() ? componentName : componentCaption;
    }
};

// For people: "PostgreSQL data: /srv/data, PostgreSQL 15".
std::u16string vssTitleOf(const vssCompInfo& component);

// rc::systemError for a name that no one could read again: longer than 1024 characters.
Rc vssBuildFSName(const vssCompInfo& component, std::u16string& name);
// A caption or component name that is there already stays. rc::systemError for a name that is none of these.
Rc vssParseFSName(std::u16string_view name, vssCompInfo& component);
Rc vssIsSystemStateFS(std::u16string_view name, bool& isSystemState);

std::u16string_view vssDestinationName(BackupDest destination);  // "KRV", in names at the server
std::u16string vssGetBackupTypeStr(VssBackupType type);          // "Full", in names and events
std::u16string_view vssBackupTypeForReport(VssBackupType type);  // "Incremental", or "undefined"
Rc vssGetBackupTypeFromStr(std::u16string_view name, VssBackupType& type);

bool vssIsDateText(std::u16string_view text);

// Directory and name of what belongs to a component in one backup.
struct VssObjectNames {
    std::u16string hl;  // "\KRV\FULL\20260507080910\path\component"
    std::u16string ll;  // "\caption", and for a leader "\1\writer"
};
struct VssObjectOf {
    const vssCompInfo& component;
    bool ofWriter = false;   // the name holds the writer, too
    bool blankDate = false;  // of any date
    bool toExpire = false;   // of all dates at once, where the name has one
};
VssObjectNames vssBuildHLLLNames(const VssObjectOf& object);

// Whether one path of names is the other or holds it: "Top\DB1" does not hold "Top\DB10".
bool vssHolds(std::u16string_view path, std::u16string_view below);

// Those that hold others come first, each with its level below them.
void vssSetAncestry(std::vector<vssCompInfo>& components);

// Whether a person's name for components means this one: none for all, its own, with as much of its path as
// one likes, or that of a group above it.
enum class VssCalled : std::uint8_t { no, byName, byGroup };
enum class VssLetters : std::uint8_t { anyCase, asTyped };
VssCalled vssHowCalled(const vssCompInfo& component, std::u16string_view name,
                       VssLetters letters = VssLetters::anyCase);
// Of the file-system writer: "F:", or "C:\srv" for a disk without a letter, which has the name "/srv".
std::u16string vssPlaceOfDrive(std::u16string_view name);
inline bool vssIsCalled(const vssCompInfo& component, std::u16string_view name) {
    return vssHowCalled(component, name) != VssCalled::no;
}
// Of "Shop/data.db" and "shop/data.db" only the one that somebody has typed stays.
template <class Found>
void vssKeepTyped(std::vector<Found>& found, std::u16string_view name, auto componentOf) {
    const auto isOther = [&](const Found& one) {
        return vssHowCalled(componentOf(one), name, VssLetters::asTyped) == VssCalled::no;
    };
    if (!std::ranges::all_of(found, isOther)) std::erase_if(found, isOther);
}

// One element of a path, made of a name that a peer, a writer or a person chose: it can't lead
// anywhere else. The same name always gives the same element.
std::u16string vssPathElement(std::u16string_view name);

// How one backup of a component travels between who lists backups and who restores them:
//
//     PC1\PostgreSQL\{id}\caption\main^\KRV\FULL\00000000000000\15\main^\caption^20260507080910^0|1020
//
// File space, path and name of its group, the date, and the numbers of the groups on the way to it.
struct VssRestoreToken {
    std::u16string fs, hl, ll;
    dsDate date;
    std::vector<std::uint64_t> ids;  // the last one is meant
};

// rc::invalidParameter for a name that holds "^".
Rc vssCreateRestRequestStr(const VssRestoreToken& parts, std::u16string& token);
// rc::invalidParameter for a text that is none.
Rc vssParseQueryTokenString(std::u16string_view token, VssRestoreToken& parts);

// What the names of a group say of its component. One in a machine's backup has the machine's name in front
// of its whole path: "web\PC1\orders".
Rc vssParseCompGroupName(std::u16string_view fs, std::u16string_view hl, std::u16string_view ll,
                         vssCompInfo& component);

}  // namespace zar
