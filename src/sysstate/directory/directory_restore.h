// Objects of the directory as a kind of restore: deleted ones that the domain still has, or what a backup of
// the system state has of them.
#pragma once

#include <string>

#include "backup/backup_kind.h"
#include "restore/restore_kind.h"

namespace zar {

// Among the extras of such a request.
struct DirectoryObjects {
    std::u16string name;    // "cn=anna,ou=people,dc=example,dc=com", or "{number}" of a deleted one
    std::u16string folder;  // that has the exported directory, for what comes from a backup
};

class DirectoryRestore final : public RestoreKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Names names() const override { return Names::none; }
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
