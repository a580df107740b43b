// SQLite databases that programs have opened since the backup looked for those in use. What is sent
// of them comes from a copy that is whole. The request has this where open files matter.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "backup/transaction_item.h"

namespace zar {

class SnapshotSet;

class OpenDatabases {
public:
    // A file of a database, its journals included, that somebody may write to now.
    static bool isOne(const TxnItem& item);

    // Lets the names of such an item lead to the copy. False when there can't be one: it is read as it is.
    bool lead(TxnItem& item) const;

private:
    // A database and its journals belong together: they come from one copy, which stays to the end.
    struct Copies {
        std::mutex mutex;
        std::map<std::string, std::shared_ptr<SnapshotSet>> ofDatabase;
    };
    std::shared_ptr<Copies> copies_ = std::make_shared<Copies>();
};

}  // namespace zar
