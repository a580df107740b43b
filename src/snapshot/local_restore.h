// Files come back from a snapshot that this machine has kept. No server is asked.
//
//     restoreSpec spec;
//     spec.initSpec(*session, source, destination, RestoreFunc::restore);
//     spec.extras.get<LocalSource>().volume = snapshot.device;
#pragma once

#include "restore/restore_kind.h"

namespace zar {

struct BackupKinds;

class LocalRestore final : public RestoreKind {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Names names() const override { return Names::asTheyAre; }
    bool knowsPatterns() const override { return false; }
    // Answers as a server would that had backed up the snapshot.
    Rc query(restoreObj& restObj, const restoreSpec& spec, const BackupQuery& question, const Take& take,
             std::size_t& unreadable) override;
    Rc buildList(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

}  // namespace zar
