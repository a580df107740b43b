// The chunks that the consumers of a run have in transactions whose vote has not come. Each of them
// travels once: who meets one that another consumer sends waits for that one's vote, and never refers
// to what may still fail.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "reduction/dedup/chunking.h"

namespace zar {

enum class ChunkFound : std::uint8_t {
    no,
    planned,        // no, unless somebody is quicker
    inTransaction,  // it was sent since the last commit
    inCache,
    atServer,
    underWay,  // another consumer sends it
};

class ChunksUnderWay {
    using Clock = std::chrono::steady_clock;
    using Key = std::pair<ChunkId, std::u16string>;  // with its storage pool

public:
    // Who is silent for so long is not waited for: its server may have it wait for us.
    explicit ChunksUnderWay(std::chrono::milliseconds patience = std::chrono::minutes(5))
        : patience_(patience) {}
    ChunksUnderWay(const ChunksUnderWay&) = delete;
    ChunksUnderWay& operator=(const ChunksUnderWay&) = delete;

    // One consumer's part.
    class Sender {
    public:
        explicit Sender(ChunksUnderWay& all) : all_(all) {}
        ~Sender() { end(); }
        Sender(const Sender&) = delete;
        Sender& operator=(const Sender&) = delete;

        // Settles chunks that were found under way or planned. It tells the places of those that the
        // server has to be asked about: they are this sender's until its transaction ends. What it takes
        // `ahead` of their turn is only planned, and goes to whoever comes to send it first.
        std::vector<std::size_t> take(std::u16string_view storagePool, std::span<const ChunkId> chunks,
                                      std::vector<ChunkFound>& found, bool ahead);
        // Nobody waits for what the server has.
        void isAtServer(std::u16string_view storagePool, const ChunkId& chunk);
        void giveBack(std::u16string_view storagePool, const ChunkId& chunk);
        // The transaction has ended.
        void end();

        // Until a chunk of another sender is not under way any more, or `time` is over. False when it
        // would be in vain: then it is sent twice.
        bool waitFor(std::u16string_view storagePool, const ChunkId& chunk, std::chrono::milliseconds time);

    private:
        ChunksUnderWay& all_;
        std::vector<Key> taken_;  // others may have them by now
        bool waits_ = false;
        Clock::time_point lastTake_;
    };

private:
    struct Chunk {
        const Sender* sender = nullptr;
        bool planned = false;
        bool atServer = false;
    };

    // A digest is as good a number as any.
    struct Hash {
        std::size_t operator()(const Key& key) const {
            std::size_t hash;
            std::memcpy(&hash, key.first.digest.data(), sizeof hash);
            return hash;
        }
    };

    const std::chrono::milliseconds patience_;
    std::mutex mutex_;  // also guards the senders
    std::condition_variable changed_;
    std::unordered_map<Key, Chunk, Hash> chunks_;
};

}  // namespace zar
