#include "backup/sending/read_ahead.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>
#include <utility>

#include "backup/backup_kind.h"
#include "backup/sending/chunk_packer.h"
#include "backup/sending/consumer_dedup.h"
#include "backup/sending/send_decisions.h"
#include "backup/walk/open_databases.h"
#include "base/codes.h"
#include "filedata/attributes/attribute_comparison.h"
#include "object/stubs.h"

namespace zar {
namespace {

constexpr std::uint64_t largestFile = 4 << 20;
constexpr std::size_t filesOfOneJob = 32;
constexpr std::uint64_t mostBytes = 16 << 20, bytesOfOneJob = 256 << 10;

}  // namespace

// --- Data that waits for its turn ---

ReadyData::ReadyData(std::size_t capacity, std::size_t room)
    : DataVerbs(capacity), room_(room), bytes_(std::make_unique_for_overwrite<std::uint8_t[]>(room)) {}

std::unique_ptr<ReadyData> ReadyData::of(const TxnItem& item, const PackingRules& rules,
                                         PackingTools& tools) {
    constexpr std::size_t description = 2048;  // what most objects have besides their data
    const std::size_t read = item.attrib.fileSize + description;
    FileSource source(rules.deltas);
    if (source.open(item).failed() || source.isOther(item) || OpenDatabases::isOne(item, &source))
        return nullptr;
    // What is compressed may grow.
    const std::size_t reserve = std::max<std::size_t>(read / (item.compress ? 2 : 8), 1024);
    std::unique_ptr<ReadyData> data(new ReadyData(rules.verbCapacity, read + reserve));
    if (StreamPacker(rules, tools, item, source, *data, data->counts_).pack().failed()) return nullptr;
    data->subfile_ = source.subfile();
    bool changed = false;
    return source.close(item, changed).ok() && !changed ? std::move(data) : nullptr;
}

Rc ReadyData::getRoom(std::span<std::uint8_t>& room) {
    constexpr std::size_t least = 64;  // for a header, or the last block of a cipher
    const std::size_t used = (verbs_.empty() ? 0 : verbs_.back().end) + filled_;
    room = std::span(bytes_.get(), room_).subspan(used);
    if (room.size() < least) return rc::noMemory;
    room = room.first(std::min(room.size(), capacity_ - filled_));
    return {};
}

Rc ReadyData::SendVerb() {
    if (filled_ == 0) return {};
    const std::size_t begin = verbs_.empty() ? 0 : verbs_.back().end;
    verbs_.push_back({begin + std::exchange(filled_, 0), std::exchange(marker_, {}), chunk_});
    return {};
}

Rc ReadyData::sendMarker(sendMarkerState& marker) {
    marker_ = marker;
    chunk_ = noChunk;
    marker.metadataMarker = marker.dataMarker = false;
    return {};
}

Rc ReadyData::findChunks(std::span<const ChunkId> chunks) {
    chunks_.insert(chunks_.end(), chunks.begin(), chunks.end());
    return {};
}

Rc ReadyData::sendChunk(std::size_t, const ChunkId&, bool compressed) {
    chunk_ = compressed_.size();
    compressed_.push_back(compressed);
    return {};
}

Rc ReadyData::endChunks(ByteView digest) {
    digest_.emplace(digest.begin(), digest.end());
    return {};
}

Rc ReadyData::sendBy(DataVerbs& verbs) {
    if (!chunks_.empty()) {
        verbs.setFound(std::move(found_));
        if (const Rc rc = verbs.findChunks(chunks_); rc.failed()) return rc;
    }
    const std::uint8_t* begin = bytes_.get();
    std::size_t chunk = noChunk;
    for (const Verb& verb : verbs_) {
        const std::span<const std::uint8_t> bytes(begin, bytes_.get() + verb.end);
        begin += bytes.size();
        if (std::exchange(chunk, verb.chunk) != verb.chunk && chunk != noChunk)
            if (const Rc rc = verbs.sendChunk(chunk, chunks_[chunk], compressed_[chunk]); rc.failed())
                return rc;
        if (chunk != noChunk && !verbs.wants(chunk)) continue;
        sendMarkerState marker = verb.marker;
        if (const Rc rc = verbs.sendMarker(marker); rc.failed()) return rc;
        std::span<std::uint8_t> room;
        if (const Rc rc = verbs.getRoom(room); rc.failed()) return rc;
        std::memcpy(room.data(), bytes.data(), bytes.size());
        verbs.add(bytes.size());
        if (const Rc rc = verbs.SendVerb(); rc.failed()) return rc;
    }
    return digest_ ? verbs.endChunks(*digest_) : rc::success;
}

// --- A large file ---

BegunFile::BegunFile(const TxnItem& item, ToolBox::Lease tools)
    : read_(item.attrib), tools_(std::move(tools)) {}

std::unique_ptr<BegunFile> BegunFile::of(const TxnItem& item, const PackingRules& rules, ToolBox::Lease tools,
                                         Crew& crew) {
    std::unique_ptr<BegunFile> file(new BegunFile(item, std::move(tools)));
    if (file->source_.open(item).failed() || file->source_.isOther(item)) return nullptr;
    file->reader_.emplace(rules, *file->tools_, item, file->source_, &crew).readAhead();
    return file;
}

bool BegunFile::isStill(const TxnItem& item) const {
    return fioIsStill(read_, item.attrib);
}

Rc BegunFile::sendBy(DataVerbs& verbs, TxnItem& item) {
    const Rc rc = ChunkPacker(*tools_, item, *reader_, verbs, item.bytes).pack();
    reader_.reset();  // after a failure its crew may still read, and the source is closed next
    return rc;
}

// --- Who reads what, and when ---

ReadAhead::ReadAhead(Crew& crew, ToolBox& tools, const PackingRules& rules, BackupKind& kind,
                     ConsumerDedup* dedup, std::span<const TxnItem> items, std::size_t mostFiles)
    : crew_(crew),
      tools_(tools),
      rules_(rules),
      kind_(kind),
      dedup_(dedup),
      items_(items),
      mostFiles_(mostFiles) {}

ReadAhead::~ReadAhead() {
    stopped_ = true;
    crew_.wait();
}

DataAhead ReadAhead::take(const TxnItem& item) {
    const auto index = static_cast<std::size_t>(&item - items_.data());
    DataAhead ahead{takeReady(item, index)};
    ahead.waitsForOther = ahead.ready && ahead.ready->waitsForOther();
    if (nextLarge_ == index) ahead.begun = std::move(begun_);
    beginLarge(index + 1);
    return ahead;
}

// While one is sent, the next one's first blocks are read.
void ReadAhead::beginLarge(std::size_t index) {
    if (index <= nextLarge_) return;
    begun_ = nullptr;
    const auto isLarge = [this](const TxnItem& item) {
        return item.attrib.fileSize > largestFile && travelsInChunks(item, rules_) && isOfKind(item);
    };
    nextLarge_ = index;
    while (nextLarge_ < items_.size() && !isLarge(items_[nextLarge_])) ++nextLarge_;
    if (nextLarge_ == items_.size()) return;
    const TxnItem& item = items_[nextLarge_];
    begun_ = BegunFile::of(item, rules_, tools_.borrow(), crew_);
}

std::unique_ptr<ReadyData> ReadAhead::takeReady(const TxnItem& item, std::size_t index) {
    while (!underWay_.empty() && underWay_.front().index < index) static_cast<void>(takeFirst());
    readOn(index + 1);
    if (underWay_.empty() || underWay_.front().index != index) return nullptr;
    std::unique_ptr<ReadyData> data = takeFirst();
    if (dedup_ && data && (!data->isFound() || data->waitsForOther())) findChunks(item, *data);
    return data;
}

// The server is asked about all files that are read by now: none waits for an answer of its own.
void ReadAhead::findChunks(const TxnItem& item, ReadyData& data) {
    const std::u16string_view storagePool = storagePoolOf(item);
    std::vector<ReadyData*> asked = {&data};
    for (Reading& reading : underWay_)
        if (reading.done && reading.data && !reading.data->isFound() &&
            storagePoolOf(items_[reading.index]) == storagePool)
            asked.push_back(reading.data.get());
    std::vector<ChunkId> chunks;
    for (const ReadyData* const one : asked)
        chunks.insert(chunks.end(), one->chunks().begin(), one->chunks().end());
    std::vector<Dedup::Found> found;
    if (dedup_->find(storagePool, chunks, found, true).failed())
        return;  // it fails again, and is told, at its turn
    auto next = found.begin();
    for (ReadyData* const one : asked) {
        const auto end = next + static_cast<std::ptrdiff_t>(one->chunks().size());
        one->setFound({next, end});
        next = end;
    }
}

std::unique_ptr<ReadyData> ReadAhead::takeFirst() {
    Reading& reading = underWay_.front();
    finish(reading);
    std::unique_ptr<ReadyData> data = std::move(reading.data);
    bytes_ -= items_[reading.index].attrib.fileSize;
    underWay_.pop_front();
    return data;
}

bool ReadAhead::isReadAhead(const TxnItem& item) const {
    return item.attrib.fileSize <= largestFile && isOfKind(item);
}

bool ReadAhead::isOfKind(const TxnItem& item) const {
    using enum AddCode;
    static constexpr std::array kinds = {
        backupFile,           backupDirectory,  backupLink,  archiveFile,
        archiveFileAndDelete, archiveDirectory, archiveLink, archiveLinkAndDelete,
    };
    return std::ranges::find(kinds, item.kind) != kinds.end() && !psIsParvexStubFile(item.attrib) &&
           item.state.isOpen() && fioCalcStreamSize(item.attrib) > 0 && !kind_.sourceOf(item);
}

// Keeps the crew busy with the files from `index` on.
void ReadAhead::readOn(std::size_t index) {
    next_ = std::max(next_, index);
    while (next_ < items_.size() && underWay_.size() + filesOfOneJob <= mostFiles_ && bytes_ < mostBytes) {
        std::array<Reading*, filesOfOneJob> job;
        std::size_t files = 0;
        const std::uint64_t enough = bytes_ + bytesOfOneJob;
        for (; next_ < items_.size() && files < filesOfOneJob && bytes_ < enough; ++next_) {
            if (!isReadAhead(items_[next_])) continue;
            bytes_ += items_[next_].attrib.fileSize;
            underWay_.emplace_back().index = next_;
            job[files++] = &underWay_.back();
        }
        if (files > 0) begin({job.data(), files});
    }
}

void ReadAhead::begin(std::span<Reading* const> readings) {
    crew_.run([this, job = std::vector(readings.begin(), readings.end())]() noexcept {
        for (Reading* reading : job) {
            if (!stopped_) reading->data = read(items_[reading->index]);
            reading->done = true;
            reading->done.notify_one();
        }
    });
}

std::unique_ptr<ReadyData> ReadAhead::read(const TxnItem& item) const try {
    const ToolBox::Lease tools = tools_.borrow();
    return ReadyData::of(item, rules_, *tools);
} catch (const std::bad_alloc&) {
    return nullptr;  // sending it at its turn takes less
}

void ReadAhead::finish(Reading& reading) {
    while (!reading.done && crew_.lendHand()) {
    }
    reading.done.wait(false);
}

}  // namespace zar
