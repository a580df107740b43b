// Finds out which chunks of an object's data need not travel. One for each consumer of a run:
//
//     dedup.SearchFor(pool, chunks, found);     asks the server about those that nobody here knows
//     dedup.sent(pool, chunk);                  each of them, or a reference to it
//     dedup.committed();                        the server has all that was sent
//     dedup.clearTxnChunkList();                it has nothing of it
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "reduction/dedup/dedup_db.h"

namespace zar {

class Dedup {
public:
    enum class Found : std::uint8_t {
        no,
        inTransaction,  // it was sent since the last commit
        inCache,
        atServer,
    };
    // Sets an element for each chunk that the server has.
    using AskServer =
        std::function<Rc(std::u16string_view storagePool, std::span<const ChunkId>, std::vector<bool>&)>;

    // `known` is shared by all consumers, and may be null.
    Dedup(std::shared_ptr<DedupDB> known, AskServer askServer)
        : known_(std::move(known)), askServer_(std::move(askServer)) {}

    // In the order in which they are sent: a chunk that comes again needs its data once.
    Rc SearchFor(std::u16string_view storagePool, std::span<const ChunkId> chunks, std::vector<Found>& found);

    void sent(std::u16string_view storagePool, const ChunkId& chunk) {
        if (known_) sent_.emplace(chunk, storagePool);
    }

    void committed();
    void clearTxnChunkList() {
        m_txnChunkTable.clear();
        sent_.clear();
    }

private:
    const std::shared_ptr<DedupDB> known_;
    const AskServer askServer_;
    using Chunks = std::set<std::pair<ChunkId, std::u16string>>;
    Chunks m_txnChunkTable;
    Chunks sent_;  // for the database: others were asked about ahead of their time
};

}  // namespace zar
