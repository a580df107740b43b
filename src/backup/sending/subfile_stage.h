// Subfile backup as a run uses it: of a file that the server has in an earlier version only the
// differences are sent.
//
// Whoever reads a file for the server (FileSource) asks for its way first. A file that goes whole is
// watched while it does: only what was really sent can be the base of later differences. What
// became of it shows the server's vote.
#pragma once

#include <memory>
#include <mutex>

#include "backup/transactions/transaction_item.h"
#include "reduction/subfile/delta_object.h"
#include "settings/current_options.h"

namespace zar {

class SessionObject;

// What the consumers of a run share.
class RunSubfile {
public:
    // Null when options or server do without, or when the cache can't be used, which is told once.
    std::shared_ptr<dcObj> deltas(SessionObject& session);

private:
    std::mutex mutex_;
    bool opened_ = false;
    std::shared_ptr<dcObj> deltas_;
};

// Bases belong to one server and node. A directory that people name is taken as it is.
std::u16string subfileCacheDirectory(const SessionObject& session);

// Includes what the statements say to it.
bool mayGoAsDelta(const clientOptions& options, const TxnItem& item);

// Null for a file that goes whole and is no base afterwards.
SentSubfilePtr subfileOf(const std::shared_ptr<dcObj>& deltas, const TxnItem& item);

}  // namespace zar
