// Machines that were backed up as one come back one after the other. Names are those of the group's backup:
// "\\FULL", "\\Shop".
#pragma once

#include "backup/backup_kind.h"
#include "restore/restore_kind.h"

namespace zar {

class GroupRestores final : public RestoreKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Names names() const override { return Names::asTheyAre; }
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
