// Which file spaces of a replica are behind: people hear of each once, however many sessions ask.
#pragma once

#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "localdb/node_replication_table.h"

namespace zar {

class ReplicasBehind {
public:
    bool isNew(std::u16string_view fileSpace, NodeReplicationTable::DataType type) {
        const std::lock_guard lock(mutex_);
        return told_.emplace(fileSpace, type).second;
    }

private:
    std::mutex mutex_;
    std::set<std::pair<std::u16string, NodeReplicationTable::DataType>> told_;
};

}  // namespace zar
