// What a backup request has to do with snapshots. The requests of one run share the snapshots that
// they read; who is the last to use one lets go of it.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "backup/backup_spec.h"
#include "backup/local_snapshots.h"
#include "platform/snapshots/programs_now.h"
#include "settings/option_values.h"
#include "snapshot/snapshot_manager.h"

namespace zar {

// The writers' side of a request that backs up their components: shadow copies, src/vss/. All answer
// return codes; they are asked on the thread that takes the snapshot.
struct SnapshotRequestor {
    virtual ~SnapshotRequestor() = default;
    virtual void* backupComponents() = 0;  // for the plug-in: who takes the set already
    virtual Rc checkWriterStatus() = 0;    // 4352: busy
    virtual Rc saveBackupDocument() = 0;   // after the snapshot
    virtual std::u16string componentName() const = 0;
};

// A volume that the request reads from its snapshot.
struct snapVolEntry {
    std::u16string volumeName;  // the file space; for a filer its own volume
    std::u16string fileSpaceName;
    std::u16string snapshotPath;
    std::u16string snapshotName, snapshotAttr, providerId;
    std::uint8_t providerType = 0;  // 11: a filer's
    std::u16string auxName, auxName2;
};

class FolderChanges;
class SnapshotSet;

// The request asks the file system what has changed since the last backup of its folder.
struct DifferenceRequest {
    std::shared_ptr<FolderChanges> folder;
    bool isFirst = false;  // nothing is known of an earlier one
    bool ofFiler = false;  // whose plug-in compares: see filer_differences.h
    std::string existing;  // the set of snapshots to read from; none: a new one
};

// Which snapshots are compared, where the caller has a wish. Those that exist are a filer's, or versions that
// this machine keeps, by their numbers.
struct WantedSnapshots {
    enum class NewBase : std::uint8_t { notSaid = 0, no = 1, yes = 2, ignore = 3, migrate = 4 };
    NewBase createNewBase = NewBase::notSaid;
    bool useLatest = false;           // in place of a new one
    std::u16string diffSnapshotName;  // that one
    bool useExistingBase = false;     // the same for the first backup
    std::u16string baseSnapshotName;
    bool enciphered = false;  // the way to the filer
};

enum class SnapRunState : std::uint8_t { none = 0, wanted = 1, taken = 2, failed = 3 };

class ReadingCommands;

struct RunSnapshots {
    QzcPISnapshot manager;
    const std::shared_ptr<ProgramsNow> programs = std::make_shared<ProgramsNow>();  // when it was asked for
    std::mutex taking;  // one request takes them for all
    SnapRunState state = SnapRunState::none;
    Rc failure;
};

struct SnapshotRequest {
    std::shared_ptr<RunSnapshots> run;        // null: it reads the live files
    std::shared_ptr<RunSnapshots> askedWith;  // of all requests of a run the same
    std::shared_ptr<ReadingCommands> around;  // then: people's commands
    bool readsLive = false;                   // a part of what it reads has no snapshot
    SnapshotProvider provider = SnapshotProvider::none;
    bool isOurs = false;   // small files of our own: neither snapshots nor people's commands
    std::u16string given;  // the volume of a snapshot that somebody else has made: no other is taken
    std::vector<snapVolEntry> volumes;
    std::u16string listed;               // a list's folders
    std::vector<std::uint32_t> handles;  // that it uses
    std::shared_ptr<SnapshotRequestor> requestor;
    BackupDest destination = BackupDest::server;             // a local one stays as a backup of its own
    std::shared_ptr<const ComponentVersion> component = {};  // whose backup it is
    std::shared_ptr<std::vector<std::u16string>> madeVersionsOf = {};  // gets the sets of those that stay
    bool isLent = false;                                               // another machine reads it
    bool mustHave = false;      // somebody asked for it; else the request can do without
    std::u16string unwantedOf;  // places that are read as they are, for somebody has turned snapshots off
    std::shared_ptr<SnapshotSet> dumps;  // then: what programs have written for this backup

    // A request that can only run over the differences of a filer's snapshots, and why it can't.
    bool snapDiffNotPossible = false;
    std::u16string snapdiffFailReason;  // the first one
    Rc whyNoDifferences{-1};
    void noDifferences(std::u16string_view reason) {
        snapDiffNotPossible = true;
        if (snapdiffFailReason.empty()) snapdiffFailReason = reason;
    }

    // Runs when the snapshot is there, before anything is read: of system state.
    std::u16string postCommand, postCommandName;
};

inline constexpr auto filerProvider = static_cast<SnapshotProvider>(5);

std::u16string snapshotProviderText(SnapshotProvider provider);  // "VSS"

}  // namespace zar
