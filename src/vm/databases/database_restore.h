// Databases of a virtual machine come back without the machine: its backup is shown here for a while, and
// their files are copied from it, into a folder or each to its place on this machine.
//
//     VmDatabaseRestore restore;
//     Rc rc = restore.rpPreprocessLocalRest(*session, contents, backup);
//     for (auto& request : restore.requests()) controller.addRequest(std::move(request), LastOfUnit::no);
//
// What it shows ends with it.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "restore/restore_spec.h"
#include "vm/model/application_info.h"
#include "vm/mount/file_level_restore.h"
#include "vss/backup_catalogue.h"

namespace zar {

class SessionObject;

struct VmDatabaseBackup {
    VmApplicationInfo info;  // what the machine has written down of its databases
    std::u16string server, database;
    std::u16string folder = {};                 // its files go there; empty: to where the machine had them
    std::vector<std::u16string> settings = {};  // what leads the mount agent to the backup
};

class VmDatabaseRestore {
public:
    VmDatabaseRestore() = default;
    ~VmDatabaseRestore();
    VmDatabaseRestore(const VmDatabaseRestore&) = delete;
    VmDatabaseRestore& operator=(const VmDatabaseRestore&) = delete;

    // rc::databaseMissing when the backup has no such database, rc::volumeNotShown when its volume can't be
    // read here, or why the backup can't be shown. Further databases are those of the same backup.
    Rc rpPreprocessLocalRest(const SessionObject& session, const BackupContents& contents,
                             const VmDatabaseBackup& backup);

    std::vector<std::shared_ptr<restoreSpec>>& requests() { return requests_; }
    const std::vector<std::u16string>& places() const { return places_; }  // where they go

private:
    vmFileLevelRestore shown_;
    bool isShown_ = false;
    std::vector<std::shared_ptr<restoreSpec>> requests_;  // one for each file
    std::vector<std::u16string> places_;
};

// Databases that lie in the backups of virtual machines, and what their guests have written down of them.
// They are listed with those of this machine, and have names of the same kind:
//
//     \VMFULL-web     \PC1\SqlServerWriter\{id}\null\orders|\KRVVM\FULL\20261224183000\SQL\MAIN\orders \null

// Appends those that can come back without their machine.
Rc vmQueryDatabases(const std::shared_ptr<SessionObject>& session, const VssQuery& query,
                    std::vector<VssStoredBackup>& backups);

// What a token of such a backup means: the machine's backup, and the database in it.
Rc vmFindDatabase(const std::shared_ptr<SessionObject>& session, std::u16string_view token,
                  BackupContents& contents, VmDatabaseBackup& database);

}  // namespace zar
