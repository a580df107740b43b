/*
 * Writes small complete objects on other threads while the caller goes on receiving. give()
 * gathers neighbours with the same destination directory into groups, sendLast() hands a whole
 * group to the crew, and take() returns the objects group by group in the order given, each with
 * its result. Links are set aside and come back unwritten after all groups. Only Group::written is
 * shared between threads; the counters and lists belong to the caller of give() and take().
 */
#include "restore/writing/write_behind.h"

#include <functional>
#include <new>

#include "base/codes.h"
#include "base/trace/trace.h"
#include "platform/files/files.h"
#include "restore/codes.h"
#include "restore/writing/object_questions.h"

namespace zar {
namespace {

constexpr std::size_t mostBytes = 32 << 20;  // in memory
constexpr std::size_t groupBytes = 1 << 20, groupSize = 128;

// Nobody is asked anything here: a failure stays in object.rc for whoever takes the object back.
void write(WholeObject& object, cmExpandObj& expander, std::span<std::uint8_t> room) {
    FilePlace place;
    object.rc = place.open(*object.entry, openModeFor(object.replace));
    if (object.rc.ok())
        object.rc = object.copy ? object.copy(place) : object.stream.writeTo(place, expander, room);
    if (object.rc.ok()) object.rc = place.close(object.stands);
    if (object.stands) object.stream = {};  // the next ones take its memory, while it is still at hand
}

Rc expandTo(auto&& take, ByteView packed, cmExpandObj& expander, std::span<std::uint8_t> room) {
    expander.init();
    CmStatus status = CmStatus::needInput;
    while (status != CmStatus::finished) {
        std::span<std::uint8_t> left = room;
        if (const Rc rc = expander.process(packed, left, status); rc.failed()) return rc;
        // `left` is what process() did not fill. With a room of 65536 and 536 left, the first
        // 65000 bytes are passed on, and the next round uses the room again from its start.
        if (const Rc rc = take(room.first(room.size() - left.size())); rc.failed()) return rc;
    }
    return {};
}

// Those for which there is no memory come back as they are.
void writeAll(std::span<WholeObject> objects) try {
    cmExpandObj expander;
    std::vector<std::uint8_t> room(1 << 16);
    for (WholeObject& object : objects) write(object, expander, room);
} catch (const std::bad_alloc&) {
}

}  // namespace

std::size_t KeptStream::size() const {
    std::size_t size = 0;
    // Counts the bytes as they are held, so compressed parts count with their packed size.
    for (const Part& part : parts) size += part.bytes.size();
    return size;
}

Rc KeptStream::writeTo(ObjectPlace& place, cmExpandObj& expander, std::span<std::uint8_t> room) const {
    Digest ofChunks(DigestType::md5);
    if (digest)
        if (const Rc rc = ofChunks.DigestInit(); rc.failed()) return rc;
    for (const Part& part : parts) {
        // Markers stand between parts: neither the first part nor a chunk gets one.
        if (!part.isChunk && &part != &parts.front())
            if (const Rc rc = place.partBegins(); rc.failed()) return rc;
        const auto take = [&](ByteView bytes) {
            // The digest covers the expanded bytes of chunks and no others, as the server's does.
            const Rc rc = part.isChunk && digest ? ofChunks.DigestData(bytes) : rc::success;
            return rc.ok() ? place.write(bytes) : rc;
        };
        const Rc rc = part.compressed ? expandTo(take, part.bytes, expander, room) : take(part.bytes);
        if (rc.failed()) return rc;
    }
    Md5Value value;
    if (digest)
        if (const Rc rc = ofChunks.DigestFinal(value); rc.failed()) return rc;
    // A mismatch shows only after everything has been written, so the place must not be closed
    // unless this succeeds.
    return !digest || value == *digest || testFlag(TEST_SKIPDATAVALIDATION) ? rc::success
                                                                            : rc::digestMismatch;
}

bool mayBeWrittenBehind(const restListEntry& entry) {
    constexpr std::uint64_t smallFile = 1 << 18;
    return !entry.isDirectory() && entry.attrib.fileSize <= smallFile;
}

std::size_t WriteBehind::HashPlace::operator()(const Place& place) const {
    const std::hash<std::u16string_view> hash;
    return hash(place[1]) * 31 + hash(place[2]);
}

bool WriteBehind::belongsToLast(const WholeObject& object) const {
    // The limits are tested before the object is added, so its bytes may carry a group past 1 MiB.
    // lastIsOpen_ comes first because groups_ may be empty.
    return lastIsOpen_ && groups_.back().bytes < groupBytes && groups_.back().objects.size() < groupSize &&
           groups_.back().objects.front().entry->destHl == object.entry->destHl;
}

void WriteBehind::give(WholeObject object) {
    // Noted now, since the stream is emptied once the object is written and take() has to subtract
    // the same number.
    object.bytes = object.stream.size();
    places_.insert(placeOf(*object.entry));
    if (object.entry->attrib.dep.dwFileAttributes & FILE_ATTRIBUTE_REPARSE_POINT) {
        links_.push_back(std::move(object));
        return;
    }
    if (!belongsToLast(object)) {
        // Must come before the new group is added, as it sends groups_.back().
        sendLast();
        groups_.emplace_back();
        lastIsOpen_ = true;
    }
    bytes_ += object.bytes;
    groups_.back().bytes += object.bytes;
    groups_.back().objects.push_back(std::move(object));
}

void WriteBehind::sendLast() {
    if (!std::exchange(lastIsOpen_, false)) return;
    // The crew works on the group by reference, so it must stay in groups_ until it is written.
    // The release store pairs with the load in take(), which then sees all results.
    crew_.run([&group = groups_.back()]() noexcept {
        writeAll(group.objects);
        group.written.store(true, std::memory_order_release);
    });
}

std::optional<WholeObject> WriteBehind::take(Wait wait) {
    std::optional<WholeObject> object;
    if (!groups_.empty()) {
        Group& group = groups_.front();
        if (!group.written.load(std::memory_order_acquire)) {
            // Without waiting, nothing comes back while less than 32 MiB are held. From there on
            // even this caller waits, which bounds the memory.
            if (wait == Wait::no && bytes_ < mostBytes) return object;
            // The group in front may be the one still being filled; unsent, it would never be
            // written.
            sendLast();
            crew_.wait();
        }
        object = std::move(group.objects[group.taken]);
        bytes_ -= object->bytes;
        if (++group.taken == group.objects.size()) groups_.pop_front();
    } else if (wait == Wait::yes && !links_.empty()) {
        object = std::move(links_.front());
        links_.pop_front();
    }
    // Until it is taken back, an object's destination stays listed in places_.
    if (object) places_.erase(placeOf(*object->entry));
    return object;
}

}  // namespace zar
