// What the server has of writers' components.
//
//     std::vector<VssStoredBackup> backups;
//     Rc rc = vssQueryBackup(session, {.writer = u"PostgreSQL"}, backups);
//     rc = vss.vssInitRestSpec(backups.back().token, …);
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "vss/component_record.h"

namespace zar {

class SessionObject;

struct VssQuery {
    std::u16string writer = {}, component = {};  // empty: all; a component by its name or its whole path
    dsDate pitDate = {};                         // only those that had begun by then
    bool inactive = false;                       // superseded ones, too
    std::u16string node = {};                    // empty: the session's
};

struct VssStoredBackup {
    vssCompInfo component;  // as the names say; with the time and type of the backup
    std::u16string fsName;
    std::uint64_t id = 0, bytes = 0;
    std::uint32_t result = 0;  // how its files lie at the server: bits of VssGroupInformation
    bool isActive = false;
    std::u16string token;      // restores it
    std::u16string shownAt;    // of one that is kept here: where people can look into it now
    bool isElsewhere = false;  // another computer keeps it
};

// Complete ones, each component's in the order of their dates. On any failure there is no list.
Rc vssQueryBackup(SessionObject& session, const VssQuery& query, std::vector<VssStoredBackup>& backups);

// Which components a backup consists of: those below the group that a token means.
Rc vssQueryGroupMembers(SessionObject& session, std::uint32_t fsID, const VssRestoreToken& group,
                        std::vector<VssStoredBackup>& members);

// What comes back with the component that a token means, which is the last one: those above it that nobody
// can choose by themselves. Of the system's state all that is below it comes behind it.
struct VssRestoredComponent {
    vssCompInfo component;
    std::uint64_t group = 0;
};
Rc VssGetRestCompList(SessionObject& session, std::uint32_t fsID, const VssRestoreToken& token,
                      std::vector<VssRestoredComponent>& components);

// For good. The snapshot of what is kept on this machine goes once no other component needs it.
Rc vssDeleteBackups(SessionObject& session, std::span<const VssStoredBackup> backups);

// The group of its documents, and the directory that they were in.
Rc VssGetXMLGroupId(SessionObject& session, std::uint32_t fsID, std::uint64_t leader, std::uint64_t& id,
                    std::u16string& directory);

}  // namespace zar
