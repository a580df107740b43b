// What follows from a commit whatever the kind of backup was.
#pragma once

#include <cstdint>
#include <mutex>
#include <string>
#include <unordered_map>

#include "backup/backup_kind.h"

namespace zar {

// A file that was archived to be deleted goes, while it is still what the server has.
struct ArchivedFileRemover final : ObjectFollower {
    void committed(txnConCtx& ctx, const funcSpecInfo& funcSpec, const TxnItem& item,
                   BackupEvent& news) override;

private:
    Rc remove(const fileSpec_t& live, const TxnItem& item);
    Rc removeName(const fileSpec_t& file, std::uint64_t mark, bool hasOthers);

    // With each of its names that goes, the mark of a file changes: what it was, and what it became.
    std::mutex mutex_;
    std::unordered_map<std::uint64_t, std::uint64_t> marks_;
};

// The server's replica remembers when something was stored last, and so does this machine: a
// replica that knows another date lacks something.
struct StoreDateKeeper final : ObjectFollower {
    Rc beforeVote(txnConCtx& ctx, txnSpec& spec) override;
    void afterCommit(txnConCtx& ctx, const txnSpec& spec) override;
};

// The server notes from the first commit on what a run is for, and its end with the request's: see
// verbs/run_history.h. Empty for what is no folder of files.
std::string nameOfRun(const baSpec& request);

struct RunKeeper final : ObjectFollower {
    Rc beforeVote(txnConCtx& ctx, txnSpec& spec) override;
};

// The figures of a file system, see localdb/fs_statistics.h.
struct FigureKeeper final : ObjectFollower {
    void committed(txnConCtx& ctx, const funcSpecInfo& funcSpec, const TxnItem& item,
                   BackupEvent& news) override;
};

}  // namespace zar
