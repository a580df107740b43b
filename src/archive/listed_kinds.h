// Requests to the server's stored objects that are no restores of backups. All of them find their
// objects as a restore does.
#pragma once

#include <memory>
#include <set>
#include <string>

#include "restore/restore_kind.h"
#include "restore/writing/former_folders.h"
#include "verbs/archive_updates.h"

namespace zar {

// What such a request says of archives, among its extras.
struct WantedArchives {
    std::u16string description;                            // that they must have; empty for any
    RetentionSignal signal{};                              // that they get
    std::shared_ptr<std::set<std::u16string>> found = {};  // which ones there were
};

// Archived objects come back: of each the newest, unless the description or dates say more.
class RetrieveArchives : public RestoreKind {
public:
    Rc setUp(restoreObj& restObj, restoreSpec& spec) override;
    Rc query(restoreObj& restObj, const restoreSpec& spec, const BackupQuery& question, const Take& take,
             std::size_t& unreadable) override;
    Rc listed(restoreObj& restObj, const restoreSpec&) override { return leaveOutOfOthersFolders(restObj); }
};

// --- Changes at the server; nothing comes to this machine ---

class DeleteArchives : public RetrieveArchives {
public:
    Rc setUp(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

// Tells of the event in the request.
class SignalRetention final : public DeleteArchives {
public:
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

// Active versions become inactive, as if the objects were gone from this machine.
class ExpireBackups final : public RestoreKind {
public:
    Rc setUp(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;
};

// Versions go for good: those of the request's StateSelector, or of its date.
class DeleteBackups : public RestoreKind {
public:
    explicit DeleteBackups(RestoreNews done) : done_(done) {}
    Rc setUp(restoreObj& restObj, restoreSpec& spec) override;
    Rc process(restoreObj& restObj, std::span<restoreSpec* const> unit) override;

private:
    const RestoreNews done_;  // what is told of each
};

}  // namespace zar
