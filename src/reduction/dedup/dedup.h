// Finds out which chunks of an object's data need not travel. One for each consumer of a run:
//
//     dedup.SearchFor(pool, chunks, found);     asks the server about those that nobody here knows
//     dedup.sent(pool, chunk);                  each of them, or a reference to it
//     dedup.committed();                        the server has all that was sent
//     dedup.clearTxnChunkList();                it has nothing of it
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "reduction/dedup/chunks_under_way.h"
#include "reduction/dedup/dedup_db.h"

namespace zar {

class Dedup {
public:
    using Found = ChunkFound;
    // Sets an element for each chunk that the server has.
    using AskServer =
        std::function<Rc(std::u16string_view storagePool, std::span<const ChunkId>, std::vector<bool>&)>;

    // All consumers share the first two. `known` may be null.
    Dedup(ChunksUnderWay& underWay, std::shared_ptr<DedupDB> known, AskServer askServer)
        : known_(std::move(known)), askServer_(std::move(askServer)), transaction_(underWay) {}

    // In the order in which they are sent: a chunk that comes again needs its data once. What was found
    // before stays, but for those planned or under way: whoever has looked `ahead` looks again at their turn.
    Rc SearchFor(std::u16string_view storagePool, std::span<const ChunkId> chunks, std::vector<Found>& found,
                 bool ahead = false);
    // Then it can be looked for again. False: it has to be sent.
    bool waitFor(std::u16string_view storagePool, const ChunkId& chunk, std::chrono::milliseconds time) {
        return transaction_.waitFor(storagePool, chunk, time);
    }

    void sent(std::u16string_view storagePool, const ChunkId& chunk) {
        if (isKept(chunk)) sent_.emplace(chunk, storagePool);
    }

    void committed();
    void clearTxnChunkList() {
        transaction_.end();
        sent_.clear();
    }

private:
    // The server answers many small ones at once sooner than a file here.
    bool isKept(const ChunkId& chunk) const { return known_ && chunk.size >= 16 << 10; }

    const std::shared_ptr<DedupDB> known_;
    const AskServer askServer_;
    ChunksUnderWay::Sender transaction_;
    std::set<std::pair<ChunkId, std::u16string>>
        sent_;  // for the database: others were asked about ahead of their time
};

}  // namespace zar
