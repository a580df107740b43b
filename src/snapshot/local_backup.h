// A snapshot that is kept on this machine as a backup, beside or in place of the copy on the server.
#pragma once

#include "backup/backup_spec.h"
#include "snapshot/provider_types.h"
#include "snapshot/request_snapshot.h"

namespace zar {

class SessionObject;

// Before the snapshot is taken. rc::notUsable when nobody keeps local backups.
Rc CreateSpaceForSnapshot(SessionObject& session, const baSpec& spec);

// After it, before the file space is walked: for requests whose destination is local, too.
Rc baCreateLocalBackup(SessionObject& session, const baSpec& spec);

// By which a version knows the snapshots that it rests on. A filer's names are unique in one volume only.
inline const std::u16string& keptSetOf(const snapVolEntry& volume) {
    return volume.providerType == snapshotBy::filer ? volume.snapshotPath : volume.snapshotName;
}

// Whether snapshots can be taken here at all: -1 without a plug-in for them, which the log tells.
Rc scVerifySnapshotEnv();

// What is kept agrees with the server, unless the caller has seen to that.
Rc PrepareForSnapshotQuery(SessionObject& session, bool skipReconcile);

// Which disks of a storage system stand for which, of a set of snapshots that it keeps: see
// volume_map_file.h.
std::u16string volumeMapFile(std::u16string_view snapshotSet);

// "KRV" and the time.
std::u16string generateSnapId();

}  // namespace zar
