// A machine in a folder comes back as a folder: its configuration as it was, byte for byte, and a file for
// each of its disks. It takes its name when everything is in it; an old one goes last.
#pragma once

#include "backup/backup_kind.h"
#include "restore/restore_kind.h"

namespace zar {

// Machines of this computer's own host stay with the kind that was there before.
class ExportedRestore final : public RestoreKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Names names() const override { return Names::asTheyAre; }
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;

private:
    RestoreKind* others_ = nullptr;
};

}  // namespace zar
