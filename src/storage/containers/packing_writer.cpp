/*
 * Cuts incoming streams into blocks, has them packed by other threads and writes them to a
 * container in the order in which they came. append() fills the batch `next_`; handOver() moves it
 * to `underWay_`, where the crew packs it; writeDone() writes from the front and puts the empty
 * batch into `idle_` for reuse. Only the owner's thread touches the queues and the writer, while a
 * crew thread works on one batch alone. A stream may span several batches, so its place is known
 * only when its last part is written, at the latest after finish().
 */
#include "storage/containers/packing_writer.h"

#include <algorithm>
#include <new>
#include <thread>
#include <utility>

#include "base/codes.h"
#include "session/codes.h"
#include "storage/containers/block_packing.h"
#include "storage/containers/pieces.h"

namespace zar {
namespace {

// Half the threads, from 1 to 4: 6 give 3, and 16 give 4. Where the number is unknown,
// hardware_concurrency() is 0 and the crew is one.
std::size_t crewSize() {
    static const std::size_t size = std::clamp(std::thread::hardware_concurrency() / 2, 1U, 4U);
    return size;
}

}  // namespace

void PackingWriter::Batch::clear() {
    bytes.clear();
    packed.clear();
    parts.clear();
    packing = {};
    isDone = false;
}

// --- Streams as they come ---

void PackingWriter::begin() {
    sums_ = {};
    asItIs_ = inPart_ = false;
    withSums_ = isHere_ = true;
}

void PackingWriter::leaveAsItIs() {
    asItIs_ = true;
    if (inPart_) next_->parts.back().asItIs = true;
}

// Goes by a length of 0 to know a new stream, so it must be called before the bytes are counted.
// Numbers start at 1, as place 0 stands for streams without bytes.
PackingWriter::Part& PackingWriter::partWithRoom() {
    if (!next_) {
        if (idle_.empty()) idle_.push_back(std::make_unique<Batch>());
        next_ = std::move(idle_.back());
        idle_.pop_back();
    }
    if (!std::exchange(inPart_, true)) {
        const bool isFirst = sums_.length == 0;
        if (isFirst) places_.emplace_back();
        next_->parts.push_back({.stream = places_.size() - 1, .isFirst = isFirst, .asItIs = asItIs_});
    }
    return next_->parts.back();
}

// A batch goes off only between two parts, once it holds one block, or four when the stream is
// already a block long. The part in work is therefore always in `next_`, which end() relies on.
Rc PackingWriter::append(ByteView bytes) {
    while (!bytes.empty()) {
        // A full block stays until more comes: the last one has to be known as such.
        if (inPart_ && next_->parts.back().size == packedBlock) inPart_ = false;
        // Many small files wait in little room. Of a large one more goes at once, which wakes the crew less
        // often.
        if (!inPart_ && next_ && next_->bytes.size() >= (sums_.length < packedBlock ? 1 : 4) * packedBlock)
            if (const Rc rc = handOver(); rc.failed()) return rc;
        Part& part = partWithRoom();
        const ByteView some = bytes.first(std::min<std::size_t>(bytes.size(), packedBlock - part.size));
        next_->bytes.insert(next_->bytes.end(), some.begin(), some.end());
        part.size += some.size();
        // The length is counted even without sums, since it also tells whether the stream has
        // begun and how much takeBack() must return.
        if (withSums_)
            sums_.add(some);
        else
            sums_.length += some.size();
        bytes = bytes.subspan(some.size());
    }
    return {};
}

std::size_t PackingWriter::end() {
    if (sums_.length == 0) return 0;
    next_->parts.back().ends = true;
    inPart_ = false;
    return places_.size() - 1;
}

Rc PackingWriter::takeBack(std::vector<std::uint8_t>& bytes) {
    bytes.clear();
    if (sums_.length == 0) return {};
    if (!isHere_) {
        if (const Rc rc = readBack(bytes); rc.failed()) return rc;
    } else {
        // The stream is the last one, so its bytes are the tail of the batch.
        const auto from = next_->bytes.end() - static_cast<std::ptrdiff_t>(sums_.length);
        bytes.assign(from, next_->bytes.end());
        next_->bytes.erase(from, next_->bytes.end());
        std::erase_if(next_->parts, [this](const Part& part) { return part.stream == places_.size() - 1; });
    }
    places_.pop_back();
    begin();
    return {};
}

// Few objects have so much in front of their first chunk. It stays in the container as room to be freed.
Rc PackingWriter::readBack(std::vector<std::uint8_t>& bytes) {
    if (sums_.length > mostBesideChunks) return rc::noMemory;
    if (const Rc rc = finish(); rc.failed()) return rc;
    bytes.resize(static_cast<std::size_t>(sums_.length));
    std::uint64_t at = writer_.end().start;
    std::vector<std::uint8_t> stored;
    // Every block but the last holds packedBlock plain bytes, so block 2 expands to twice that
    // offset. The stored sizes differ and are added up.
    for (std::size_t block = 0; block < sizes_.size(); ++block) {
        const std::span<std::uint8_t> room = std::span(bytes).subspan(block * packedBlock);
        stored.resize(sizes_[block]);
        if (const Rc rc = writer_.read(at, stored); rc.failed()) return rc;
        if (!expandBlock(stored, room.first(std::min<std::size_t>(room.size(), packedBlock))))
            return rc::crcMismatch;
        at += stored.size();
    }
    return {};
}

// --- Batches ---

Rc PackingWriter::pack(Batch& batch) noexcept try {
    ByteView left = batch.bytes;
    for (Part& part : batch.parts) {
        if (!part.asItIs) part.packed = packBlock(left.first(part.size), batch.packed);
        left = left.subspan(part.size);
    }
    return {};
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

Rc PackingWriter::handOver() {
    const std::size_t most = 2 * crewSize();
    if (!crew_) crew_ = std::make_unique<Crew>(u"Storage Packer", crewSize());
    // If the stream has begun, part of it leaves with this batch; otherwise it will lie wholly in
    // the next one.
    isHere_ = sums_.length == 0;
    Batch& batch = *underWay_.emplace_back(std::move(next_));
    crew_->run([&batch]() noexcept {
        // The result must be there before isDone is set, as the owner reads it right after.
        batch.packing = pack(batch);
        batch.isDone = true;
        batch.isDone.notify_all();
    });
    return writeDone(most);
}

// What is ready, and as much more as it takes to leave only so many.
Rc PackingWriter::writeDone(std::size_t mostLeft) {
    // A finished batch behind an unfinished one waits, or the order would be lost. Instead of
    // idling, the owner first tries to take over work from the crew.
    while (!underWay_.empty()) {
        Batch& first = *underWay_.front();
        if (!first.isDone) {
            if (underWay_.size() <= mostLeft) break;
            if (!crew_->lendHand()) first.isDone.wait(false);
            continue;
        }
        if (const Rc rc = first.packing.ok() ? write(first) : first.packing; rc.failed()) return rc;
        first.clear();
        idle_.push_back(std::move(underWay_.front()));
        underWay_.pop_front();
    }
    return {};
}

Rc PackingWriter::finish() {
    if (next_ && !next_->parts.empty()) {
        const Rc packing = pack(*next_);  // while the crew does the others
        // The last batch came after all others, so these are written first.
        if (const Rc rc = writeDone(0); rc.failed()) return rc;
        if (packing.failed()) return packing;
        if (const Rc rc = write(*next_); rc.failed()) return rc;
        next_->clear();
    }
    return writeDone(0);
}

void PackingWriter::forget() {
    // The crew's jobs refer to the batches, which may be freed only after this.
    if (crew_) crew_->wait();
    underWay_.clear();
    next_.reset();
    idle_.clear();
    places_.resize(1);
    begin();
}

// --- Into the container ---

Rc PackingWriter::write(const Batch& batch) {
    // The plain view moves on for packed parts too. After a part of 100 bytes packed to 40, an
    // unpacked one starts at plain byte 100.
    ByteView plain = batch.bytes, packed = batch.packed;
    for (const Part& part : batch.parts) {
        const ByteView bytes = part.packed != 0 ? packed.first(part.packed) : plain.first(part.size);
        if (const Rc rc = writePart(part, bytes); rc.failed()) return rc;
        packed = packed.subspan(part.packed);
        plain = plain.subspan(part.size);
    }
    return {};
}

Rc PackingWriter::writePart(const Part& part, ByteView bytes) {
    if (part.isFirst) {
        writer_.begin();
        sizes_.clear();
        plain_ = 0;
        isPacked_ = false;
    }
    Rc rc = writer_.append(bytes);
    sizes_.push_back(static_cast<std::uint32_t>(bytes.size()));
    plain_ += part.size;
    isPacked_ |= part.packed != 0;
    if (rc.failed() || !part.ends) return rc;
    // The table of block sizes follows the data only if at least one block was packed.
    if (isPacked_) rc = writer_.append(BlockPlaces::tableOf(sizes_));
    StoredStream& place = places_[part.stream];
    place = writer_.end();
    if (isPacked_) place.plain = plain_;
    return rc;
}

}  // namespace zar
