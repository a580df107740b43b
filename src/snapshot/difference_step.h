// Incremental backups with SNAPDIFF walk through no folder: the file system compares the snapshot that
// they read from with the one of the last backup, which was kept for that. What it names goes into the
// folder's change log, where what the last backup had to leave out stands already.
//
// Whatever makes the earlier snapshot doubtful makes this backup look at everything.
#pragma once

#include <string>

#include "backup/backup_kind.h"

namespace zar {

struct RestoreKinds;

// For notes about what a server has of a node: others know nothing of it.
std::string ownerOf(SessionObject& session);

class DifferenceStep : public RequestStep, public ObjectFollower {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    Rc queued(baSpec& spec, SessionObject& session) override;
    bool walks(baProducerCtx& ctx, baSpec& spec, Rc& result) override;
    void noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) override;
    void serverLoses(SessionObject& session) override;

    void leftOut(const funcSpecInfo& funcSpec, const fileSpec_t& fileSpec, Rc why) override;
};

}  // namespace zar
