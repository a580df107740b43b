/*
 * Carries the bytes that an owner brings piece by piece to the packing code, which reads them as a
 * source. Up to 1 MB is copied and packed on the owner's thread in end(); the first piece beyond
 * that starts a packer thread, and from then on put() lends its bytes and waits until they are
 * taken. The pipe's mutex and condition variable order the two threads, and an error of the packer
 * comes back through the pipe to the waiting owner. Calls go begin(), put() as often as needed,
 * then end().
 */
#include "vm/mover/object_upload.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <utility>

#include "backup/sending/data_verbs.h"
#include "backup/sending/stream_packer.h"
#include "base/codes.h"
#include "session/session.h"

namespace zar {

// --- Pipe ---

void BytePipe::begin() {
    const std::lock_guard lock(mutex_);
    kept_.clear();
    left_ = {};
    atEnd_ = headerTaken_ = false;
    rc_ = {};
}

bool BytePipe::keep(ByteView bytes) {
    constexpr std::size_t most = 1 << 20;
    if (kept_.size() + bytes.size() > most) return false;
    kept_.insert(kept_.end(), bytes.begin(), bytes.end());
    // Set anew after each insertion, because that may move the bytes.
    left_ = kept_;
    return true;
}

Rc BytePipe::lend(ByteView bytes) {
    const auto allIsTaken = [this] { return rc_.failed() || left_.empty(); };
    std::unique_lock lock(mutex_);
    changed_.wait(lock, allIsTaken);
    left_ = bytes;
    changed_.notify_all();
    // The first wait lets earlier bytes go, kept ones included. This one holds the caller until
    // its own are taken, after which it may reuse them.
    changed_.wait(lock, allIsTaken);
    return rc_;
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
        changed_.wait(lock, [this] { return atEnd_ || !left_.empty(); });
        // Still empty after the wait means the end, so the count stays short or 0.
        if (left_.empty()) break;
        const ByteView some = left_.first(std::min(left_.size(), room.size() - count));
        lock.unlock();  // they stay until all are taken
        std::memcpy(room.data() + count, some.data(), some.size());
        lock.lock();
        count += some.size();
        left_ = left_.subspan(some.size());
        if (left_.empty()) changed_.notify_all();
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
    // The packer thread uses the members of this object, so it has to be joined before they go.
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
    sent_.bytes += bytes.size();
    if (!packing_) {
        // What keep() turns down is not in the pipe, so the same bytes are lent below once the
        // packer runs.
        if (pipe_.keep(bytes)) return {};
        if (const Rc rc = startPacker(); rc.failed()) return rc;
    }
    return pipe_.lend(bytes);
}

Rc ObjectUpload::end(Sent& sent) {
    open_ = false;
    // This comes before the join, as the packer would otherwise wait for more bytes and never
    // finish. Its result and counts are read after the join.
    pipe_.end();
    if (std::exchange(packing_, false))
        packer_.join();
    else
        result_ = pack();
    sent = sent_;
    return result_;
}

// Whoever has the bytes waits for the packer, and hears of its lack of memory from nobody else.
Rc ObjectUpload::pack() try {
    const SessionLock lock(*session_);
    const PackingRules rules =
        packingRulesFor(*session_, false, what_.inChunks && dedup_ ? &dedup_->tiers : nullptr);
    TxnItem item;
    item.attrib.fileSize = what_.size;
    item.dedup = rules.chunks != nullptr;
    item.compress = what_.compress;
    SentVerbs verbs({.session = session_, .confirm = confirm_, .crew = readers_, .dedup = dedup_});
    const Rc rc = StreamPacker(rules, tools_, item, pipe_, verbs, item.bytes).pack();
    sent_.newBytes = verbs.newBytes();
    sent_.travelled = item.bytes.sent;
    return rc;
} catch (const std::bad_alloc&) {
    return rc::noMemory;
}

}  // namespace zar
