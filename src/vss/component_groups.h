// The groups in which the server keeps what writers have backed up. Each component has a leader in a file
// space of its own, and below that the documents of the backup:
//
//     PC1\PostgreSQL\{id}\caption\main     \KRV\FULL\00000000000000\15\main \caption       with its files
//                                              \VSS_METADATA \staging directory             documents
//                                              \BACKUP_STATE\KRV \20260507080910            how it ended
//                                              \KRV\FULL\20260507080910\15\main\logs ...    a part of it
//
// A leader is open while its files come; nobody sees it then. Leaders of one name are its versions. What has
// not changed joins the new one. Former releases had the files in a group "\FILES" below their leader, and
// each part in a file space of its own.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "backup/groups/group_leaders.h"
#include "backup/groups/vss_groups.h"
#include "object/attributes.h"
#include "object/file_spec.h"
#include "vss/component_record.h"

namespace zar {

inline constexpr std::u16string_view vssMetadataGroup = u"\\VSS_METADATA", vssBackupState = u"\\BACKUP_STATE";

// The leader of a component by its name: of this type, at any date.
struct ComponentGroup {
    BackupDest destination = BackupDest::server;
    fileSpec_t names;
    attrib_t attrib;
    std::uint64_t id = 0, documents = 0;

    GroupLeader leader() const { return {.spec = names, .attrib = attrib}; }
};

// Creates the leader with what is below it, open. `group` has the file space and the management class;
// `parent` is that of the component which this one is a part of.
Rc createComponentGroup(SessionObject& session, const vssCompInfo& component,
                        std::u16string_view stagingDirectory, ComponentGroup& group,
                        std::uint64_t parent = 0);
// Of a part: the whole is closed after its parts. `bytes`: the size of its files, with those of its parts;
// `result`: of VssGroupInformation.
Rc updatePartGroup(SessionObject& session, ComponentGroup& group, std::uint64_t bytes, std::uint32_t result);
// From now on people see the backup.
Rc closeComponentGroup(SessionObject& session, ComponentGroup& group, std::uint64_t bytes,
                       std::uint32_t result);

// Whoever watches the server hears of a backup that is whole.
void vssTellServer(SessionObject& session, const vssCompInfo& component);

// The newest backup of a component that is whole, of any of the types; `id` stays 0 without one.
Rc vssFindBackup(SessionObject& session, const fileSpec_t& fileSpace, const vssCompInfo& component,
                 std::initializer_list<VssBackupType> types, std::uint64_t& id, dsDate& backupTime,
                 std::uint32_t* result = nullptr);
// Changes the number of a backup into that of the group which has its files.
Rc vssFindFiles(SessionObject& session, std::uint32_t fsID, std::uint64_t& id);
// A full backup supersedes those that came after the one before it.
Rc vssExpireBackup(SessionObject& session, const fileSpec_t& fileSpace, const vssCompInfo& component);

}  // namespace zar
