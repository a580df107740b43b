// What the owner of a storage server decides. Sessions take the settings in
// force when they begin.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "options/policy/policy_set.h"
#include "options/server_options.h"
#include "wire/function_map.h"

namespace zar {

// Everything that this server serves, and nothing else. A server that announces
// less than this is spoken to in the older forms of the verbs.
ServerFunctions servedFunctions();

// Domain STANDARD: a default class that keeps every version for 60 days after it was replaced,
// the last one of a deleted file for a year, and archives as long.
PolicySet standardPolicy();

// Stands for any number of versions or days.
inline constexpr std::uint16_t noLimit = 0xFFFF;

// A class as a line CLASS of the settings file describes it.
MgmtClass classThatKeeps(std::u16string_view name, std::uint16_t exists, std::uint16_t deleted,
                         std::uint16_t extra, std::uint16_t only);
// Any number of versions for 0 days: somebody takes 0 for "no limit", and would keep no older version.
bool takesZeroForNoLimit(const CopyGroup& backup);
// One of that name is replaced. The catalogue numbers them.
void setClass(PolicySet& policy, const MgmtClass& mgmtClass, bool isDefault);

// How a copy group counts the days of archives: its `retentionInit`.
inline constexpr std::uint8_t retentionFromCreation = 0, retentionFromEvent = 1;

// A node that may act for another one: see catalogue/proxy_rights.h.
struct ProxyRight {
    std::u16string agent, target;
    bool operator==(const ProxyRight&) const = default;
};

struct StorageSettings {
    std::u16string serverName;  // empty: one of the store's own
    ServerFunctions functions = servedFunctions();
    PolicySet policy = standardPolicy();
    bool isWritten = false;             // by people, into a file: see waiting_classes.h
    bool forReading = false;            // by who stores and expires nothing
    std::vector<ServerOption> options;  // that the server sets for its clients
    std::vector<ProxyRight> proxies;

    // Of a storage agent: where its server is, which works with the same folder.
    std::u16string agentOf;
    std::uint16_t agentOfPort = 1500;

    bool openRegistration = true;  // strangers may register a node of their own
    bool backupDelete = true;      // nodes may delete versions and file spaces of their own
    bool archiveDelete = true;     // and archives before their last day
    bool authentication = true;    // off: whoever names a node is believed
    // Objects in one transaction. Both ends keep all of them in memory, of several at a time.
    std::uint16_t txnGroupLimit = 2048;
    std::uint32_t commTimeout = 60;      // seconds; clients confirm more often than that
    std::uint32_t reclaimInterval = 60;  // seconds between two looks for space to reclaim; 0 never
    std::uint64_t containerSize = std::uint64_t{1} << 30;
};

// Reads a settings file. A line it can't read gives rc::optionInvalid and stands in `problem`; the settings
// are then as they were. One setting a line, "*" begins a comment:
//
//     SERVERNAME name              TXNGROUPMAX objects       REGISTRATION open | closed
//     BACKDELETE yes | no          COMMTIMEOUT seconds       RECLAIMINTERVAL seconds
//     ARCHDELETE yes | no          AUTHENTICATION on | off
//     CLASS name versions deletedVersions extraDays onlyDays [DEFAULT]
//                                  a management class; NOLIMIT stands for any number
//     ARCHIVE class days [EVENT least]
//                                  how long archives of a class are kept; with EVENT the days
//                                  count from its event on, and all stay for the least ones
//     LANFREE class                what goes through storage agents where a client has one
//     OPTION name value            for every client, FORCEOPTION also against its own value
//     PROXY agent target           the first node may act for the second; both are there already
Rc readStorageSettings(std::u16string_view path, StorageSettings& settings, std::u16string& problem);

}  // namespace zar
