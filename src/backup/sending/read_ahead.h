// Reads, compresses and enciphers the files of a transaction before their turn comes, with a crew
// of threads, so that the consumer finds their verbs in memory and only sends. Large files are
// left to him.
//
// What does not go smoothly is forgotten: a file that can't be opened or read, or that changes,
// is read again by the consumer at its turn, and that is when somebody hears of it.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "backup/sending/chunk_reader.h"
#include "backup/sending/data_verbs.h"
#include "backup/sending/packing_tools.h"
#include "backup/sending/stream_packer.h"
#include "backup/transactions/transaction_item.h"
#include "base/threads/crew.h"

namespace zar {

struct BackupKind;
class ConsumerDedup;

// The data verbs of an object that did not change while it was read.
class ReadyData final : private DataVerbs {
public:
    // Null when it must be read at its turn.
    static std::unique_ptr<ReadyData> of(const TxnItem& item, const PackingRules& rules, PackingTools& tools);

    Rc sendBy(DataVerbs& verbs);

    // Which of its chunks the server has; otherwise it is asked when they are sent.
    std::span<const ChunkId> chunks() const { return chunks_; }
    void setFound(std::vector<Dedup::Found> found) override { found_ = std::move(found); }
    bool isFound() const { return found_.size() == chunks_.size(); }
    bool waitsForOther() const { return std::ranges::find(found_, Dedup::Found::underWay) != found_.end(); }

    const ByteCounts& counts() const { return counts_; }
    const std::shared_ptr<SentSubfile>& subfile() const { return subfile_; }

private:
    struct Verb {
        std::size_t end;
        sendMarkerState marker;  // what is due before it
        std::size_t chunk;       // whose bytes these are; noChunk for others
    };
    static constexpr std::size_t noChunk = ~std::size_t{0};

    ReadyData(std::size_t capacity, std::size_t room);

    Rc getRoom(std::span<std::uint8_t>& room) override;
    Rc SendVerb() override;
    Rc sendMarker(sendMarkerState& marker) override;
    Rc goOn(std::size_t) override { return {}; }
    // Nobody asks the server here: the bytes of all chunks are kept.
    Rc findChunks(std::span<const ChunkId> chunks) override;
    bool wants(std::size_t) const override { return true; }
    Rc sendChunk(std::size_t index, const ChunkId& chunk, bool compressed) override;
    Rc endChunks(ByteView digest) override;

    const std::size_t room_;
    const std::unique_ptr<std::uint8_t[]> bytes_;
    std::vector<Verb> verbs_;
    sendMarkerState marker_;
    std::vector<ChunkId> chunks_;
    std::vector<bool> compressed_;  // of the chunks
    std::vector<Dedup::Found> found_;
    std::size_t chunk_ = noChunk;
    std::optional<std::vector<std::uint8_t>> digest_;
    ByteCounts counts_;
    std::shared_ptr<SentSubfile> subfile_;  // as FileSource has it
};

// A large file of which the first blocks are read before its turn: it goes as it was opened, unless
// it changes until then.
class BegunFile {
public:
    // Null when it can't be opened now.
    static std::unique_ptr<BegunFile> of(const TxnItem& item, const PackingRules& rules, ToolBox::Lease tools,
                                         Crew& crew);

    bool isStill(const TxnItem& item) const;
    FileSource& source() { return source_; }
    Rc sendBy(DataVerbs& verbs, TxnItem& item);

private:
    BegunFile(const TxnItem& item, ToolBox::Lease tools);

    const attrib_t read_;
    const ToolBox::Lease tools_;
    FileSource source_;
    std::optional<ChunkReader> reader_;
};

// What is there of an object at its turn; nothing when it is to be read now.
struct DataAhead {
    std::unique_ptr<ReadyData> ready{};
    std::unique_ptr<BegunFile> begun{};
    bool waitsForOther = false;  // another consumer sends some of its chunks
};

class ReadAhead {
public:
    // How many files are ready or on their way: over a line the server is asked about all of them at once.
    static constexpr std::size_t mostHere = 128, mostOverLine = 1024;

    // Rules and items stay as they are until the end of this object. `dedup` may be null.
    ReadAhead(Crew& crew, ToolBox& tools, const PackingRules& rules, BackupKind& kind, ConsumerDedup* dedup,
              std::span<const TxnItem> items, std::size_t mostFiles = mostHere);
    ~ReadAhead();
    ReadAhead(const ReadAhead&) = delete;
    ReadAhead& operator=(const ReadAhead&) = delete;

    // For an item whose turn it is; later calls are for later ones.
    DataAhead take(const TxnItem& item);

private:
    struct Reading {
        std::size_t index;
        std::atomic<bool> done{false};
        std::unique_ptr<ReadyData> data;
    };

    bool isOfKind(const TxnItem& item) const;
    bool isReadAhead(const TxnItem& item) const;
    std::unique_ptr<ReadyData> takeReady(const TxnItem& item, std::size_t index);
    void beginLarge(std::size_t index);
    std::unique_ptr<ReadyData> takeFirst();
    void readOn(std::size_t index);
    void begin(std::span<Reading* const> readings);
    std::unique_ptr<ReadyData> read(const TxnItem& item) const;
    void finish(Reading& reading);
    void findChunks(const TxnItem& item, ReadyData& data);

    Crew& crew_;
    ToolBox& tools_;
    const PackingRules& rules_;
    BackupKind& kind_;
    ConsumerDedup* const dedup_;
    const std::span<const TxnItem> items_;
    const std::size_t mostFiles_;
    std::atomic<bool> stopped_{false};
    std::size_t next_ = 0;          // nothing from here on was begun
    std::deque<Reading> underWay_;  // in the order of the items
    std::uint64_t bytes_ = 0;       // of the files under way
    std::size_t nextLarge_ = 0;
    std::unique_ptr<BegunFile> begun_;  // null when there is none, or it could not be opened
};

}  // namespace zar
