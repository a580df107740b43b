// ServerCorrTable is the client's copy of what a node's server says of its file spaces.
// An operation makes one, loads it, and looks file spaces up by number or name:
//
//     auto table = std::make_shared<ServerCorrTable>();
//     if (Rc rc = table->ctGetTable(session); rc.failed()) return rc;
//     if (const auto fileSpace = table->ctFindCorrItem(fsID)) use(fileSpace->fsName);
//
// Entries never change: a newer answer takes the place of an entry, and whoever holds the
// old one keeps it. Any thread may call; no lock is held while the server is asked.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "localdb/node_replication_table.h"
#include "object/file_spec.h"
#include "system/codes.h"
#include "system/paths/file_space_info.h"
#include "verbs/file_space_verbs.h"
#include "verbs/object_sets.h"

namespace zar {

class SessionObject;

// As the server's record counts them: 1 for A, 0 for a volume without a letter.
inline std::uint8_t fsDriveNumber(char16_t letter) {
    return letter ? static_cast<std::uint8_t>(letter - u'A' + 1) : std::uint8_t(0);
}

// How a replica of the node's data compares with what this client last stored.
enum class ReplState : std::uint8_t { unknown = 1, current = 2, different = 3 };

// The server's record, and what the client makes of it.
//
// Dates of the record: `backStartDate` is what an incremental by date counts from (files
// that changed while the last backup ran are newer); `incrImageDate` is of the last
// incremental image. A date of year 0 says that there was none.
struct ServerCorrEntry : FileSpaceRecord {
    std::u16string driveName;  // "C:"; the file space's name where that is no drive
    bool isCaseSensitive = true;
    fsInfo_t localInfo;  // `fsInfo` taken apart
    ReplState backupState = ReplState::unknown;
    ReplState archiveState = ReplState::unknown;
    ReplState spaceManagedState = ReplState::unknown;

    char16_t driveLetter() const;  // 0 for none
    bool ctIsFailOverReadOnly() const { return failOverWriteDelay >= 0xFFFFFFFE; }
    bool ctIsReplStateOk(NodeReplicationTable::DataType dataType) const;
};
using ServerCorrEntryPtr = std::shared_ptr<const ServerCorrEntry>;

// Whether a backup can build on the last one.
enum class FsIntegrity : std::uint8_t {
    isIntegral = 0,
    noFileSpace = 1,
    noIncremental = 2,  // none was ever completed
    deletedSince = 3,   // objects of the file space, at the server
    policyChanged = 4,  // since the last one began
};

class ServerCorrTable {
public:
    // An empty name: the node of the session.
    explicit ServerCorrTable(std::u16string_view nodeName = {}) : nodeName_(nodeName) {}

    // --- Before it is loaded ---
    void ctSetNodeName(std::u16string_view name);
    // Names of file spaces added from now on are compared exactly, whatever their type.
    void ctSetCaseSensitive(bool on);
    // The token of a backup set's table of contents: its file spaces, in place of the node's. 0 none.
    void ctSetObjSetId(std::uint32_t id);
    std::uint32_t ctGetObjSetId() const;
    // A set that the server keeps, perhaps for another one: its table of contents is loaded then.
    void ctSetBackupSetName(std::u16string_view name, std::uint8_t dataType = 0);
    // Those of a backup set that lies on these volumes. The session is one that reads sets.
    void ctSetVolumes(SetVolumes volumes);
    std::optional<SetVolumes> ctGetVolumes() const;

    // Asks the server; a node without file spaces has an empty table. After a failure it is empty too.
    Rc ctGetTable(SessionObject& session);

    // --- Looking up: null when there is none ---
    ServerCorrEntryPtr ctFindCorrItem(std::uint32_t fsID) const;
    ServerCorrEntryPtr ctFindCorrItem(std::u16string_view fsName) const;
    ServerCorrEntryPtr ctFindCorrItem(const fileSpec_t& spec) const;  // by its number, else by its name
    std::vector<ServerCorrEntryPtr> ctGetItems() const;               // in the server's order
    std::vector<ServerCorrEntryPtr> ctGetSortedItems() const;         // by name
    std::size_t ctGetCount() const;

    // What the server says of one file space. An entry that is there keeps the dates with which the run
    // has begun, unless the file space is a new one.
    ServerCorrEntryPtr ctTakeAnswer(SessionObject& session, FileSpaceRecord record, bool newlyAdded);

    FsIntegrity ctCheckFSIntegrity(SessionObject& session, std::u16string_view fsName) const;

    void ctClearTable();

private:
    ServerCorrEntryPtr find(auto wanted) const;
    Rc LoadToc(SessionObject& session);

    mutable std::mutex mutex_;  // guards all that follows
    std::u16string nodeName_;
    bool caseSensitive_ = false;
    std::uint32_t objSetId_ = 0;
    std::u16string backupSetName_;
    std::uint8_t objectSetDataType_ = 0;
    std::optional<SetVolumes> volumes_;
    std::vector<ServerCorrEntryPtr> entries_;
};

}  // namespace zar
