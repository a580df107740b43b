/*
 * Turns new bytes and references to an older file into a compact delta, and makes the newer file
 * again from the two. The writer gathers records in a buffer and keeps the first write failure
 * until finish, so those who emit need not check anything. The reader is a state machine that can
 * stop after any byte: the header first, then records until END. Its output is gathered too, and
 * is complete only when end has succeeded.
 */
#include "reduction/subfile/delta_file.h"

#include <algorithm>

#include "base/codes.h"
#include "reduction/codes.h"
#include "reduction/subfile/cache_files.h"

namespace zar {
namespace {

constexpr std::size_t bufferSize = 1 << 16;

// What follows the first byte of a COPY, by its form.
struct CopyForm {
    std::size_t offsetBytes, lengthBytes;
};
// With the first byte these make records of 3, 4, 5 and 8 bytes, so 8 bytes are enough for any
// record, written or read.
constexpr CopyForm copyForms[] = {{2, 0}, {2, 1}, {3, 1}, {4, 3}};
constexpr unsigned lowBits = 5;  // of the length, in the first byte

// Takes the shortest form that holds both numbers. One byte of length >> 5 and the five low bits
// make 13 bits, so a length of 8192 needs form 3 even at offset 0.
std::uint8_t formOf(std::uint64_t offset, std::uint32_t length) {
    if (length >= 1U << 13 || offset > 0xFFFFFF) return 3;
    if (offset > 0xFFFF) return 2;
    return length < 1U << lowBits ? 0 : 1;
}

}  // namespace

// --- Writing ---

DeltaWriter::~DeltaWriter() {
    // Still open means that finish was not called or met a failed write; what finish has closed is
    // left alone here.
    if (!file_.isOpen()) return;
    static_cast<void>(file_.close());
    static_cast<void>(removeCacheFile(path_));
}

Rc DeltaWriter::create(std::u16string_view path) {
    const Rc rc = createCacheFile(file_, path, CREATE_NEW);
    if (rc == rc::alreadyExists) return rc::deltaExists;
    if (rc.failed()) return rc;
    path_ = path;
    buffer_.reserve(bufferSize);
    put(deltaHeader);
    return {};
}

void DeltaWriter::put(ByteView bytes) {
    if (buffer_.size() + bytes.size() > bufferSize) flush();
    buffer_.insert(buffer_.end(), bytes.begin(), bytes.end());
    size_ += bytes.size();
}

// After a failure nothing more is written, but the buffer is emptied all the same, so that it does
// not grow.
void DeltaWriter::flush() {
    if (failure_.result().ok()) failure_.note(psFileWrite(file_, buffer_));
    buffer_.clear();
}

// 300 bytes become ADD records of 127, 127 and 46. No bytes give no record, which matters because
// a count of 0 would be END.
void DeltaWriter::dcEmitAdd(ByteView bytes) {
    while (!bytes.empty()) {
        const auto count = static_cast<std::uint8_t>(std::min<std::size_t>(bytes.size(), longestAdd));
        put({&count, 1});
        put(bytes.first(count));
        bytes = bytes.subspan(count);
    }
}

void DeltaWriter::dcEmitCopy(std::uint64_t offset, std::uint32_t length) {
    const std::uint8_t form = formOf(offset, length);
    std::array<std::uint8_t, 8> record;
    ByteWriter writer(record);
    const auto number = [&writer](std::uint64_t value, std::size_t bytes) {
        while (bytes-- > 0) writer.u8(static_cast<std::uint8_t>(value >> (8 * bytes)));
    };
    // A COPY of 100 bytes from offset 0x12345 has form 2 and becomes C4 01 23 45 03: 100 is 3 * 32
    // + 4, and the 4 is in the first byte.
    writer.u8(static_cast<std::uint8_t>(copyRecord | form << lowBits | (length & 0x1F)));
    number(offset, copyForms[form].offsetBytes);
    number(length >> lowBits, copyForms[form].lengthBytes);
    put(writer.written());
}

Rc DeltaWriter::finish(std::uint64_t& size) {
    put({&deltaEnd, 1});
    flush();
    if (const Rc rc = failure_.result(); rc.failed()) return rc;  // nothing of it remains
    size = size_;
    const Rc rc = file_.close();
    if (rc.failed()) static_cast<void>(removeCacheFile(path_));
    return rc;
}

// --- Reading ---

Rc DeltaReader::useBase(const FileHandle& base) {
    base_ = &base;
    return psFileSeekEx(base, 0, SeekFrom::end, &baseSize_);
}

// Of the record that is being put together; its first byte tells.
std::size_t DeltaReader::recordSize() const {
    if (!begun_) return deltaHeader.size();
    if (record_[0] < copyRecord) return 1;
    const CopyForm& form = copyForms[record_[0] >> lowBits & 3];
    return 1 + form.offsetBytes + form.lengthBytes;
}

// The state outlasts the call, so a piece may end within a record or within the bytes of an ADD.
// What follows END is not looked at.
Rc DeltaReader::write(ByteView delta, const Put& put) {
    while (!delta.empty() && !ended_) {
        if (literals_ > 0) {
            const ByteView part = delta.first(std::min(delta.size(), literals_));
            if (const Rc rc = add(part, put); rc.failed()) return rc;
            literals_ -= part.size();
            delta = delta.subspan(part.size());
            continue;
        }
        record_[recordLength_++] = delta[0];
        delta = delta.subspan(1);
        if (recordLength_ < recordSize()) continue;
        recordLength_ = 0;
        if (!begun_) {
            if (record_[0] != deltaHeader[0]) return rc::deltaHeaderBad;
            begun_ = true;
        } else if (record_[0] >= copyRecord) {
            if (const Rc rc = copy(put); rc.failed()) return rc;
        } else {
            literals_ = record_[0];
            ended_ = record_[0] == deltaEnd;
        }
    }
    return {};
}

Rc DeltaReader::copy(const Put& put) {
    const CopyForm& form = copyForms[record_[0] >> lowBits & 3];
    const auto number = [this](std::size_t at, std::size_t bytes) {
        std::uint64_t value = 0;
        while (bytes-- > 0) value = value << 8 | record_[at++];
        return value;
    };
    std::uint64_t offset = number(1, form.offsetBytes);
    std::uint64_t length = number(1 + form.offsetBytes, form.lengthBytes) << lowBits | (record_[0] & 0x1F);
    // Subtracting needs no sum of offset and length. With a base of 1000 bytes, 20 bytes from
    // offset 990 are refused because 10 are left.
    if (length == 0 || offset > baseSize_ || length > baseSize_ - offset) return rc::deltaCopyBad;
    while (length > 0) {
        // The window stays for the next COPY, so those that lie close together in the base share
        // one read. The first COPY finds it empty and therefore always reads.
        if (offset < windowStart_ || offset >= windowStart_ + window_.size()) {
            constexpr std::size_t windowSize = 1 << 18;
            window_.resize(windowSize);
            std::size_t count = 0;
            Rc rc = psFileSeekEx(*base_, static_cast<std::int64_t>(offset));
            if (rc.ok()) rc = psFileReadFull(*base_, window_, count);
            window_.resize(count);
            windowStart_ = offset;
            if (rc.failed()) return rc;
            if (count == 0) return rc::deltaCopyBad;  // it has become shorter
        }
        ByteView part = ByteView(window_).subspan(static_cast<std::size_t>(offset - windowStart_));
        part = part.first(static_cast<std::size_t>(std::min<std::uint64_t>(part.size(), length)));
        if (const Rc rc = add(part, put); rc.failed()) return rc;
        offset += part.size();
        length -= part.size();
    }
    return {};
}

// Records are short, and who takes the bytes has a file to write.
Rc DeltaReader::add(ByteView bytes, const Put& put) {
    if (out_.size() + bytes.size() > bufferSize)
        if (const Rc rc = flush(put); rc.failed()) return rc;
    // Nothing is waiting in out_ here, so a large piece can pass it by without overtaking earlier
    // bytes.
    if (bytes.size() >= bufferSize) return put(bytes);
    out_.insert(out_.end(), bytes.begin(), bytes.end());
    return {};
}

Rc DeltaReader::flush(const Put& put) {
    const Rc rc = out_.empty() ? Rc() : put(out_);
    out_.clear();
    return rc;
}

// Without END the bytes still gathered are not handed on.
Rc DeltaReader::end(const Put& put) {
    return ended_ ? flush(put) : rc::deltaCutShort;
}

}  // namespace zar
