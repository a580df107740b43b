// What people do with archives, and with backups on purpose: archive, retrieve, delete, hold. The
// room joins the runs of backup and restore with it.
#pragma once

#include "archive/archive_backup.h"
#include "archive/listed_kinds.h"
#include "backup/backup_kind.h"
#include "restore/restore_kind.h"

namespace zar {

class ArchiveKinds {
public:
    void join(BackupKinds& backups, RestoreKinds& restores) {
        backups.kinds[RequestType::archive] = &archive_;
        restores.kinds[RestoreFunc::retrieve] = &retrieve_;
        restores.kinds[RestoreFunc::deleteArchive] = &deleteArchives_;
        restores.kinds[RestoreFunc::retentionEvent] = &signal_;
        restores.kinds[RestoreFunc::expire] = &expire_;
        restores.kinds[RestoreFunc::deleteBackup] = &deleteBackups_;
        restores.kinds[RestoreFunc::deleteById] = &deleteGroups_;
    }

private:
    ArchiveBackup archive_;
    RetrieveArchives retrieve_;
    DeleteArchives deleteArchives_;
    SignalRetention signal_;
    ExpireBackups expire_;
    DeleteBackups deleteBackups_{RestoreNews::backupDeleted};
    DeleteBackups deleteGroups_{RestoreNews::groupDeleted};
};

}  // namespace zar
