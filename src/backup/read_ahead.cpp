#include "backup/read_ahead.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "backup/object_source.h"
#include "filedata/object_access.h"

namespace zar {
namespace {

constexpr std::uint64_t smallFile = 65536;
constexpr std::size_t mostUnderWay = 64;  // 4 MB at most
constexpr std::size_t filesOfOneJob = 8;

}  // namespace

std::unique_ptr<ReadyData> ReadyData::of(const TxnItem& item, sendMarkerState marker) {
    constexpr std::size_t description = 2048;  // what most objects have besides their data
    ObjectSource source;
    if (source.open(item).failed()) return nullptr;
    auto data = std::make_unique<ReadyData>();
    std::size_t filled = 0;
    data->bytes_.resize(item.attrib.fileSize + description);
    while (true) {
        std::size_t count = 0;
        const Rc rc = source.read(std::span(data->bytes_).subspan(filled), count, marker);
        if (rc == rc::finished) break;
        if (rc.failed() || count == 0) return nullptr;  // more than there was room for
        filled += count;
        data->pieces_.push_back({filled, marker});
        marker.metadataMarker = marker.dataMarker = false;
    }
    bool changed = false;
    return source.close(item, changed).ok() && !changed ? std::move(data) : nullptr;
}

Rc ReadyData::read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) {
    count = 0;
    if (piece_ == pieces_.size()) return rc::finished;
    const Piece& piece = pieces_[piece_];
    if (position_ == (piece_ == 0 ? 0 : pieces_[piece_ - 1].end)) marker = piece.marker;
    count = std::min(room.size(), piece.end - position_);
    std::memcpy(room.data(), bytes_.data() + position_, count);
    position_ += count;
    if (position_ == piece.end) ++piece_;
    return {};
}

ReadAhead::ReadAhead(Crew& crew, std::span<const TxnItem> items, sendMarkerState marker)
    : crew_(crew), items_(items), marker_(marker) {}

ReadAhead::~ReadAhead() {
    stopped_ = true;
    crew_.wait();
}

std::unique_ptr<ReadyData> ReadAhead::take(const TxnItem& item) {
    const auto index = static_cast<std::size_t>(&item - items_.data());
    while (!underWay_.empty() && underWay_.front().index < index) {
        finish(underWay_.front());
        underWay_.pop_front();
    }
    readOn(index + 1);
    if (underWay_.empty() || underWay_.front().index != index) return nullptr;
    finish(underWay_.front());
    std::unique_ptr<ReadyData> data = std::move(underWay_.front().data);
    underWay_.pop_front();
    return data;
}

// Files whose other names are looked for when they are sent, and large ones, wait for their turn.
bool ReadAhead::isReadAhead(const TxnItem& item) const {
    using enum AddCode;
    const bool ofKind = item.kind == backupFile || item.kind == backupDirectory || item.kind == backupLink;
    return ofKind && item.state.isOpen() && item.attrib.fileSize <= smallFile &&
           item.attrib.dep.hardLinksHash == 0 && fioCalcStreamSize(item.attrib) > 0;
}

// Keeps the crew busy with the files from `index` on.
void ReadAhead::readOn(std::size_t index) {
    next_ = std::max(next_, index);
    while (next_ < items_.size() && underWay_.size() + filesOfOneJob <= mostUnderWay) {
        std::array<Reading*, filesOfOneJob> job;
        std::size_t files = 0;
        for (; next_ < items_.size() && files < filesOfOneJob; ++next_) {
            if (!isReadAhead(items_[next_])) continue;
            underWay_.emplace_back().index = next_;
            job[files++] = &underWay_.back();
        }
        if (files > 0) begin({job.data(), files});
    }
}

void ReadAhead::begin(std::span<Reading* const> readings) {
    crew_.run([this, job = std::vector(readings.begin(), readings.end())] {
        for (Reading* reading : job) {
            if (!stopped_) reading->data = ReadyData::of(items_[reading->index], marker_);
            reading->done = true;
            reading->done.notify_one();
        }
    });
}

void ReadAhead::finish(Reading& reading) {
    while (!reading.done && crew_.lendHand()) {
    }
    reading.done.wait(false);
}

}  // namespace zar
