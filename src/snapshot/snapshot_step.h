// Backups from snapshots take part in every request: whatever it backs up is read as it was at one
// moment, where that can be had.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <tuple>

#include "backup/backup_kind.h"
#include "platform/processes/libraries.h"
#include "snapshot/request_snapshot.h"

namespace zar {

struct RestoreKinds;

class SnapshotStep : public RequestStep {
public:
    SnapshotStep();

    void join(BackupKinds& backups, RestoreKinds& restores);

    Rc queued(baSpec& spec, SessionObject& session) override;
    // One snapshot is for all requests, so all have to be known.
    bool wantsAllRequests() const override { return true; }
    Rc begins(baProducerCtx& ctx, baSpec& spec) override;
    bool walks(baProducerCtx& ctx, baSpec& spec, Rc& result) override;
    Rc ends(txnConCtx& ctx, funcSpecInfo& funcSpec, bool failed) override;
    void noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) override;

private:
    std::shared_ptr<RunSnapshots> runOf(const baSpec& spec);

    void readLive(baSpec& spec, const SessionObject& session);
    Rc beginLive(baProducerCtx& ctx, baSpec& spec, bool hadSnapshot, bool isQuiet);
    std::shared_ptr<ReadingCommands> sharedCommands(const baSpec& spec, const SessionObject& session);

    LibraryInPlace plugin_;
    std::mutex mutex_;
    std::map<const QzcBackupController*, std::weak_ptr<RunSnapshots>> runs_;
    using Commands = std::tuple<const QzcBackupController*, std::u16string, std::u16string>;
    std::map<Commands, std::weak_ptr<ReadingCommands>> commands_;
};

}  // namespace zar
