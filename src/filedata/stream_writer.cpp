/*
 * Takes a backup stream in pieces of any length and hands its blocks to the mechanisms that
 * restore the object. write() sends each byte to the block in progress, to the version byte that
 * starts a part or to a header being collected; a complete header leads to beginBlock(), which
 * chooses the mechanism. What is unfinished stays in the members, so a header or block may be
 * split between calls. File data can also come from a handle, with beginFileData() followed by
 * copyFileData(). end() must come last, since it closes the open mechanism and tells whether the
 * stream was complete.
 */
#include "filedata/stream_writer.h"

#include <algorithm>
#include <cstring>

#include "base/codes.h"
#include "base/files/log_file.h"
#include "base/messages/messages.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/codes.h"
#include "object/stubs.h"
#include "options/codes.h"
#include "platform/files/files.h"

namespace zar {
namespace {

// Stands where a block has its type, and so tells a data header from a block header.
constexpr std::uint8_t streamDataHeader = 0x80;

void traceDataHeader(ByteView header) {
    // The longer form has one more byte at index 10. The last byte is the stream version in both.
    const bool dedup = header.size() == 12;
    ZAR_TRACE(TR_SDB,
              "fioWrite(): on DATA Restore fdb: vers: %d, build: %d, mod: %d, comp: %#2.2x, encr: %#2.2x, "
              "checksum: %#8.8x clientDedup: %#2.2x, DataMainHdr %d\n",
              header[1], header[4], header[5], header[2], header[3], ByteReader(header.subspan(6)).u32(),
              dedup ? header[10] : 0, header.back());
}

}  // namespace

Rc StreamWriter::expectPart() {
    // A part may begin only between blocks; bytes still due or a half-read header mean that the
    // part before was cut short.
    if (left_ > 0 || headerLength_ > 0) return rc::writeFailed;
    mainHeaderDue_ = dataPart_ = true;
    return {};
}

Rc StreamWriter::takeMainHeader(std::uint8_t version) {
    if (version < 1 || version > streamVersion) {
        static_cast<void>(trMsgPrintfIf(TR_FILEOPS, 20527, object_.name));
        return rc::streamUnknown;
    }
    version_ = version;
    mainHeaderDue_ = false;
    return {};
}

// Of the header that is being put together; its first bytes tell.
std::size_t StreamWriter::headerSize() const {
    if (headerLength_ == 0) return 1;
    // Version 1 writes the size in 4 bytes, so its header has 1 + 4 = 5.
    if (header_[0] != streamDataHeader) return version_ == 1 ? 5 : blockHeaderSize;
    // With only the first byte there the answer is 12 for the moment, which is enough to fetch the
    // second byte, and that one settles the length.
    return headerLength_ > 1 && header_[1] >= 1 && header_[1] <= 3 ? 11 : 12;
}

Rc StreamWriter::takeHeader(ByteView& bytes) {
    // headerSize() is asked again after each byte, because the bytes decide how many are needed.
    // If the input ends first, the next call goes on from headerLength_.
    while (headerLength_ < headerSize()) {
        if (bytes.empty()) return {};
        header_[headerLength_++] = bytes[0];
        bytes = bytes.subspan(1);
    }
    const ByteView header = ByteView(header_).first(headerLength_);
    // Cleared before beginBlock(), which may call expectPart(), and that refuses while a header is
    // pending. The bytes stay in header_, so the view still holds.
    headerLength_ = 0;
    if (header[0] == streamDataHeader) {
        traceDataHeader(header);
        // A data header brings the version in its last byte, but it counts only at the start of a
        // part.
        return mainHeaderDue_ ? takeMainHeader(header.back()) : Rc();
    }
    ByteReader size(header.subspan(1));
    return beginBlock(BlockType{header[0]}, version_ == 1 ? size.u32() : size.u64());
}

Rc StreamWriter::beginBlock(BlockType type, std::uint64_t size) {
    if (type == BlockType::endOfStream) {
        ended_ = true;
        return {};
    }
    if (type == BlockType::metadataEnd) {
        // The metadata's mechanism is finished before the next part is awaited. This mark has no
        // bytes, so a size other than 0 is an error.
        if (const Rc rc = closeMechanism(); rc.failed()) return rc;
        return size ? rc::streamUnknown : expectPart();
    }
    const bool plainFile = (object_.spec.objType & (databaseOf::directory | databaseOf::certificates)) != 0;
    // For such objects the type in the stream doesn't matter, and each block is taken as file
    // data. The test flag does the same to blocks behind the first file data.
    if (plainFile || (fileDataSeen_ && testFlag(TEST_RESTOREALL))) type = BlockType::fileData;
    fileDataSeen_ |= type == BlockType::fileData;

    const SdbRow* row = fioFindSdbRow(type);
    if (!row) {
        ZAR_TRACE(TR_SDB, "fioWrite(): Unknown block type %d\n", static_cast<int>(type));
        static_cast<void>(trMsgPrintfIf(TR_FILEOPS, 20527, object_.name));
        return rc::streamUnknown;
    }
    const bool isOfService = type == BlockType::directoryService || type == BlockType::certificateService;
    dataSeen_ |= row->part == SdbPart::data || isOfService;
    ZAR_TRACE(TR_SDB, "fioWrite(%s): block of type %d, %llu bytes\n", object_.name, static_cast<int>(type),
              size);
    // Blocks of the same type in a row go to one mechanism, as when a file's data arrive in
    // stretches between holes. Only a different row closes it.
    if (row != row_) {
        if (const Rc rc = closeMechanism(); rc.failed()) return rc;
        row_ = row;
        if (row->make) mechanism_ = row->make(object_);
        // What describes an object may be left out, its data may not.
        if (!row->make && row->part == SdbPart::data) return rc::notOffered;
    }
    left_ = size;
    // Without a mechanism the bytes are still counted in left_, so takeBlock() passes over them
    // and finds the next header.
    return mechanism_ ? mechanism_->beginWrite(size) : Rc();
}

Rc StreamWriter::takeBlock(ByteView& bytes) {
    const ByteView part = bytes.first(static_cast<std::size_t>(std::min<std::uint64_t>(bytes.size(), left_)));
    bytes = bytes.subspan(part.size());
    left_ -= part.size();
    return mechanism_ ? mechanism_->write(part) : Rc();
}

Rc StreamWriter::closeMechanism() {
    // Forgotten even without a mechanism, so the next block looks up its row and makes a new one,
    // whatever its type.
    row_ = nullptr;
    if (!mechanism_) return {};
    const Rc rc = mechanism_->end();
    mechanism_ = nullptr;
    if (rc.failed()) static_cast<void>(trMsgPrintfIf(TR_FILEOPS, 20528, rc));
    return rc;
}

Rc StreamWriter::write(ByteView bytes) {
    while (!bytes.empty()) {
        Rc rc;
        // Nothing may follow the end mark, not even in the same buffer.
        if (ended_) {
            static_cast<void>(errorLogWrite(formatNarrow(
                "fioWrite(): Unrecoverable error: %d Bytes left in receive buffer with a BLOCK_EOF sdb type.",
                bytes.size())));
            return rc::systemError;
        }
        // This must be asked first: inside a block a byte may have any value, also one that looks
        // like a header. After that a due version byte is taken alone, unless the part opens with
        // a data header that carries it.
        if (left_ > 0) {
            rc = takeBlock(bytes);
        } else if (mainHeaderDue_ && headerLength_ == 0 && !(dataPart_ && bytes[0] == streamDataHeader)) {
            rc = takeMainHeader(bytes[0]);
            bytes = bytes.subspan(1);
        } else {
            rc = takeHeader(bytes);
        }
        if (rc.ok()) continue;
        static_cast<void>(trMsgPrintfIf(TR_FILEOPS, 20529, rc));
        if (rc == rc::streamDamaged) nlPrintf(2048, object_.name);
        if (rc == rc::streamNotCreated) nlPrintf(2628, object_.name);
        return rc;
    }
    return {};
}

// The data come without any header in the stream, so the state is set as if the version byte and
// the block header had just been read.
Rc StreamWriter::beginFileData(std::uint64_t size) {
    mainHeaderDue_ = false;
    version_ = streamVersion;
    headerLength_ = 0;
    return beginBlock(BlockType::fileData, size);
}

Rc StreamWriter::copyFileData(const FileHandle& from, std::uint64_t size, const FileCopyNews& copied) {
    // The copy replaces the whole block, so it needs an open mechanism and a block from which
    // nothing was taken yet.
    if (!mechanism_ || left_ != size) return rc::writeFailed;
    left_ = 0;
    return mechanism_->copy(from, size, copied);
}

// True for a file with a size for which no data block came. Stubs and reparse points may lack it.
bool StreamWriter::lacksData() const {
    const attrib_t& attrib = object_.attrib;
    const bool elsewhere = psIsParvexStubFile(attrib);
    return !dataSeen_ && object_.isFile() && attrib.fileSize > 0 && !elsewhere &&
           !object_.has(FILE_ATTRIBUTE_REPARSE_POINT);
}

Rc StreamWriter::end() {
    // Settled before the mechanism is closed, which happens in both cases. An incomplete stream
    // outweighs the mechanism's own result.
    const bool whole = left_ == 0 && headerLength_ == 0 && !lacksData();
    const Rc rc = closeMechanism();
    return whole ? rc : rc::writeFailed;
}

}  // namespace zar
