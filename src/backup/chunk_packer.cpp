#include "backup/chunk_packer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "filedata/fio.h"
#include "reduction/lzw.h"

namespace zar {
namespace {

constexpr std::size_t smallestCompressed = 1025;

constexpr std::size_t leastRoom = 64;  // for a read

// As many chunks as one job digests.
constexpr std::size_t bytesOfOneJob = 1 << 20;

void makeDigest(ByteView bytes, ChunkId& chunk) {
    Digest sha1(DigestType::sha1);
    chunk.size = static_cast<std::uint32_t>(bytes.size());
    (void)sha1.DigestInit();
    (void)sha1.DigestData(bytes);
    (void)sha1.DigestFinal(chunk.digest);
}

}  // namespace

ChunkPacker::ChunkPacker(const PackingRules& rules, PackingTools& tools, const TxnItem& item,
                         ObjectSource& source, DataVerbs& verbs)
    : rules_(rules),
      tools_(tools),
      item_(item),
      source_(source),
      verbs_(verbs),
      sizes_(rules.chunks->of(item.attrib.fileSize)),
      crew_(verbs.helpers()),
      marker_(rules.marker),
      wholeJob_(crew_) {
    marker_.dataHeaderApart = true;
    const std::size_t most = std::max<std::size_t>(std::size_t{4} * sizes_.maximum, 4 << 20);
    areaSize_ =
        static_cast<std::size_t>(std::clamp<std::uint64_t>(fioCalcStreamSize(item.attrib) + 1, 4096, most));
}

Rc ChunkPacker::pack() {
    if (const Rc rc = whole_.DigestInit(); rc.failed()) return rc;
    std::span<std::uint8_t> area = nextArea();
    std::size_t filled = 0;
    bool begun = false, inData = false;
    while (true) {
        std::size_t count = 0;
        const Rc rc = source_.read(area.subspan(filled), count, marker_);
        if (rc == rc::finished) break;
        if (rc.failed()) return rc;
        if (const Rc wanted = verbs_.goOn(count); wanted.failed()) return wanted;
        bytesRead_ += count;
        if (!std::exchange(begun, true) || marker_.metadataMarker || marker_.dataMarker) {
            if (filled != 0) {  // of the part before
                if (const Rc put = putLastChunks(area.first(filled)); put.failed()) return put;
                std::memmove(area.data(), area.data() + filled, count);
                filled = 0;
            }
            inData = marker_.part == sendMarkerState::Part::data;
            if (const Rc told = beginPart(); told.failed()) return told;
        }
        if (!inData) {
            if (const Rc put = this->put(area.first(count)); put.failed()) return put;
            continue;
        }
        filled += count;
        if (area.size() - filled >= leastRoom) continue;
        std::size_t rest = 0;
        if (const Rc put = putChunks(area.first(filled), false, rest); put.failed()) return put;
        if (rest == filled) {  // the object is larger than it was said to be
            if (const Rc put = putLastChunks(area.first(filled)); put.failed()) return put;
            rest = 0;
        }
        const std::span<std::uint8_t> next = nextArea();
        std::memcpy(next.data(), area.data() + filled - rest, rest);
        area = next;
        filled = rest;
    }
    if (const Rc rc = putLastChunks(area.first(filled)); rc.failed()) return rc;
    if (!hasData_) return {};
    Md5Value digest;
    if (const Rc rc = whole_.DigestFinal(digest); rc.failed()) return rc;
    return verbs_.endChunks(digest);
}

// The header travels by itself. That of chunks has the one of the data behind it, so that equal
// files have equal chunks.
Rc ChunkPacker::beginPart() {
    const bool inData = marker_.part == sendMarkerState::Part::data;
    hasData_ |= inData;
    std::span<std::uint8_t> room;
    if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
    putDataHeader(room, false, nullptr, inData);
    verbs_.add(dataHeaderSize);
    if (inData) {
        std::ranges::copy(marker_.dataHeader, room.begin() + dataHeaderSize);
        verbs_.add(marker_.dataHeader.size());
    }
    if (const Rc rc = verbs_.sendMarker(marker_); rc.failed()) return rc;
    return verbs_.SendVerb();
}

Rc ChunkPacker::put(ByteView bytes) {
    bytesSent_ += bytes.size();
    while (!bytes.empty()) {
        std::span<std::uint8_t> room;
        if (const Rc rc = verbs_.getRoom(room); rc.failed()) return rc;
        const ByteView some = bytes.first(std::min(bytes.size(), room.size()));
        std::ranges::copy(some, room.begin());
        verbs_.add(some.size());
        bytes = bytes.subspan(some.size());
        if (const Rc rc = verbs_.SendVerb(); rc.failed()) return rc;
    }
    return {};
}

// --- Chunks ---

Rc ChunkPacker::putLastChunks(ByteView data) {
    std::size_t rest = 0;
    const Rc rc = putChunks(data, true, rest);
    wholeJob_.wait();
    return rc;
}

Rc ChunkPacker::putChunks(ByteView data, bool isLast, std::size_t& rest) {
    std::vector<ByteView> bytes;
    ByteView left = data;
    while (!left.empty()) {
        std::size_t size = RabinLocateFP(left, sizes_);
        if (size == 0 && !isLast) break;
        if (size == 0) size = left.size();
        bytes.push_back(left.first(size));
        left = left.subspan(size);
    }
    rest = left.size();
    if (bytes.empty()) return {};
    digestChunks(bytes);
    wholeJob_.wait();  // of the bytes before
    wholeJob_.run([this, all = data.first(data.size() - rest)] { (void)whole_.DigestData(all); });
    if (const Rc rc = verbs_.findChunks(chunks_); rc.failed()) return rc;
    for (std::size_t i = 0; i < bytes.size(); ++i)
        if (const Rc rc = putChunk(i, bytes[i]); rc.failed()) return rc;
    return {};
}

// Compressed where that makes it smaller.
Rc ChunkPacker::putChunk(std::size_t index, ByteView bytes) {
    const ChunkId& chunk = chunks_[index];
    if (!verbs_.wants(index)) return verbs_.sendChunk(index, chunk, false);
    if (item_.compress && bytes.size() >= smallestCompressed) {
        std::span<std::uint8_t> room = tools_.outputArea(bytes.size()).first(bytes.size());
        const std::span<std::uint8_t> all = room;
        cmCompressObj& compressor = tools_.compressor();
        compressor.init();
        ByteView input = bytes, noMore;
        CmStatus status = compressor.process(input, room);
        if (status == CmStatus::needInput) status = compressor.process(noMore, room);
        if (status == CmStatus::finished) {
            if (const Rc rc = verbs_.sendChunk(index, chunk, true); rc.failed()) return rc;
            return put(all.first(all.size() - room.size()));
        }
    }
    if (const Rc rc = verbs_.sendChunk(index, chunk, false); rc.failed()) return rc;
    return put(bytes);
}

// --- Digests ---

void ChunkPacker::digestChunks(std::span<const ByteView> chunks) {
    chunks_.resize(chunks.size());
    JobsOfCrew jobs(crew_);
    std::size_t begin = 0, bytes = 0;
    for (std::size_t i = 0; i < chunks.size(); ++i) {
        bytes += chunks[i].size();
        if (bytes < bytesOfOneJob && i + 1 < chunks.size()) continue;
        jobs.run([this, chunks, begin, end = i + 1] {
            for (std::size_t at = begin; at < end; ++at) makeDigest(chunks[at], chunks_[at]);
        });
        begin = i + 1;
        bytes = 0;
    }
}

void JobsOfCrew::run(Crew::Job job) {
    if (!crew_) return job();
    ++open_;
    crew_->run([this, job = std::move(job)] {
        job();
        if (--open_ == 0) open_.notify_all();
    });
}

void JobsOfCrew::wait() {
    std::uint32_t open = 0;
    while ((open = open_) != 0)
        if (!crew_->lendHand()) open_.wait(open);
}

std::span<std::uint8_t> ChunkPacker::nextArea() {
    area_ = 1 - area_;
    if (!areas_[area_]) areas_[area_] = std::make_unique_for_overwrite<std::uint8_t[]>(areaSize_);
    return {areas_[area_].get(), areaSize_};
}

}  // namespace zar
