/*
 * Keeps one table, shared by all senders under one mutex, of who has claimed which chunk for which
 * storage pool. A sender claims chunks with take, which answers for each what to do with it. Later
 * isAtServer marks a chunk as arrived, while giveBack and end drop the sender's own claims; all
 * three wake those who sit in waitFor.
 */
#include "reduction/dedup/chunks_under_way.h"

namespace zar {

std::vector<std::size_t> ChunksUnderWay::Sender::take(std::u16string_view storagePool,
                                                      std::span<const ChunkId> chunks,
                                                      std::vector<ChunkFound>& found, bool ahead) {
    using enum ChunkFound;
    std::vector<std::size_t> isNew;
    const std::lock_guard lock(all_.mutex_);
    lastTake_ = Clock::now();
    for (std::size_t i = 0; i < chunks.size(); ++i) {
        if (found[i] != underWay && found[i] != planned) continue;
        Key key(chunks[i], storagePool);
        Chunk& chunk = all_.chunks_[key];
        const bool isMine = chunk.sender == this;
        if (chunk.atServer) {
            found[i] = atServer;
        } else if (isMine) {
            // A claim made ahead turns into a real one at the first take that is not ahead, which
            // answers no; the next such take answers inTransaction.
            found[i] = ahead ? planned : std::exchange(chunk.planned, false) ? no : inTransaction;
        } else if (!chunk.sender || (chunk.planned && !ahead)) {
            // This also takes over what another sender has merely planned. That sender keeps the
            // key in taken_, so giveBack and end compare the sender before they erase.
            chunk = {this, ahead};
            taken_.push_back(std::move(key));
            isNew.push_back(i);
            found[i] = ahead ? planned : no;
        } else {
            found[i] = underWay;
        }
    }
    return isNew;
}

void ChunksUnderWay::Sender::isAtServer(std::u16string_view storagePool, const ChunkId& chunk) {
    const std::lock_guard lock(all_.mutex_);
    const auto at = all_.chunks_.find({chunk, std::u16string(storagePool)});
    if (at == all_.chunks_.end()) return;
    at->second.atServer = true;
    all_.changed_.notify_all();
}

void ChunksUnderWay::Sender::giveBack(std::u16string_view storagePool, const ChunkId& chunk) {
    const std::lock_guard lock(all_.mutex_);
    const auto at = all_.chunks_.find({chunk, std::u16string(storagePool)});
    if (at == all_.chunks_.end() || at->second.sender != this) return;
    all_.chunks_.erase(at);
    all_.changed_.notify_all();
}

void ChunksUnderWay::Sender::end() {
    const std::lock_guard lock(all_.mutex_);
    for (const Key& key : taken_) {
        const auto at = all_.chunks_.find(key);
        if (at != all_.chunks_.end() && at->second.sender == this) all_.chunks_.erase(at);
    }
    taken_.clear();
    all_.changed_.notify_all();
}

bool ChunksUnderWay::Sender::waitFor(std::u16string_view storagePool, const ChunkId& chunk,
                                     std::chrono::milliseconds time) {
    const Key key(chunk, storagePool);
    std::unique_lock lock(all_.mutex_);
    const auto other = [&]() -> const Sender* {
        const auto at = all_.chunks_.find(key);
        return at == all_.chunks_.end() || at->second.atServer ? nullptr : at->second.sender;
    };
    const Sender* const sender = other();
    if (!sender || sender == this) return true;
    // Two would wait for each other.
    if (sender->waits_ || Clock::now() - sender->lastTake_ > all_.patience_) return false;
    waits_ = true;
    // Ends when the claim is gone, has changed hands or has arrived, but also when the time is up.
    // The answer is true in each case, so only another take tells how the chunk stands.
    all_.changed_.wait_for(lock, time, [&] { return other() != sender; });
    waits_ = false;
    return true;
}

}  // namespace zar
