// What clients send, on its way into a container: a crew packs it (block_packing.h) while more comes, and
// the owner's thread writes what is ready, in the order in which it came.
//
//     packer.begin();
//     rc = packer.append(bytes); ...
//     const std::size_t number = packer.end();
//     rc = packer.finish();                       // all is with the writer
//     StoredStream stream = packer.placeOf(number);
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "base/threads/crew.h"
#include "storage/containers/containers.h"
#include "storage/containers/part_sums.h"

namespace zar {

class PackingWriter {
public:
    explicit PackingWriter(ContainerStore::Writer& writer) : writer_(writer) {}
    ~PackingWriter() { forget(); }
    PackingWriter(const PackingWriter&) = delete;
    PackingWriter& operator=(const PackingWriter&) = delete;

    void begin();
    // Somebody else has packed or enciphered it.
    void leaveAsItIs();
    // Nobody will ask for its sums.
    void leaveUnsummed() { withSums_ = false; }
    Rc append(ByteView bytes);
    // 0 for one without bytes.
    std::size_t end();
    // What the last stream has so far is not to stay there. Before its end.
    Rc takeBack(std::vector<std::uint8_t>& bytes);

    // Of the last stream as it came.
    const BlockSums& sums() const { return sums_; }

    // Nearly all that has come is with the writer.
    Rc catchUp() { return writeDone(0); }
    Rc finish();
    // After finish. Number 0 lies nowhere.
    const StoredStream& placeOf(std::size_t number) const { return places_[number]; }
    void forget();
    std::size_t memory() const { return places_.size() * sizeof(StoredStream); }

private:
    // A block of a stream.
    struct Part {
        std::size_t stream = 0, size = 0;
        bool isFirst = false, asItIs = false, ends = false;
        std::size_t packed = 0;  // its size then; 0 when it stays
    };
    // What one of the crew does at a time: a block, or many small streams.
    struct Batch {
        std::vector<std::uint8_t> bytes, packed;
        std::vector<Part> parts;
        Rc packing;
        std::atomic<bool> isDone{false};
        void clear();
    };

    Part& partWithRoom();
    Rc handOver();
    Rc writeDone(std::size_t mostLeft);
    Rc write(const Batch& batch);
    Rc writePart(const Part& part, ByteView bytes);
    Rc readBack(std::vector<std::uint8_t>& bytes);
    static Rc pack(Batch& batch) noexcept;

    ContainerStore::Writer& writer_;

    // The stream that comes.
    BlockSums sums_;
    bool withSums_ = true, asItIs_ = false, inPart_ = false, isHere_ = false;  // all of it is in `next_`

    // The stream that is written.
    std::vector<std::uint32_t> sizes_;
    std::uint64_t plain_ = 0;
    bool isPacked_ = false;

    std::vector<StoredStream> places_ = std::vector<StoredStream>(1);
    std::unique_ptr<Batch> next_;  // is being filled
    std::deque<std::unique_ptr<Batch>> underWay_;
    std::vector<std::unique_ptr<Batch>> idle_;
    std::unique_ptr<Crew> crew_;  // from the first batch on: small transactions need none
};

}  // namespace zar
