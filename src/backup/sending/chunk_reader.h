// Reads the data stream of a deduplicated object in blocks, ahead of who sends it: cuts its data into
// chunks, unless it is not deduplicated, and makes their digests. With a crew, three of its threads work on
// an object while its owner sends what is ready.
//
//     while ((rc = reader.next(block)).ok() && block) { …; reader.release(); }
//     rc = reader.finish(digest);
#pragma once

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "backup/sending/object_source.h"
#include "backup/sending/packing_rules.h"
#include "backup/sending/packing_tools.h"
#include "base/codes.h"
#include "base/threads/crew.h"
#include "reduction/dedup/chunking.h"
#include "reduction/digest.h"

namespace zar {

class ChunkReader {
public:
    struct Block {
        ByteView bytes;                 // whole chunks, or what is no data
        std::vector<ChunkId> chunks{};  // none: the bytes go as they are
        std::size_t bytesRead = 0;      // of the object
        bool beginsPart = false;
        sendMarkerState marker{};  // of the part that begins

        // A part of a file's data that is all zeros has no bytes.
        bool isHole() const {
            return beginsPart && bytes.empty() && marker.part == sendMarkerState::Part::data;
        }
        std::uint64_t sizeOfPart() const;  // of such data
    };

    // The source is open. All of them outlive the reader, but for the item.
    ChunkReader(const PackingRules& rules, PackingTools& tools, const TxnItem& item, ObjectSource& source,
                Crew* crew);
    ~ChunkReader();
    ChunkReader(const ChunkReader&) = delete;
    ChunkReader& operator=(const ChunkReader&) = delete;

    // Null behind the last one. It stays until it is released.
    Rc next(const Block*& block);
    void release();
    // Once there is none left: the digest of all chunks, or nothing where the server makes it.
    Rc finish(std::optional<Md5Value>& digest);

    // As far as there is room, before anybody asks for a block.
    void readAhead();
    // False for data that stays whole.
    bool cuts() const { return sizes_ != nullptr; }

private:
    using Lock = std::unique_lock<std::mutex>;
    void waitUntil(Lock& lock, auto&& done);
    void goOn(Lock& lock);
    void run(Lock& lock, auto work);
    void changed();
    bool hasRoom() const { return filled_ - std::min(released_, summing_.blocks) < blocks_.size(); }

    // What is done with each block once it is filled, in their order.
    struct Job {
        Rc (ChunkReader::*work)(Block& block);
        std::uint64_t blocks = 0;  // so far
        bool isUnderWay = false, hasFailed = false;
    };
    void fillBlocks();
    void doBlocks(Job& job);
    Rc digest(Block& block);
    Rc sum(Block& block);
    // rc::finished behind the last one.
    Rc fill(std::size_t index);
    Rc read(Block& block, std::span<std::uint8_t> area, std::size_t& size, bool& isWhole);
    void beginPart(Block& block);
    void cut(Block& block, ByteView bytes, bool isWhole);

    ObjectSource& source_;
    PackingTools& tools_;
    const ChunkSizes* const sizes_;  // null: of none
    const DigestType digestType_;
    Crew* const crew_;
    std::size_t areaSize_;
    std::vector<Block> blocks_;  // in turn

    // --- Of the thread that reads ---
    sendMarkerState marker_;
    ByteView carried_;  // was read for the block before
    bool begun_ = false, partBegins_ = false, inData_ = false, behindHole_ = false, sourceEnded_ = false;

    ChunkHash hash_;               // of each chunk
    Digest md5_{DigestType::md5};  // of all
    bool serverSums_;              // what is one small chunk
    std::vector<std::uint8_t> unsummed_;

    std::mutex mutex_;
    std::condition_variable changed_;
    std::uint64_t changes_ = 0;
    std::uint64_t filled_ = 0, released_ = 0;  // blocks so far
    Job digesting_{&ChunkReader::digest}, summing_{&ChunkReader::sum};
    bool filling_ = false, atEnd_ = false, stopped_ = false;
    Rc rc_;
};

}  // namespace zar
