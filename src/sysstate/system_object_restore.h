// Objects of the system state as a kind of restore, for who names them by their kinds: all come first, and
// only then the machine takes them.
#pragma once

#include "backup/backup_kind.h"
#include "restore/restore_kind.h"

namespace zar {

// restoreSpec::objectType has the kinds, 0 for all.
class SystemObjectRestore final : public RestoreKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Names names() const override { return Names::none; }
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
