// Puts the data stream of a deduplicated object into verbs: its metadata as it is, its data as
// chunks, of which only those travel that the server has not got.
//
// The digests are made by the crew, when there is one: the next bytes are read meanwhile.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "backup/data_verbs.h"
#include "backup/stream_packer.h"
#include "reduction/digest.h"

namespace zar {

// Some jobs of a crew that somebody waits for. Without a crew each is done at once.
class JobsOfCrew {
public:
    explicit JobsOfCrew(Crew* crew) : crew_(crew) {}
    ~JobsOfCrew() { wait(); }
    JobsOfCrew(const JobsOfCrew&) = delete;
    JobsOfCrew& operator=(const JobsOfCrew&) = delete;

    void run(Crew::Job job);
    void wait();

private:
    Crew* const crew_;
    std::atomic<std::uint32_t> open_{0};
};

class ChunkPacker {
public:
    // All of them outlive it. The source is open when it begins.
    ChunkPacker(const PackingRules& rules, PackingTools& tools, const TxnItem& item, ObjectSource& source,
                DataVerbs& verbs);

    // Once.
    Rc pack();

    std::uint64_t bytesRead() const { return bytesRead_; }
    std::uint64_t bytesSent() const { return bytesSent_; }

private:
    Rc beginPart();
    // `rest` was not put yet: a chunk may go on behind it.
    Rc putChunks(ByteView data, bool isLast, std::size_t& rest);
    Rc putLastChunks(ByteView data);
    Rc putChunk(std::size_t index, ByteView bytes);
    Rc put(ByteView bytes);

    std::span<std::uint8_t> nextArea();
    void digestChunks(std::span<const ByteView> chunks);

    const PackingRules& rules_;
    PackingTools& tools_;
    const TxnItem& item_;
    ObjectSource& source_;
    DataVerbs& verbs_;
    const ChunkSizes& sizes_;
    Crew* const crew_;

    sendMarkerState marker_;
    std::uint64_t bytesRead_ = 0, bytesSent_ = 0;
    std::vector<ChunkId> chunks_;
    bool hasData_ = false;

    // A large object is read into two areas in turn.
    std::size_t areaSize_ = 0;
    std::array<std::unique_ptr<std::uint8_t[]>, 2> areas_;
    std::size_t area_ = 0;

    Digest whole_{DigestType::md5};  // of all chunks
    JobsOfCrew wholeJob_;
};

}  // namespace zar
