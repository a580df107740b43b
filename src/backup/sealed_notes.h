// Writes at the end of each request which files of its file space are enciphered, and once before the first
// one is sent, so that each tells that there is a note: see reduction/sealing/sealed_note.h.
#pragma once

#include "backup/backup_kind.h"

namespace zar {

class SessionObject;
struct RestoreKinds;
struct SealedNote;

// Who remembers how far notes have come, and tells what they say against a run (Present).
class NoteKeeper {
public:
    virtual ~NoteKeeper() = default;
    // One was written. From any thread.
    virtual void noted(const SessionObject& session, const SealedNote& note) = 0;
    // Nothing is enciphered where other files are, or were until now. From any thread.
    virtual void storedReadable() = 0;
};

class SealedNotes final : public RequestStep {
public:
    void join(BackupKinds& backups, RestoreKinds&) { backups.steps.push_back(this); }
    void noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) override;
};

// Before anything of a transaction is packed.
void noteBeforeSending(txnConCtx& ctx, const txnSpec& spec);

}  // namespace zar
