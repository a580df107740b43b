// BackupRead and BackupSeek: an object's protection, link, data and named streams,
// one after the other, each behind its header.
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "platform/files/allocated_ranges.h"
#include "platform/files/file_facts.h"
#include "platform/files/files.h"
#include "platform/files/open_file.h"
#include "platform/little_endian.h"
#include "platform/security/posix_security.h"
#include "platform/streams/named_streams.h"
#include "platform/streams/reparse.h"
#include "platform/streams/streams.h"

using namespace zar;

namespace {

// One stream: the bytes in front of its data, and where the data comes from.
struct Piece {
    std::vector<BYTE> front;     // header, name and, of a sparse block, its offset
    std::size_t headerSize = 0;  // without that offset, which counts as data
    std::vector<BYTE> bytes;     // data that is short and known already
    std::uint64_t offset = 0;    // else: in the file, or in the named stream
    std::uint64_t size = 0;
    std::u16string stream;
};

// Keeps the state between BackupRead calls. plan lays out the whole list of pieces before the
// first byte goes out, then read walks it with current_ and at_. at_ counts from the start of a
// piece's front, so front and data form one range, from 0 to front.size() + size.
class ReadContext {
public:
    explicit ReadContext(std::shared_ptr<DiskFile> file) : file_(std::move(file)) {}

    // Answers 0 or a Win32 code.
    DWORD plan(bool processSecurity);

    bool read(std::span<BYTE> room, DWORD& count);
    std::uint64_t skip(std::uint64_t count);

private:
    // The reference points into pieces_ and is good only until the next add, which may move the
    // vector.
    Piece& add(DWORD kind, DWORD attributes, std::uint64_t size, std::u16string_view name = {});
    void addBytes(DWORD kind, DWORD attributes, std::vector<BYTE> bytes);
    DWORD planData(std::uint64_t size, bool sparse);
    bool readData(const Piece& piece, std::uint64_t from, std::span<BYTE> room);

    std::shared_ptr<DiskFile> file_;
    std::vector<Piece> pieces_;
    std::size_t current_ = 0;
    std::uint64_t at_ = 0;  // within the current piece
    std::shared_ptr<OpenFile> stream_;
};

// Builds a header of 4 + 4 + 8 + 4 = 20 bytes, then the name in UTF-16. The name's length is given
// in bytes: ":a:$DATA" has 8 units, so the field says 16 and headerSize becomes 36.
Piece& ReadContext::add(DWORD kind, DWORD attributes, std::uint64_t size, std::u16string_view name) {
    Piece& piece = pieces_.emplace_back();
    piece.size = size;
    appendLittleEndian(piece.front, kind, 4);
    appendLittleEndian(piece.front, attributes, 4);
    appendLittleEndian(piece.front, size, 8);
    appendLittleEndian(piece.front, 2 * name.size(), 4);
    for (const char16_t c : name) appendLittleEndian(piece.front, c, 2);
    piece.headerSize = piece.front.size();
    return piece;
}

void ReadContext::addBytes(DWORD kind, DWORD attributes, std::vector<BYTE> bytes) {
    Piece& piece = add(kind, attributes, bytes.size());
    piece.bytes = std::move(bytes);
}

DWORD ReadContext::planData(std::uint64_t size, bool sparse) {
    if (!sparse) {
        add(BACKUP_DATA, 0, size);
        return 0;
    }
    std::vector<AllocatedRange> ranges;
    if (const DWORD error = allocatedRanges(file_->object(), file_->descriptor(), 0, size, ranges))
        return error;
    // A sparse file gets an empty data stream first; its bytes follow in blocks, each with its own
    // place in the file.
    add(BACKUP_DATA, STREAM_SPARSE_ATTRIBUTE, 0);
    // A file of 1000 bytes without allocated ranges thus gives a single block with offset 1000 and
    // no data. BackupWrite cuts the file at that offset, so a hole at the end isn't lost.
    ranges.push_back({size, 0});  // tells where the file ends
    for (const AllocatedRange& range : ranges) {
        // The header counts the 8 bytes of the offset as data, but they are kept in front, so
        // piece.size is set back below. For a range of 4096 bytes the header says 4104, front has
        // 28 bytes and size is 4096.
        Piece& piece = add(BACKUP_SPARSE_BLOCK, STREAM_SPARSE_ATTRIBUTE, range.length + 8);
        appendLittleEndian(piece.front, range.offset, 8);
        piece.offset = range.offset;
        piece.size = range.length;
    }
    return 0;
}

DWORD ReadContext::plan(bool processSecurity) {
    DirectoryEntry entry;
    if (const DWORD error = describe(file_->object(), entry)) return error;
    // Protection goes first because BackupWrite applies it as soon as it has arrived, before the
    // data behind it is written.
    if (processSecurity) {
        std::vector<BYTE> descriptor;
        if (const DWORD error = readSecurity(file_->object(), everyPart, descriptor)) return error;
        addBytes(BACKUP_SECURITY_DATA, STREAM_CONTAINS_SECURITY, std::move(descriptor));
    }
    if (entry.attributes & FILE_ATTRIBUTE_REPARSE_POINT) {
        std::vector<BYTE> block;
        if (const DWORD error = readReparseBlock(*file_, block)) return error;
        addBytes(BACKUP_REPARSE_DATA, 0, std::move(block));
    }
    if (file_->type() == S_IFREG)
        if (const DWORD error = planData(entry.size, entry.attributes & FILE_ATTRIBUTE_SPARSE_FILE))
            return error;
    if (entry.plain) return 0;
    std::vector<NamedStream> streams;
    if (const DWORD error = listNamedStreams(file_->object(), streams)) return error;
    // The header carries the name as ":name:$DATA", while the piece keeps the bare name, which
    // openNamedStream takes.
    for (const NamedStream& stream : streams)
        add(BACKUP_ALTERNATE_DATA, 0, stream.size, u":" + stream.name + u":$DATA").stream = stream.name;
    return 0;
}

// Fills all of room or fails. The caller must keep from + room.size() within piece.size, as the
// copy from bytes doesn't check it.
bool ReadContext::readData(const Piece& piece, std::uint64_t from, std::span<BYTE> room) {
    if (!piece.bytes.empty()) {
        std::copy_n(piece.bytes.begin() + static_cast<std::ptrdiff_t>(from), room.size(), room.begin());
        return true;
    }
    OpenFile* source = file_.get();
    if (!piece.stream.empty()) {
        bool existed = false;
        // Opened at the first byte wanted and kept for later calls, until read goes on to the next
        // piece. An empty stream is never opened, since its piece ends with its front.
        if (!stream_) stream_ = openNamedStream(file_, piece.stream, OPEN_EXISTING, false, existed);
        source = stream_.get();
        if (!source) return false;
    }
    while (!room.empty()) {
        // For a sparse block at offset 65536, byte 100 of its data is read at 65636. Pieces of
        // other kinds have offset 0.
        const std::uint64_t place = piece.offset + from;
        DWORD count = 0;
        if (!source->readAt(room, count, &place)) return false;
        // The header promised more than the file has now.
        if (count == 0) return failWith(ERROR_FILE_INVALID);
        from += count;
        room = room.subspan(count);
    }
    return true;
}

// Fills room across as many pieces as it takes. A count below room.size() with true means that the
// pieces have run out, and a further call then gives 0 bytes.
bool ReadContext::read(std::span<BYTE> room, DWORD& count) {
    count = 0;
    while (count < room.size() && current_ < pieces_.size()) {
        const Piece& piece = pieces_[current_];
        const std::uint64_t whole = piece.front.size() + piece.size;
        // Checked at the start of a round, so a piece whose last byte just filled the buffer stays
        // current until the next call. Until then skip finds nothing left in it and answers 0.
        if (at_ == whole) {
            ++current_;
            at_ = 0;
            stream_ = nullptr;
            continue;
        }
        const std::size_t left = room.size() - count;
        if (at_ < piece.front.size()) {
            const std::size_t part = std::min(left, piece.front.size() - at_);
            std::memcpy(room.data() + count, piece.front.data() + at_, part);
            count += static_cast<DWORD>(part);
            at_ += part;
            continue;
        }
        const auto part = static_cast<std::size_t>(std::min<std::uint64_t>(left, whole - at_));
        if (!readData(piece, at_ - piece.front.size(), room.subspan(count, part))) return false;
        count += static_cast<DWORD>(part);
        at_ += part;
    }
    return true;
}

// Moves within the data of the current piece without reading it, and never into the next one. With
// a header of 20 bytes, 100 bytes of data and at_ at 50, a wish for 1000 gives 70. Inside a header
// it gives 0; the offset of a sparse block lies behind headerSize and can be skipped.
std::uint64_t ReadContext::skip(std::uint64_t count) {
    if (current_ == pieces_.size()) return 0;
    const Piece& piece = pieces_[current_];
    if (at_ < piece.headerSize) return 0;
    count = std::min(count, piece.front.size() + piece.size - at_);
    at_ += count;
    return count;
}

}  // namespace

// The first call makes the reader and plans; later calls go by the context alone and don't look at
// the handle. The reader shares ownership of the file. If planning fails, the context stays null,
// so there is nothing to give back. The call with abort frees the reader.
BOOL BackupRead(HANDLE handle, BYTE* buffer, DWORD size, DWORD* done, BOOL abort, BOOL processSecurity,
                void** context) {
    if (done) *done = 0;
    auto* reader = static_cast<ReadContext*>(*context);
    if (abort) {
        delete reader;
        *context = nullptr;
        return TRUE;
    }
    if (!reader) {
        auto file = std::dynamic_pointer_cast<DiskFile>(shareObject(handle));
        if (!file) return failWith(ERROR_INVALID_HANDLE);
        auto made = std::make_unique<ReadContext>(std::move(file));
        if (const DWORD error = made->plan(processSecurity)) return failWith(error);
        *context = reader = made.release();
    }
    DWORD count = 0;
    const bool good = reader->read({buffer, size}, count);
    if (done) *done = good ? count : 0;
    return good;
}

// Skipping less than wanted is a failure with ERROR_SEEK, yet the position has moved by what the
// two results tell. That is how a caller gets to the end of a stream: it asks for too much.
// Without a context nothing is skipped.
BOOL BackupSeek(HANDLE, DWORD low, DWORD high, DWORD* doneLow, DWORD* doneHigh, void** context) {
    const std::uint64_t wanted = std::uint64_t{high} << 32 | low;
    auto* reader = static_cast<ReadContext*>(*context);
    const std::uint64_t skipped = reader ? reader->skip(wanted) : 0;
    if (doneLow) *doneLow = static_cast<DWORD>(skipped);
    if (doneHigh) *doneHigh = static_cast<DWORD>(skipped >> 32);
    return skipped == wanted || failWith(ERROR_SEEK);
}
