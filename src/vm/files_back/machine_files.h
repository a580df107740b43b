// Files of a machine's backup that is seen here, as kinds of restore: copied into the machine, or looked for.
#pragma once

#include <memory>
#include <string>

#include "backup/backup_kind.h"
#include "restore/restore_kind.h"
#include "vm/files_back/files_back.h"

namespace zar {

// Among the extras of such a request.
struct MachineFilesWish {
    std::u16string machine;  // for people
    FilesBackRequest files;
    std::shared_ptr<GuestWay> way;  // into the machine, for a copy
    std::string pattern = "*";      // of names, for a search
};

class MachineFiles final : public RestoreKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Names names() const override { return Names::none; }
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
