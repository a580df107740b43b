// Writes at the end of each request which files of its file space are enciphered: see
// reduction/sealing/sealed_note.h.
#pragma once

#include "backup/backup_kind.h"

namespace zar {

struct RestoreKinds;

class SealedNotes final : public RequestStep {
public:
    void join(BackupKinds& backups, RestoreKinds&) { backups.steps.push_back(this); }
    void noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) override;
};

}  // namespace zar
