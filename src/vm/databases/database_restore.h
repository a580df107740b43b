// Databases of a virtual machine whose backup the mount agent can show here: their files are copied from it,
// each to its place on this machine.
//
//     VmDatabaseRestore restore;
//     Rc rc = restore.rpPreprocessLocalRest(*session, backup);
//     for (auto& request : restore.requests()) controller.addRequest(std::move(request), LastOfUnit::no);
//
// What it has mounted goes with it.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/rc.h"
#include "restore/restore_spec.h"
#include "session/session.h"

namespace zar {

struct VmDatabaseBackup {
    std::u16string fileSpace;     // "\VMFULL-web1"
    std::u16string metadataFile;  // of the backup; what is known of its databases lies beside it
    std::u16string server, database;
    std::u16string token;  // of the query that found the backup: its fourth part, between "^", is the date
};

class VmDatabaseRestore {
public:
    VmDatabaseRestore() = default;
    ~VmDatabaseRestore();
    VmDatabaseRestore(const VmDatabaseRestore&) = delete;
    VmDatabaseRestore& operator=(const VmDatabaseRestore&) = delete;

    // 974 when the backup has no such database, or what the mount agent says.
    Rc rpPreprocessLocalRest(const SessionObject& session, const VmDatabaseBackup& backup);

    std::vector<std::shared_ptr<restoreSpec>>& requests() { return requests_; }

private:
    std::vector<std::u16string> mounted_;
    std::vector<std::shared_ptr<restoreSpec>> requests_;  // one for each file
};

}  // namespace zar
