/*
 * Produces the backup stream of an object piece by piece, as the caller offers room. read() drives
 * it: nextBlock() moves along the SDB vector to a row with bytes, putHeaders() announces the
 * block, fill() brings its bytes and endBlock() steps to the next row. The position stays in the
 * members between calls, so the caller repeats read() until it answers `finished`. Large holes in
 * a file are not read; they become parts of their own or are reported in marker.zeros, as the
 * sender can take them.
 */
#include "filedata/stream_reader.h"

#include <algorithm>
#include <cstring>

#include "base/codes.h"
#include "base/trace/trace_diagnostics.h"
#include "base/win32_rc.h"
#include "platform/files/files.h"

namespace zar {
namespace {

// One byte of type and eight of size, which is what StreamWriter reads back in streams above
// version 1.
void putBlockHeader(std::span<std::uint8_t> room, BlockType type, std::uint64_t size) {
    ByteWriter header(room);
    header.u8(static_cast<std::uint8_t>(type));
    header.u64(size);
}

}  // namespace

bool StreamReader::applies(const SdbRow& row) const {
    return row.objects == SdbObjects::all || (row.objects == SdbObjects::files && object_.isFile()) ||
           (row.objects == SdbObjects::directories && object_.isDirectory()) ||
           (row.objects == SdbObjects::systemObjects && object_.spec.objType != 0 && object_.isFile());
}

// The first bytes of a part are about to be written.
void StreamReader::beginPart(sendMarkerState& marker) {
    const bool data = row_->part == SdbPart::data;
    marker.part = data ? sendMarkerState::Part::data : sendMarkerState::Part::metadata;
    bool& begun = data ? dataBegun_ : metadataBegun_;
    // putHeaders() may come here twice for one block, and later blocks of the part come again;
    // only the first call sets the marks. Holes clear dataBegun_, so each data part behind one is
    // marked anew.
    if (begun) return;
    begun = true;
    (data ? marker.bHasData : marker.bHasMetadata) = true;
    if (marker.markerProtocol) (data ? marker.dataMarker : marker.metadataMarker) = true;
}

// Goes on to the next row whose block has bytes, or to the end of one part.
Rc StreamReader::nextBlock(sendMarkerState& marker) {
    for (; row_ != std::end(sdbVector); ++row_) {
        // Stops at this row without a mechanism; read() writes the end mark itself. It is needed
        // only when metadata went out and the sender keeps the parts separate.
        if (row_->type == BlockType::metadataEnd && marker.markerProtocol && metadataBegun_) return {};
        if (!row_->make || !applies(*row_)) continue;
        std::unique_ptr<Mechanism> mechanism = row_->make(object_);
        if (!mechanism) continue;
        // Sets left_ to the size of the block. A block of 0 bytes is passed over and leaves no
        // header in the stream.
        if (const Rc rc = mechanism->beginRead(left_); rc.failed()) return rc;
        if (left_ == 0) continue;
        ZAR_TRACE(TR_SDB, "fioRead(%s): block of type %d, %llu bytes\n", object_.name,
                  static_cast<int>(row_->type), left_);
        mechanism_ = std::move(mechanism);
        blockHeaderDone_ = ranShort_ = false;
        if (row_->type == BlockType::fileData) findHoles(marker);
        return {};
    }
    return rc::finished;
}

void StreamReader::findHoles(sendMarkerState& marker) {
    inOnePart_ = marker.passesHoles;
    const bool mayHave = object_.attrib.flags & attribFlag::sparseRanges &&
                         (inOnePart_ || (marker.markerProtocol && marker.dataHeaderApart));
    // A watcher is shown the file's bytes by fill(), and would miss those of a hole that is
    // passed.
    if (!mayHave || object_.watch || object_.spec.extras->dataSourceInUse) return;
    holes_ = largeHoles(object_.file.get(), left_);
    std::uint64_t all = 0;
    for (const SparseRange& hole : holes_) all += hole.length;
    marker.hasManyHoles = all > mostPackedHoles;
    // Due now are only the bytes before the first hole; passHole() sets the later stretches.
    if (!holes_.empty()) left_ = holes_.front().offset;
}

void StreamReader::beginHole() {
    left_ = holes_[hole_].length;
    inHole_ = true;
    // With both flags cleared, putHeaders() opens a new data part whose header carries the length
    // of the hole.
    dataBegun_ = blockHeaderDone_ = false;
}

Rc StreamReader::passHole() {
    const SparseRange& hole = holes_[hole_++];
    // Up to the next hole or the end of the file. With a size of 100 and holes at 10 to 60 and 80
    // to 90, left_ is 80 - 60 = 20 after the first and 100 - 90 = 10 after the second.
    left_ = (hole_ < holes_.size() ? holes_[hole_].offset : object_.attrib.fileSize) - hole.end();
    inHole_ = false;
    if (!inOnePart_) dataBegun_ = blockHeaderDone_ = false;
    // Nothing was read of the hole, so the handle has to be moved, or the next read would bring
    // the hole's zeros as the data behind it.
    const LARGE_INTEGER behind{static_cast<LONGLONG>(hole.end())};
    return SetFilePointerEx(object_.file.get(), behind, nullptr, FILE_BEGIN)
               ? Rc()
               : TransWin32RC(GetLastError(), u"fioRead(): SetFilePointerEx", object_.snapshotErrors());
}

// False when there is no room for them; the next call goes on.
bool StreamReader::putHeaders(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) {
    // The sender writes this header itself, so it goes to the marker and takes nothing from
    // `room`. It includes the version byte, hence mainHeaderDone_ is set as well.
    if (row_->part == SdbPart::data && marker.dataHeaderApart && !dataBegun_) {
        beginPart(marker);
        marker.dataHeader[0] = streamVersion;
        putBlockHeader(std::span(marker.dataHeader).subspan(1), row_->type, left_);
        mainHeaderDone_ = blockHeaderDone_ = true;
        return true;
    }
    if (!mainHeaderDone_) {
        // The version byte may go out alone when the block header no longer fits; mainHeaderDone_
        // keeps the next call from writing it twice.
        if (room.size() == count) return false;
        beginPart(marker);
        room[count++] = streamVersion;
        mainHeaderDone_ = true;
    }
    if (room.size() - count < blockHeaderSize) return false;
    beginPart(marker);
    // In a single part the zeros of the holes belong to the block, so its header tells the whole
    // file size although left_ ends at the first hole.
    const bool isCut = inOnePart_ && hole_ < holes_.size();
    putBlockHeader(room.subspan(count), row_->type, isCut ? object_.attrib.fileSize : left_);
    count += blockHeaderSize;
    blockHeaderDone_ = true;
    return true;
}

Rc StreamReader::fill(std::span<std::uint8_t> room, std::size_t& count) {
    room = room.first(static_cast<std::size_t>(std::min<std::uint64_t>(room.size(), left_)));
    count = 0;
    if (!ranShort_) {
        const Rc rc = mechanism_->read(room, count);
        if (rc.failed()) {
            static_cast<void>(trMsgPrintfIf(TR_FILEOPS, 20525, rc));
            return rc;
        }
        // No bytes while some are due means that the source ended early. The header has already
        // promised the size, so zeros make up the rest: of 1000 bytes, if 700 come, 300 zeros
        // follow, and the next block starts where a reader expects it.
        ranShort_ = count == 0;
    }
    if (ranShort_) {
        object_.changed = true;
        std::memset(room.data(), 0, room.size());
        count = room.size();
    }
    left_ -= count;
    if (object_.watch && row_->type == BlockType::fileData) object_.watch(room.first(count));
    return {};
}

Rc StreamReader::endBlock() {
    const Rc rc = mechanism_->end();
    mechanism_ = nullptr;
    ++row_;
    return rc;
}

Rc StreamReader::read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker) {
    count = 0;
    if (room.size() < blockHeaderSize) return {};
    while (count < room.size()) {
        if (!mechanism_) {
            const Rc rc = nextBlock(marker);
            // The end is held back while this call has bytes to hand over. row_ stays at the end,
            // so the next call reports it.
            if (rc == rc::finished && count) return {};
            if (rc.failed()) return rc;
        }
        if (row_->type == BlockType::metadataEnd) {
            if (room.size() - count < blockHeaderSize) return {};
            putBlockHeader(room.subspan(count), row_->type, 0);
            count += blockHeaderSize;
            // The part behind the metadata starts with a version byte of its own. Returning here
            // keeps bytes of both parts out of one call.
            mainHeaderDone_ = false;
            ++row_;
            return {};
        }
        if (!blockHeaderDone_ && !putHeaders(room, count, marker)) return {};
        // A hole part is its header alone, so the call ends without bytes.
        if (inHole_) return passHole();
        if (leavesFileData_ && row_->type == BlockType::fileData) {
            leftOut_ = std::exchange(left_, 0);
            return endBlock();
        }
        std::size_t bytes = 0;
        // The headers may have used up the room. Calling fill() with none would read 0 bytes and
        // be taken for a source that ran short.
        if (count < room.size())
            if (const Rc rc = fill(room.subspan(count), bytes); rc.failed()) return rc;
        count += bytes;
        if (left_ > 0) continue;
        // The bytes before a hole are out. In a single part its zeros are only reported; otherwise
        // the call ends here, and the next one opens the hole as a part.
        if (hole_ < holes_.size()) {
            if (inOnePart_) {
                marker.zeros = holes_[hole_].length;
                return passHole();
            }
            beginHole();
            return {};
        }
        if (const Rc rc = endBlock(); rc.failed()) return rc;
    }
    return {};
}

}  // namespace zar
