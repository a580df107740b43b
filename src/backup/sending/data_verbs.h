// The data verbs of one object, as they are filled. An object's bytes are put where they leave
// from: into the verb's own buffer.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "base/rc.h"
#include "base/text/bytes.h"
#include "base/threads/crew.h"
#include "filedata/backup_stream.h"
#include "reduction/dedup/dedup.h"
#include "session/conversation/buffer_lease.h"

namespace zar {

class SessionObject;

class ConsumerDedup;
class dsConfirmSettings;
class QzcTaskletStatus;
struct Transfer;

class DataVerbs {
public:
    virtual ~DataVerbs() = default;
    DataVerbs(const DataVerbs&) = delete;
    DataVerbs& operator=(const DataVerbs&) = delete;

    std::size_t capacity() const { return capacity_; }  // of one verb
    std::size_t filled() const { return filled_; }

    // What is free in the verb at hand.
    virtual Rc getRoom(std::span<std::uint8_t>& room) = 0;
    void add(std::size_t bytes) { filled_ += bytes; }
    void dropFilled() { filled_ = 0; }
    // Copies them into verbs, and sends those that are full.
    Rc put(ByteView bytes);

    // Sends what was added, if anything.
    virtual Rc SendVerb() = 0;
    // Ahead of the verb that begins a part.
    virtual Rc sendMarker(sendMarkerState& marker) = 0;
    // So much of the object was read. It may be long until that fills a verb.
    virtual Rc goOn(std::size_t bytesRead) = 0;

    // Threads that may help with the object's data; null for who is one of them.
    virtual Crew* helpers() { return nullptr; }

    // --- Chunks of a deduplicated object ---

    // Those that come next. Then, for each in turn: wants, sendChunk, and its bytes if wanted.
    virtual Rc findChunks(std::span<const ChunkId> chunks) = 0;
    // Ahead of that: what an earlier search has found of them.
    virtual void setFound(std::vector<Dedup::Found>) {}
    virtual bool wants(std::size_t index) const = 0;
    virtual Rc sendChunk(std::size_t index, const ChunkId& chunk, bool compressed) = 0;
    // Behind the last one: the digest of all, or of one nothing, where the server makes it.
    virtual Rc endChunks(ByteView digest) = 0;

protected:
    explicit DataVerbs(std::size_t capacity) : capacity_(capacity) {}

    const std::size_t capacity_;
    std::size_t filled_ = 0;
};

// Those that leave at once. After each verb the status hears of it, and the server is asked
// whether all is well when it is time for that.
class SentVerbs final : public DataVerbs {
public:
    struct Way {
        std::shared_ptr<SessionObject> session;  // with its lock held and a transaction open
        dsConfirmSettings& confirm;
        Crew& crew;
        ConsumerDedup* dedup;                 // null: objects go whole
        QzcTaskletStatus* tasklet = nullptr;  // null: nobody watches
    };
    // `storagePool`: where the server puts the object, which matters for chunks.
    explicit SentVerbs(Way way, std::u16string_view storagePool = {});

    static std::size_t capacityFor(const SessionObject& session);  // as DISKBUFFSIZE wants it

    Rc getRoom(std::span<std::uint8_t>& room) override;
    Rc SendVerb() override;
    Rc sendMarker(sendMarkerState& marker) override;
    Rc goOn(std::size_t bytesRead) override;
    Crew* helpers() override;
    Rc findChunks(std::span<const ChunkId> chunks) override;
    void setFound(std::vector<Dedup::Found> found) override { foundBefore_ = std::move(found); }
    bool wants(std::size_t index) const override;
    Rc sendChunk(std::size_t index, const ChunkId& chunk, bool compressed) override;
    Rc endChunks(ByteView digest) override;

    // Of all chunks, and of those that the server has not got yet; what was sent of any data.
    std::uint64_t chunkBytes() const { return chunkBytes_; }
    std::uint64_t newBytes() const { return newBytes_; }
    std::uint64_t sentBytes() const { return sentBytes_; }

private:
    Rc tell(const Transfer& transfer);

    const Way way_;
    const std::u16string_view storagePool_;
    std::vector<Dedup::Found> found_, foundBefore_;
    std::uint64_t chunkBytes_ = 0, newBytes_ = 0, sentBytes_ = 0;
    std::uint64_t untoldBytes_ = 0;  // of chunks that the server had
    const std::uint32_t code_;
    const std::size_t headerSize_;
    BufferLease buffer_;
};

}  // namespace zar
