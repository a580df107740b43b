// Incremental backups of folders ask the journal service what has changed, and look at nothing else.
// When there is no service, or it can't tell, they look at everything as always.
#pragma once

#include <memory>
#include <mutex>
#include <vector>

#include "backup/backup_kind.h"
#include "filespace/client_corr_table.h"

namespace zar {

class JnlConnection;
struct RestoreKinds;

// Asks the service.
class WatchedFileSystems final : public JournalWatch {
public:
    bool watches(const fileSpec_t& fileSystem, const std::u16string& server,
                 const std::u16string& node) override;
};

class JournalStep : public RequestStep, public ObjectFollower {
public:
    void join(BackupKinds& backups, RestoreKinds& restores);

    // What changes from here on belongs to the next backup. This comes before any snapshot is taken:
    // else changes between the two would count as backed up.
    Rc queued(baSpec& spec, SessionObject& session) override;
    bool walks(baProducerCtx& ctx, baSpec& spec, Rc& result) override;
    void noted(txnConCtx& ctx, const funcSpecInfo& funcSpec) override;
    void keepAlive() override;
    void serverLoses(SessionObject& session) override;
    void losesObjects(SessionObject& session, LostObjects& objects) override;
    void hasLostObjects(SessionObject& session, LostObjects& objects) override;

    void leftOut(const funcSpecInfo& funcSpec, const fileSpec_t& fileSpec, Rc why) override;

private:
    std::mutex mutex_;
    std::vector<std::weak_ptr<JnlConnection>> connections_;  // of requests that go on
};

}  // namespace zar
