// SQLite databases that programs have opened since the backup looked for those in use. What is sent
// of them comes from one copy. A database and its journals are worth nothing to another state of each other:
// they reach the server in one transaction. The request has this where open files matter.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "backup/transactions/transaction_item.h"
#include "platform/time.h"

namespace zar {

class FileSource;
class SnapshotSet;

class OpenDatabases {
public:
    // A file of a database, its journals included, that somebody may write to now. Who has it open already
    // spares it being opened once more.
    static bool isOne(const TxnItem& item, const FileSource* open = nullptr);

    // What SQLite keeps beside a database comes and goes with each change: nobody misses it.
    static bool isLogThatWent(const TxnItem& item);
    // The "-shm" beside a log changes also when somebody only reads. Whoever opens the database next makes it
    // anew from the log, so one that is half old and half new is as good.
    static bool isIndexOfLog(const TxnItem& item);

    // Of one that was copied for this request: what was read of it before is of another state.
    bool isCopied(const TxnItem& item) const;

    // Linux paths that the request leaves out: the journal of such a database goes as it is.
    void without(std::function<bool(const std::string& path)> isLeftOut) {
        isLeftOut_ = std::move(isLeftOut);
    }

    // Lets the names of such an item lead to the copy. False when there can't be one: it is read as it is.
    bool lead(TxnItem& item) const;

    // What must be sent with an item that has come from a copy: with a database its journals, with a journal
    // the database when somebody has changed that since the walk.
    std::vector<TxnItem> restOf(const TxnItem& item) const;

private:
    static std::string databaseOfItem(const TxnItem& item);

    // A database and its journals belong together: they come from one copy, which stays to the end.
    struct Copies {
        const std::uint64_t since = theClock().wall();  // before the walk
        std::atomic<bool> any{false};
        std::mutex mutex;
        std::map<std::string, std::shared_ptr<SnapshotSet>> ofDatabase;
    };
    std::function<bool(const std::string&)> isLeftOut_;
    std::shared_ptr<Copies> copies_ = std::make_shared<Copies>();
};

}  // namespace zar
