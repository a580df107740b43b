/*
 * Runs three jobs over a ring of blocks: one reads and cuts, one makes the digests of the chunks,
 * one the MD5 of all data. Each counts its blocks, and these counters, under mutex_, tell who may
 * go on: next() hands out what is digested, and an area is filled again only once its block is
 * both released and summed. goOn() starts each idle job that has work, on the crew or, without
 * one, on the calling thread. The work itself is done without the lock, so a counter moves only
 * after it.
 */
#include "backup/sending/chunk_reader.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <new>
#include <utility>

#include "base/codes.h"
#include "base/trace/instrumentation.h"

namespace zar {
namespace {

constexpr std::size_t leastRoom = 64;  // for a read
constexpr std::size_t smallestBlock = 2 << 20, mostBlocks = 4;
constexpr std::size_t mostUnsummed = 64 << 10;

}  // namespace

ChunkReader::ChunkReader(const PackingRules& rules, PackingTools& tools, const TxnItem& item,
                         ObjectSource& source, Crew* crew)
    : source_(source),
      tools_(tools),
      sizes_(travelsInChunks(item, rules) ? &rules.chunks->of(item.attrib.fileSize) : nullptr),
      digestType_(rules.chunks ? rules.chunks->digest : DigestType::sha256),
      crew_(crew),
      marker_(rules.marker),
      serverSums_(rules.serverSums),
      rc_(md5_.DigestInit()) {
    marker_.dataHeaderApart = true;
    const std::size_t blockSize =
        std::max<std::size_t>(smallestBlock, cuts() ? std::size_t{2} * sizes_->maximum : 0);
    // With leastRoom added, the read that finds the end still has room: a stream of 10000 bytes
    // gets an area of 10064. The upper bound is 2 MiB or two of the largest chunks, whichever is
    // more.
    const std::uint64_t streamSize = fioCalcStreamSize(item.attrib) + leastRoom;
    areaSize_ = static_cast<std::size_t>(std::clamp<std::uint64_t>(streamSize, 4096, blockSize));
    blocks_.resize(crew ? mostBlocks : 1);
}

ChunkReader::~ChunkReader() {
    Lock lock(mutex_);
    stopped_ = true;
    // The jobs use members of this object, so none may still run when it goes; stopped_ makes them
    // quit after the block in hand.
    waitUntil(lock, [this] { return !filling_ && !digesting_.isUnderWay && !summing_.isUnderWay; });
}

std::uint64_t ChunkReader::Block::sizeOfPart() const {
    constexpr std::size_t inFront = 2;
    return ByteReader(ByteView(marker.dataHeader).subspan(inFront)).u64();
}

// --- Its owner ---

Rc ChunkReader::next(const Block*& block) {
    block = nullptr;
    Lock lock(mutex_);
    const std::uint64_t& ready = digesting_.blocks;
    waitUntil(lock, [&] { return ready > released_ || (atEnd_ && ready == filled_); });
    // Blocks filled before a failed read still come out first, and rc_ follows behind the last
    // one. A failed digest is told at once.
    if (ready == released_ || digesting_.hasFailed) return rc_;
    block = &blocks_[released_ % blocks_.size()];
    return {};
}

void ChunkReader::release() {
    Lock lock(mutex_);
    ++released_;
    if (crew_) goOn(lock);
}

void ChunkReader::readAhead() {
    Lock lock(mutex_);
    goOn(lock);
}

Rc ChunkReader::finish(std::optional<Md5Value>& digest) {
    Lock lock(mutex_);
    waitUntil(lock, [this] { return summing_.blocks == filled_ && !summing_.isUnderWay; });
    digest.reset();
    return rc_.failed() || !unsummed_.empty() ? rc_ : md5_.DigestFinal(digest.emplace());
}

// The crew does this better than who has to send; but its threads may have ended.
void ChunkReader::waitUntil(Lock& lock, auto&& done) {
    constexpr auto patience = std::chrono::milliseconds(50);
    while (true) {
        // Taken before goOn(), which gives up the lock: a change made meanwhile then ends the wait
        // at once instead of after 50 ms.
        const std::uint64_t seen = changes_;
        goOn(lock);
        if (done()) return;
        if (changed_.wait_for(lock, patience, [&] { return changes_ != seen; })) continue;
        lock.unlock();
        if (crew_) crew_->lendHand();
        lock.lock();
    }
}

void ChunkReader::goOn(Lock& lock) {
    if (stopped_) return;
    if (!filling_ && !atEnd_ && hasRoom()) {
        // Set before run() unlocks, or a second thread could start the same job.
        filling_ = true;
        run(lock, [this]() noexcept { fillBlocks(); });
    }
    for (Job* const job : {&digesting_, &summing_}) {
        if (job->isUnderWay || job->blocks == filled_) continue;
        job->isUnderWay = true;
        run(lock, [this, job]() noexcept { doBlocks(*job); });
    }
}

void ChunkReader::run(Lock& lock, auto work) {
    lock.unlock();
    if (crew_)
        crew_->run(work);
    else
        work();
    lock.lock();
}

void ChunkReader::changed() {
    ++changes_;
    changed_.notify_all();
}

// --- Jobs: each ends when it would have to wait ---

void ChunkReader::fillBlocks() {
    Lock lock(mutex_);
    while (!stopped_ && !atEnd_ && hasRoom()) {
        const auto index = static_cast<std::size_t>(filled_ % blocks_.size());
        lock.unlock();
        const Rc rc = fill(index);
        lock.lock();
        // rc::finished counts as failed too; it ends the reading but is not kept in rc_.
        atEnd_ = rc.failed();
        if (rc.ok())
            ++filled_;
        else if (rc != rc::finished)
            rc_ = rc;
        changed();
        if (crew_) goOn(lock);
    }
    // Cleared under the same lock as the test that ended the loop, so whoever frees a block later
    // finds the job idle and goOn() starts it again.
    filling_ = false;
    changed();
}

void ChunkReader::doBlocks(Job& job) {
    Lock lock(mutex_);
    while (!stopped_ && job.blocks < filled_) {
        Block& block = blocks_[job.blocks % blocks_.size()];
        lock.unlock();
        const Rc rc = (this->*job.work)(block);
        lock.lock();
        if (rc.failed()) {
            rc_ = rc;
            job.hasFailed = true;
        }
        // Counted even after a failure, or those who wait for this counter would never wake to see
        // rc_.
        ++job.blocks;
        changed();
        if (crew_) goOn(lock);
    }
    job.isUnderWay = false;
    changed();
}

Rc ChunkReader::digest(Block& block) {
    const InstrInterval timed(InstrCategory::dedupDigest);
    const InstrInterval asApi(InstrCategory::apiDedupDigest);
    ByteView left = block.bytes;
    for (ChunkId& chunk : block.chunks) {
        chunk.type = digestType_;
        Rc rc = hash_.begin(chunk.type);
        if (rc.ok()) rc = hash_.add(left.first(chunk.size));
        if (rc.ok()) rc = hash_.end(chunk.digest);
        if (rc.failed()) return rc;
        left = left.subspan(chunk.size);
    }
    return {};
}

// It takes three times as long as the digests of the chunks. Most files are small, and one chunk: their
// digest is the server's to make.
Rc ChunkReader::sum(Block& block) {
    if (block.chunks.empty()) return {};
    // Only the first block with chunks can be held back. It is copied because its area is used
    // again. If more data follows, the copy is summed ahead of it, which keeps the order; if not,
    // finish() finds it and gives no digest.
    if (std::exchange(serverSums_, false) && block.chunks.size() == 1 && block.bytes.size() <= mostUnsummed) {
        unsummed_.assign(block.bytes.begin(), block.bytes.end());
        return {};
    }
    const Rc rc = unsummed_.empty() ? Rc() : md5_.DigestData(unsummed_);
    unsummed_.clear();
    return rc.ok() ? md5_.DigestData(block.bytes) : rc;
}

// --- Blocks ---

Rc ChunkReader::fill(std::size_t index) try {
    const std::span<std::uint8_t> area = tools_.blockArea(index, areaSize_);
    Block& block = blocks_[index];
    block.chunks.clear();
    block.bytesRead = 0;
    block.beginsPart = false;
    std::size_t size = 0;
    bool isWhole = false;
    if (const Rc rc = read(block, area, size, isWhole); rc.failed()) return rc;
    cut(block, area.first(size), isWhole);
    return {};
} catch (const std::bad_alloc&) {
    // The jobs run as noexcept, so an exception that left here would end the process.
    return rc::noMemory;
}

// Data until the area is full, and of anything else what comes at once. No block has bytes of two
// parts. `isWhole`: no chunk goes on behind it.
Rc ChunkReader::read(Block& block, std::span<std::uint8_t> area, std::size_t& size, bool& isWhole) {
    // carried_ points into the area of the block before, which is this very one when there is no
    // crew: hence memmove.
    if (!carried_.empty()) std::memmove(area.data(), carried_.data(), carried_.size());
    size = std::exchange(carried_, {}).size();
    if (partBegins_) beginPart(block);
    while (!sourceEnded_ && (size == 0 || inData_) && area.size() - size >= leastRoom) {
        std::size_t count = 0;
        const Rc rc = source_.read(area.subspan(size), count, marker_);
        sourceEnded_ = rc == rc::finished;
        if (sourceEnded_) break;
        if (rc.failed()) return rc;
        block.bytesRead += count;
        partBegins_ = !std::exchange(begun_, true) || marker_.metadataMarker || marker_.dataMarker;
        // The block is taken, by bytes or by a hole, which begins a part though size stays 0. What
        // was just read waits for the next block.
        if (partBegins_ && (size > 0 || block.beginsPart)) {
            carried_ = area.subspan(size, count);
            break;
        }
        if (partBegins_) beginPart(block);
        size += count;
    }
    isWhole = sourceEnded_ || partBegins_;
    // A hole at the very end has no bytes either, but still has to go out as a block.
    return size == 0 && sourceEnded_ && !block.beginsPart ? rc::finished : rc::success;
}

void ChunkReader::beginPart(Block& block) {
    partBegins_ = false;
    block.beginsPart = true;
    block.marker = marker_;
    marker_.metadataMarker = marker_.dataMarker = false;
    inData_ = marker_.part == sendMarkerState::Part::data;
}

void ChunkReader::cut(Block& block, ByteView bytes, bool isWhole) {
    const InstrInterval timed(InstrCategory::dedupFingerprint);
    const InstrInterval asApi(InstrCategory::apiDedupFingerprint);
    // Where a part is one chunk, servers leave out its size, and only in the first part they put it back.
    const std::uint64_t tooLarge = behindHole_ ? block.sizeOfPart() : 0;
    ByteView left = bytes;
    while (cuts() && inData_ && !left.empty()) {
        std::size_t size = RabinLocateFP(left, *sizes_);
        // No boundary was found, and more data may follow: the rest is carried into the next
        // block. Of 2000000 bytes with boundaries at 900000 and 1700000, the last 300000 wait. A
        // block without any boundary becomes one chunk, since carrying all of it would get
        // nowhere.
        if (size == 0 && !isWhole && left.size() < bytes.size()) break;
        if (size == 0) size = left.size();
        if (size == tooLarge) size /= 2;
        block.chunks.push_back({{}, static_cast<std::uint32_t>(size)});
        left = left.subspan(size);
    }
    if (!cuts() || !inData_) left = {};
    block.bytes = bytes.first(bytes.size() - left.size());
    // Where read() has already put the start of the next part into carried_, isWhole is true and
    // nothing is left here, so neither overwrites the other.
    if (!left.empty()) carried_ = left;
    behindHole_ = block.isHole();
}

}  // namespace zar
