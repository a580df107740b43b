/*
 * Appends frames to a log file and reads them back after a restart. add() builds a frame in out_
 * and flush() writes it at end_, while check_ carries the last frame's check into the next one,
 * starting from the random number in the header. recover() comes first: it finds where the intact
 * changes end and finishes a whole checkpoint; redo() then replays the changes. A checkpoint is a
 * run of image() calls closed by whole(), and abandon() takes the log back to where that run
 * began.
 */
#include "localdb/redo_log.h"

#include <random>

#include "base/codes.h"
#include "localdb/codes.h"
#include "localdb/format.h"

namespace zar {

namespace {

constexpr std::uint64_t logMagic = 0x31474F4C44455221u;
constexpr std::size_t headerSize = 16;          // the magic and a random number
constexpr std::size_t frameHead = 4 + 8;        // length of the content and its check
constexpr std::size_t contentHead = 1 + 8 + 4;  // kind, number, length of the key
constexpr std::size_t writeAtOnce = 1u << 20;

}  // namespace

// bytes points into content, so it holds until the next read into the same frame. The key is
// copied, since it starts at the odd offset 13 of the content, where a char16_t may not be
// aligned.
struct RedoLog::Frame {
    std::vector<std::uint8_t> content;
    Kind kind = Kind::put;
    std::uint64_t number = 0;
    std::u16string key;
    ByteView bytes;
};

// Reads the frame at a position and moves behind it. rc::finished when there
// is none: what follows the last one was never acknowledged.
Rc RedoLog::next(std::uint64_t& position, std::uint64_t& check, Frame& frame) {
    if (size_ - position < frameHead) return rc::finished;
    std::uint8_t head[frameHead];
    if (const Rc rc = file_->read(position, head); rc.failed()) return rc;
    ByteReader headIn(head, ByteOrder::little);
    const std::uint32_t length = headIn.u32();
    const std::uint64_t expected = headIn.u64();
    // The length is held against the rest of the file before it sizes a buffer. A key of 3 units
    // with 5 bytes makes 13 + 6 + 5 = 24 bytes of content, so the position goes from 16 to 16 + 12
    // + 24 = 52.
    if (length < contentHead || length > size_ - position - frameHead) return rc::finished;

    frame.content.resize(length);
    if (const Rc rc = file_->read(position + frameHead, frame.content); rc.failed()) return rc;
    if (dbformat::check(check, frame.content) != expected) return rc::finished;
    ByteReader in(frame.content, ByteOrder::little);
    frame.kind = static_cast<Kind>(in.u8());
    frame.number = in.u64();
    const ByteView key = in.take(std::size_t{2} * in.u32());
    frame.key.resize(key.size() / 2);
    if (!key.empty()) std::memcpy(frame.key.data(), key.data(), key.size());
    frame.bytes = in.take(in.left());
    if (!in.ok()) return rc::dbCorrupt;
    // Both move only once the frame has proved good, so on rc::finished the caller still has the
    // end and the check of the last good one.
    check = expected;
    position += frameHead + length;
    return {};
}

Rc RedoLog::recover(DbFile& file) {
    const Rc opened = disk_.open(name_, DbDisk::Open::existing, file_);
    if (opened == rc::notFound) return {};
    if (opened.failed()) return opened;
    if (const Rc rc = file_->size(size_); rc.failed()) return rc;
    // A file shorter than the header leaves these zeros, so its magic reads as 0 and the log
    // begins anew.
    std::uint8_t header[headerSize] = {};
    if (size_ >= headerSize)
        if (const Rc rc = file_->read(0, header); rc.failed()) return rc;
    ByteReader in(header, ByteOrder::little);
    const std::uint64_t magic = in.u64();
    // The process ended, or the power was lost, while the log began anew.
    if (magic == 0) return begin();
    if (magic != logMagic) return rc::dbCorrupt;

    // The changes end where a checkpoint begins; a whole one needs no changes.
    const std::uint64_t seed = in.u64();
    std::uint64_t position = headerSize, check = seed;
    Frame frame;
    Rc rc;
    end_ = headerSize;
    check_ = seed;
    bool images = false, whole = false;
    // First pass: end_ and check_ stop at the last change before the first image. Without a whole
    // frame the images count for nothing, and the next append writes over them.
    while (!whole && (rc = next(position, check, frame)).ok()) {
        images = images || frame.kind == Kind::image;
        whole = frame.kind == Kind::whole;
        if (images || whole) continue;
        end_ = position;
        check_ = check;
    }
    if (rc.failed() && rc != rc::finished) return rc;
    if (!whole) return {};

    // Second pass: images go to the fixed positions they name, and the whole frame gives the file
    // its size. If the process ends in between, the next recover() can do the same again from the
    // log.
    for (position = end_, check = check_; (rc = next(position, check, frame)).ok();) {
        if (frame.kind == Kind::image)
            rc = file.write(frame.number, frame.bytes);
        else
            rc = file.resize(frame.number);
        if (rc.failed()) return rc;
        if (frame.kind == Kind::whole) break;
    }
    if (rc.failed()) return rc;
    // The file has to be synced before clear() throws the images away.
    if (rc = file.sync(); rc.failed()) return rc;
    return clear();
}

Rc RedoLog::redo(const std::function<Rc(const Change&)>& change) {
    // size_ dates from recover(), so this belongs between recover() and the first append().
    if (!file_ || end_ <= headerSize) return {};
    std::uint8_t seed[8];
    if (const Rc rc = file_->read(8, seed); rc.failed()) return rc;
    std::uint64_t position = headerSize, check = ByteReader(seed, ByteOrder::little).u64();
    Frame frame;
    while (position < end_) {
        if (const Rc rc = next(position, check, frame); rc.failed()) return rc;
        if (const Rc rc = change({frame.kind, frame.key, frame.bytes}); rc.failed()) return rc;
    }
    return {};
}

Rc RedoLog::begin() {
    if (!file_)
        if (const Rc rc = disk_.open(name_, DbDisk::Open::always, file_); rc.failed()) return rc;
    std::random_device random;
    const std::uint64_t seed = static_cast<std::uint64_t>(random()) << 32 | random();
    std::uint8_t header[headerSize];
    ByteWriter out(header, ByteOrder::little);
    out.u64(logMagic);
    out.u64(seed);
    out_.clear();
    // While end_ is 0, append() and image() call begin() again, so a failure below leads to a new
    // attempt.
    end_ = 0;
    if (const Rc rc = file_->resize(0); rc.failed()) return rc;
    if (const Rc rc = file_->write(0, header); rc.failed()) return rc;
    end_ = headerSize;
    check_ = seed;
    return {};
}

void RedoLog::add(Kind kind, std::uint64_t number, std::u16string_view key, ByteView bytes) {
    const std::size_t length = contentHead + 2 * key.size() + bytes.size();
    const std::size_t begin = out_.size();
    out_.resize(begin + frameHead + length);
    const std::span<std::uint8_t> frame = std::span(out_).subspan(begin);
    ByteWriter content(frame.subspan(frameHead), ByteOrder::little);
    content.u8(static_cast<std::uint8_t>(kind));
    content.u64(number);
    content.u32(static_cast<std::uint32_t>(key.size()));
    content.put({reinterpret_cast<const std::uint8_t*>(key.data()), 2 * key.size()});
    content.put(bytes);
    // check_ moves on before anything is written, so whoever gives up the frame has to set it
    // back, as append() and abandon() do.
    check_ = dbformat::check(check_, content.written());
    ByteWriter head(frame, ByteOrder::little);
    head.u32(static_cast<std::uint32_t>(length));
    head.u64(check_);
}

Rc RedoLog::flush() {
    const Rc rc = file_->write(end_, out_);
    if (rc.ok()) end_ += out_.size();
    out_.clear();
    return rc;
}

Rc RedoLog::append(const Change& change) {
    if (end_ == 0)
        if (const Rc rc = begin(); rc.failed()) return rc;
    const std::uint64_t before = check_;
    add(change.kind, 0, change.key, change.bytes);
    const Rc rc = flush();
    // Half a frame behind the end is no frame; the next one replaces it.
    if (rc.failed()) check_ = before;
    return rc;
}

Rc RedoLog::image(std::uint64_t position, ByteView bytes) {
    if (end_ == 0)
        if (const Rc rc = begin(); rc.failed()) return rc;
    // The first image marks where abandon() returns to. After begin() end_ is at least 16, so 0
    // can mean that no checkpoint is under way.
    if (changes_.end == 0) changes_ = {end_, check_};
    add(Kind::image, position, {}, bytes);
    return out_.size() < writeAtOnce ? Rc{} : flush();
}

Rc RedoLog::whole(std::uint64_t fileSize) {
    add(Kind::whole, fileSize, {}, {});
    if (const Rc rc = flush(); rc.failed()) return rc;
    return file_->sync();
}

void RedoLog::abandon() {
    out_.clear();
    if (changes_.end == 0) return;
    end_ = changes_.end;
    check_ = changes_.check;
    changes_ = {};
}

Rc RedoLog::clear() {
    changes_ = {};
    if (const Rc rc = begin(); rc.failed()) return rc;
    return file_->sync();
}

Rc RedoLog::remove() {
    file_.reset();
    end_ = 0;
    changes_ = {};
    return disk_.remove(name_);
}

}  // namespace zar
