// Deduplication as one consumer of a run uses it. Which chunks the server has is asked over a
// session of its own, because the consumer's is in the middle of an object.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string_view>

#include "reduction/dedup/chunking.h"
#include "reduction/dedup/dedup.h"

namespace zar {

class SessionObject;

// What the consumers of a run share.
struct RunDedup {
    std::mutex mutex;
    std::shared_ptr<DedupDB> database;  // null when there is none
    ChunksUnderWay underWay;
    bool opened = false;
    bool off = false;  // the server does not want it any more
};

// What is known here of the server's chunks; null where it is asked each time. 7903 was told when another
// process has the database.
std::shared_ptr<DedupDB> openDedupDatabase(const SessionObject& session);

class ConsumerDedup {
public:
    using OpenSession = std::function<std::shared_ptr<SessionObject>()>;
    // Null when options, server or node do without, or no session for questions can be opened.
    static std::unique_ptr<ConsumerDedup> of(RunDedup& run, SessionObject& session,
                                             const OpenSession& openQuestions);

    const ChunkTiers tiers;

    Rc find(std::u16string_view storagePool, std::span<const ChunkId> chunks,
            std::vector<Dedup::Found>& found, bool ahead = false) {
        return engine_.SearchFor(storagePool, chunks, found, ahead);
    }
    // Until the transaction ends in which another consumer sends it, or for a while: then it is to be
    // found again. False when it has to be sent here, too.
    bool waitFor(std::u16string_view storagePool, const ChunkId& chunk) {
        return engine_.waitFor(storagePool, chunk, std::chrono::milliseconds(200));
    }
    void sent(std::u16string_view storagePool, const ChunkId& chunk) { engine_.sent(storagePool, chunk); }
    void committed() { engine_.committed(); }
    // For the reasons of its own, what is known here is forgotten, or no consumer goes on with it.
    void aborted(std::uint16_t reason);

private:
    ConsumerDedup(RunDedup& run, const ChunkTiers& tiers, std::shared_ptr<SessionObject> questions);

    RunDedup& run_;
    Dedup engine_;
};

}  // namespace zar
