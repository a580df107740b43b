#include "vm/mover/object_upload.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "backup/sending/data_verbs.h"
#include "backup/sending/stream_packer.h"
#include "base/codes.h"
#include "session/session.h"

namespace zar {
namespace {

constexpr std::size_t blockSize = 1 << 20, mostBlocks = 2;

}  // namespace

// --- Pipe ---

void BytePipe::begin() {
    const std::lock_guard lock(mutex_);
    for (auto& block : blocks_) empty_.push_back(std::move(block));
    blocks_.clear();
    taken_ = 0;
    atEnd_ = headerTaken_ = false;
    rc_ = {};
}

Rc BytePipe::put(ByteView bytes) {
    while (!bytes.empty()) {
        const ByteView some = bytes.first(std::min(bytes.size(), blockSize));
        std::vector<std::uint8_t> block;
        {
            std::unique_lock lock(mutex_);
            changed_.wait(lock, [this] { return rc_.failed() || blocks_.size() < mostBlocks; });
            if (rc_.failed()) return rc_;
            if (!empty_.empty()) {
                block = std::move(empty_.back());
                empty_.pop_back();
            }
        }
        block.assign(some.begin(), some.end());
        {
            const std::lock_guard lock(mutex_);
            blocks_.push_back(std::move(block));
        }
        changed_.notify_all();
        bytes = bytes.subspan(some.size());
    }
    const std::lock_guard lock(mutex_);
    return rc_;
}

bool BytePipe::hasRoom() {
    const std::lock_guard lock(mutex_);
    return blocks_.size() < mostBlocks;
}

void BytePipe::end() {
    {
        const std::lock_guard lock(mutex_);
        atEnd_ = true;
    }
    changed_.notify_all();
}

void BytePipe::giveUp(Rc rc) {
    {
        const std::lock_guard lock(mutex_);
        rc_ = rc;
    }
    changed_.notify_all();
}

// Fills the room, but for the end: all verbs of an object have one size then.
std::size_t BytePipe::take(std::span<std::uint8_t> room) {
    std::size_t count = 0;
    std::unique_lock lock(mutex_);
    while (count < room.size()) {
        changed_.wait(lock, [this] { return atEnd_ || !blocks_.empty(); });
        if (blocks_.empty()) break;
        const ByteView block = ByteView(blocks_.front()).subspan(taken_);
        const std::size_t size = std::min(block.size(), room.size() - count);
        lock.unlock();  // nobody else touches the first block
        std::memcpy(room.data() + count, block.data(), size);
        lock.lock();
        count += size;
        taken_ += size;
        if (size < block.size()) break;
        empty_.push_back(std::move(blocks_.front()));
        blocks_.pop_front();
        taken_ = 0;
        changed_.notify_all();
    }
    return count;
}

Rc BytePipe::read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) {
    // In front of the chunks travels what a file's data has there.
    if (marker.dataHeaderApart && !std::exchange(headerTaken_, true)) {
        if (take(marker.dataHeader) < marker.dataHeader.size()) return rc::readFailed;
        marker.part = sendMarkerState::Part::data;
        marker.bHasData = marker.dataMarker = true;
    }
    count = take(room);
    return count == 0 ? rc::finished : rc::success;
}

// --- Upload ---

ObjectUpload::~ObjectUpload() {
    Sent ignored;
    if (open_) (void)end(ignored);
}

void ObjectUpload::begin(const What& what) {
    what_ = what;
    sent_ = {};
    open_ = true;
    pipe_.begin();
}

Rc ObjectUpload::startPacker() {
    packing_ = true;
    const Rc rc = BeginNamedThread(packer_, u"machine data", [this] {
        result_ = pack();
        if (result_.failed()) pipe_.giveUp(result_);
        return result_;
    });
    if (rc.failed()) packing_ = false;
    return rc;
}

Rc ObjectUpload::put(ByteView bytes) {
    for (; !bytes.empty(); bytes = bytes.subspan(std::min(bytes.size(), blockSize))) {
        if (!packing_ && !pipe_.hasRoom())
            if (const Rc rc = startPacker(); rc.failed()) return rc;
        const ByteView some = bytes.first(std::min(bytes.size(), blockSize));
        sent_.bytes += some.size();
        if (const Rc rc = pipe_.put(some); rc.failed()) return rc;
    }
    return {};
}

Rc ObjectUpload::end(Sent& sent) {
    open_ = false;
    pipe_.end();
    if (std::exchange(packing_, false))
        packer_.join();
    else
        result_ = pack();
    sent = sent_;
    return result_;
}

Rc ObjectUpload::pack() {
    const SessionLock lock(*session_);
    const PackingRules rules =
        packingRulesFor(*session_, false, what_.inChunks && dedup_ ? &dedup_->tiers : nullptr);
    TxnItem item;
    item.attrib.fileSize = what_.size;
    item.dedup = rules.chunks != nullptr;
    item.compress = what_.compress;
    SentVerbs verbs({.session = session_, .confirm = confirm_, .crew = readers_, .dedup = dedup_});
    StreamPacker packer(rules, tools_, item, pipe_, verbs);
    const Rc rc = packer.pack();
    sent_.newBytes = verbs.newBytes();
    sent_.travelled = packer.bytesSent();
    return rc;
}

}  // namespace zar
