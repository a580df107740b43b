// ClientCorrTable is the list of this machine's file systems that a backup or restore may
// address, with what the system says of each and what later steps learn about it.
//
//     ClientCorrTable table;
//     if (Rc rc = table.fsFindDrive(); rc.failed()) return rc;
//     for (const auto& drive : table.ctGetItems(fileSpaceKind::local)) ...
//
// Entries are shared: a file specification keeps its own (space->corrEntry) though the
// table is emptied. Any thread may call.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "object/file_spec.h"
#include "system/codes.h"
#include "system/paths/file_space_list.h"
#include "system/volumes/file_systems.h"

namespace zar {

struct ClientCorrEntry {
    // The name for the server, "\\host\c$"; a removable or unreadable volume that has none
    // says here what is the matter with it.
    std::u16string fileSpaceName;
    std::u16string fsName;  // as file specifications name it
    std::u16string serverName, targetService;
    fsStatInfo_t info;
    std::atomic<bool> duplicateLabel{false};  // another removable volume has the same one
    bool journaled = false;                   // the journal service watches it

    // The server's number for it, 0 until it is registered; FileSpaceFacts::fsCSType.
    std::atomic<std::uint32_t> fsID{0};
    std::atomic<std::uint8_t> fsCSType{0};

    // Kept by the snapshot that stands for the volume
    std::uint32_t snapshotValue = 0;
    std::u16string snapshotName;

    // Of a file system that a filer exports
    std::u16string remoteServer, remoteVolume, exportedPath, mountOptions;
    std::uint32_t nasValue = 0;

    std::u16string ctGetDriveName() const;  // "C:", empty for a volume without a letter
};
using ClientCorrEntryPtr = std::shared_ptr<ClientCorrEntry>;

// Knows of which file systems changes are noted for the backups of a node at a server: the journal, above.
class JournalWatch {
public:
    virtual ~JournalWatch() = default;
    virtual bool watches(const fileSpec_t& fileSystem, const std::u16string& server,
                         const std::u16string& node) = 0;
};

class ClientCorrTable {
public:
    static constexpr std::uint16_t allKinds =
        fileSpaceKind::local | fileSpaceKind::remote | fileSpaceKind::removable | fileSpaceKind::dfs;

    // Takes in the machine's file systems of these kinds. One that can't be examined is passed over. With the
    // names of a server and a node the entries tell whether they are watched for backups there.
    Rc fsFindDrive(std::uint16_t kinds = allKinds, const std::u16string& server = {},
                   const std::u16string& node = {});

    // The entry of the specification's file space, which is examined and added when it is
    // new. The specification refers to it from then on. rc::invalidFileSystem when it can't
    // be examined.
    Rc ctFindOrAddItem(fileSpec_t& spec, ClientCorrEntryPtr& entry);

    // By either of its names; null when there is none.
    ClientCorrEntryPtr ctFindItem(std::u16string_view name) const;
    // Of these kinds (fileSpaceKind), without the disks that another node of a cluster backs up.
    std::vector<ClientCorrEntryPtr> ctGetItems(std::uint16_t kinds = allKinds) const;
    std::size_t ctGetCount() const;

    void ctEmpty();

private:
    ClientCorrEntryPtr find(std::u16string_view name) const;
    ClientCorrEntryPtr ctAddItem(fileSpec_t& spec, const fsStatInfo_t& info);

    mutable std::mutex mutex_;
    std::vector<ClientCorrEntryPtr> entries_;
};

// What fioStatFS answers for a real file system; with a file space that only the server
// knows (space->origFsName) it is made up.
Rc fsStatFileSpace(fileSpec_t& spec, fsStatInfo_t& info);

}  // namespace zar
