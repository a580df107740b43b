// All named streams of an object as one block:
//
//   0  version: 1, 16 bits      2  number of streams, 32 bits
//   for each stream:
//     0  magic number      4  bytes of the name      8  bytes of the data, 64 bits
//    16  the name in UTF-16, then two zero bytes; then the data
//
// Numbers are little-endian. Old blocks whose first byte is 2 or 3 have that byte as their
// version and big-endian numbers. Old producers also wrote names in the system's code page,
// with one zero byte behind them.
#include <algorithm>
#include <cstring>

#include "base/codes.h"
#include "base/files/long_path.h"
#include "base/messages/messages.h"
#include "base/text/utf16_bytes.h"
#include "base/trace/trace_diagnostics.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/blocks/named_stream_list.h"
#include "filedata/codes.h"
#include "filedata/data_handle.h"
#include "platform/files/files.h"
#include "platform/files/ntfs_facts.h"
#include "platform/files/object_ref.h"
#include "platform/streams/streams.h"
#include "platform/text/text.h"
#include "platform/volumes/volumes.h"

namespace zar {
namespace {

// In little-endian order these are the bytes 49 89 23 56 that warnOfMagic looks for.
constexpr std::uint32_t magic = 0x56238949;
constexpr std::size_t mainHeaderSize = 6;
constexpr std::size_t bigEndianMainHeaderSize = 5;
constexpr std::size_t streamHeaderSize = 16;
// That is 260 units of UTF-16.
constexpr std::uint32_t longestName = 520;  // bytes

// Both directions share piece_, dataLeft_ and stream_. Backup gives out a piece (header and name),
// then the data of that stream, then the next piece. Restore is a state machine: write gathers
// pieceSize_ bytes in piece_, and takePiece interprets them and sets expect_ and pieceSize_ for
// what follows.
class NamedStreams : public Mechanism {
public:
    using Mechanism::Mechanism;

    Rc beginRead(std::uint64_t& size) override;
    Rc read(std::span<std::uint8_t> room, std::size_t& count) override;
    Rc beginWrite(std::uint64_t size) override;
    Rc write(ByteView bytes) override;

private:
    Rc nextToRead();
    Rc readData(std::span<std::uint8_t> room, std::size_t& count);

    // What the block holds next when it is written back.
    enum class Expect : std::uint8_t { mainHeader, streamHeader, name, eitherName, wideName, data, nothing };
    Rc takePiece();
    Rc takeMainHeader();
    Rc takeStreamHeader();
    Rc takeName();
    Rc makeStream(bool narrow);
    Rc endStream();
    void leaveOut();
    Rc writeData(ByteView bytes);
    void warnOfMagic(ByteView bytes);

    std::vector<NamedStreamInfo> streams_;
    std::size_t next_ = 0;

    std::vector<std::uint8_t> piece_;  // a header or name: on its way out, or being put together
    std::size_t pieceDone_ = 0;

    FileHandle stream_;
    std::u16string streamName_, firstLeftOut_;
    std::uint32_t leftOut_ = 0;
    // Bytes of the current stream's data that are still to be given or still to come.
    std::uint64_t dataLeft_ = 0;

    Expect expect_ = Expect::mainHeader;
    // When piece_ has reached this size, takePiece gets it.
    std::size_t pieceSize_ = 0;
    std::uint64_t blockLeft_ = 0;  // bytes behind what was taken
    ByteOrder order_ = ByteOrder::little;
    std::uint32_t count_ = 0;
    std::uint32_t finished_ = 0;
    // How many bytes of the magic number were matched last; kept between calls, since it may be
    // split over two buffers.
    std::size_t magicSeen_ = 0;
    bool warned_ = false;
};

// --- Backup ---

Rc NamedStreams::beginRead(std::uint64_t& size) {
    BackupStreamInfo info;
    if (const Rc rc = GetBackupStreamInfo(object_.file.get(), object_.isRoot, info); rc.failed()) return rc;
    const depAttrib_t& announced = object_.attrib.dep;
    // The numbers announced earlier no longer hold, so the object is marked as changed; the block
    // itself follows the new list.
    if (info.streams.size() != announced.numberOfNamedStreams ||
        info.namedStreamBytes != announced.totalNamedStreamSize)
        object_.changed = true;
    streams_ = std::move(info.streams);
    size = 0;
    if (streams_.empty()) return {};
    // The 2 is for the zero bytes behind a name. One stream "ab" with 10 bytes of data: 6 + 18 +
    // (4 + 10) = 38.
    size = mainHeaderSize + (streamHeaderSize + 2) * streams_.size() + info.namedStreamBytes;
    piece_.resize(mainHeaderSize);
    ByteWriter header(piece_, ByteOrder::little);
    header.u16(1);
    header.u32(static_cast<std::uint32_t>(streams_.size()));
    return {};
}

Rc NamedStreams::nextToRead() {
    // Relies on the caller to stop at the size from beginRead: as long as bytes of the block
    // remain, there is another stream.
    const NamedStreamInfo& stream = streams_[next_++];
    const auto nameSize = static_cast<std::uint32_t>(2 * stream.name.size());
    piece_.assign(streamHeaderSize + nameSize + 2, 0);
    pieceDone_ = 0;
    ByteWriter header(piece_, ByteOrder::little);
    header.u32(magic);
    header.u32(nameSize);
    header.u64(stream.size);
    for (const char16_t unit : stream.name) header.u16(unit);
    dataLeft_ = stream.size;
    const Rc rc = openNamedStream(object_, stream.name, GENERIC_READ, OPEN_EXISTING, stream_);
    return rc == rc::notFound ? Rc() : rc;  // gone by now: zeros
}

Rc NamedStreams::readData(std::span<std::uint8_t> room, std::size_t& count) {
    // A stream that has grown since it was listed is cut at the size its header gives.
    room = room.first(static_cast<std::size_t>(std::min<std::uint64_t>(room.size(), dataLeft_)));
    DWORD done = 0;
    if (stream_.isOpen() &&
        !ReadFile(stream_.get(), room.data(), static_cast<DWORD>(room.size()), &done, nullptr))
        return TransWin32RC(GetLastError(), u"NTNamedStreamRead(): ReadFile", object_.snapshotErrors());
    count = done;
    // The stream is gone or shorter than its header says, and zeros fill the rest. With 100 bytes
    // announced and 60 left, one call gives the 60 and a later one 40 zeros.
    if (done == 0) {
        // The other streams still have to be found behind it.
        object_.changed = true;
        std::memset(room.data(), 0, room.size());
        count = room.size();
    }
    dataLeft_ -= count;
    return {};
}

Rc NamedStreams::read(std::span<std::uint8_t> room, std::size_t& count) {
    // A call gives bytes of a piece or of data, not of both, so count can be less than the room
    // although more follows.
    if (pieceDone_ == piece_.size() && dataLeft_ > 0) return readData(room, count);
    if (pieceDone_ == piece_.size())
        if (const Rc rc = nextToRead(); rc.failed()) return rc;
    count = std::min(room.size(), piece_.size() - pieceDone_);
    std::memcpy(room.data(), piece_.data() + pieceDone_, count);
    pieceDone_ += count;
    return {};
}

// --- Restore ---

Rc NamedStreams::beginWrite(std::uint64_t size) {
    expect_ = Expect::mainHeader;
    // One byte first: it decides the byte order, and with it how long the main header is.
    pieceSize_ = 1;
    piece_.clear();
    blockLeft_ = size;
    finished_ = 0;
    return object_.create();
}

Rc NamedStreams::takeMainHeader() {
    // Runs twice. For 01 00 03 00 00 00 the first call sees only 01, chooses little-endian and
    // asks for 6 bytes; the second reads version 1 and 3 streams.
    order_ = piece_[0] < 2 ? ByteOrder::little : ByteOrder::big;
    pieceSize_ = order_ == ByteOrder::little ? mainHeaderSize : bigEndianMainHeaderSize;
    if (piece_.size() < pieceSize_) return {};
    ByteReader header(piece_, order_);
    const std::uint16_t version = order_ == ByteOrder::little ? header.u16() : header.u8();
    if (version < 1 || version > 3) return rc::attributesUnreadable;
    count_ = header.u32();
    expect_ = count_ ? Expect::streamHeader : Expect::nothing;
    pieceSize_ = streamHeaderSize;
    piece_.clear();
    return {};
}

Rc NamedStreams::takeStreamHeader() {
    ByteReader header(piece_, order_);
    if (header.u32() != magic) return rc::attributesUnreadable;
    const std::uint32_t nameSize = header.u32();
    dataLeft_ = header.u64();
    // At least one zero byte must follow the name. This also keeps the subtraction below from
    // wrapping around.
    if (nameSize == 0 || nameSize > longestName || nameSize >= blockLeft_) return rc::streamDamaged;

    // Old producers wrote the halves of a large length the wrong way round.
    const std::uint64_t most = blockLeft_ - nameSize - 1;
    // A length of 5 written as 0x0000000500000000 is more than the block has left; with its halves
    // exchanged it is 5 again.
    const std::uint64_t exchanged = dataLeft_ << 32 | dataLeft_ >> 32;
    const bool fits = dataLeft_ <= most || testFlag(TEST_NTFORCE64STREAMRES);
    if (testFlag(TEST_NT371STREAMBUG) || !fits) dataLeft_ = exchanged;
    if (dataLeft_ > most) return rc::streamDamaged;
    expect_ = Expect::name;
    // The name and one zero byte; whether a second one belongs to it is for takeName to find out.
    pieceSize_ = nameSize + 1;
    piece_.clear();
    return {};
}

// One zero byte came behind the name: all of a narrow name's end, half of a wide one's.
Rc NamedStreams::takeName() {
    const ByteView name = ByteView(piece_).first(piece_.size() - 1);
    const bool last = finished_ + 1 == count_;
    // UTF-16 has an even number of bytes, so this name is narrow.
    if (name.size() % 2 != 0) return makeStream(true);
    // A zero inside the name is half of a UTF-16 unit, as in 61 00 62 00 for "ab".
    if (std::ranges::find(name, 0) != name.end()) {
        expect_ = Expect::wideName;
    } else if (last) {
        // Behind the last name there may be no further byte to look at, so the sizes decide: if
        // exactly the data is left, the name had a single zero byte.
        if (blockLeft_ == dataLeft_) return makeStream(true);
        expect_ = Expect::wideName;
    } else {
        // Neither length nor content decides, for UTF-16 such as E5 65 2C 67 has no zero either.
        // The next byte has to tell; write looks at it.
        expect_ = Expect::eitherName;
    }
    // One more byte goes into piece_, the second zero of a wide name.
    ++pieceSize_;
    return {};
}

Rc NamedStreams::makeStream(bool narrow) {
    warnOfMagic(piece_);
    piece_.resize(piece_.size() - (narrow ? 1 : 2));
    std::u16string name;
    if (narrow) {
        name = toUtf16(std::string(piece_.begin(), piece_.end()));
    } else {
        ByteReader text(piece_);
        name = takeUtf16(text, piece_.size() / 2);
    }
    piece_.clear();
    if (name.empty()) return rc::streamDamaged;
    // The length is given because the first character is a zero, at which the view would otherwise
    // end.
    constexpr std::u16string_view notInNames(u"\0\\/:", 4);
    if (name.find_first_of(notInNames) != name.npos) return rc::streamNotCreated;
    streamName_ = std::move(name);
    const bool isRefused = object_.withoutSpecialRights && streamName_ == capabilitiesStream;
    if (isRefused)
        nlPrintf(17200, object_.name);
    else if (streamName_ == capabilitiesStream && WithoutSpecialRights::stands())
        WithoutSpecialRights::lose(object_.name);
    // A refused stream is neither opened nor counted as left out; writeData then passes over its
    // data.
    if (!isRefused && openNamedStream(object_, streamName_, GENERIC_WRITE, CREATE_ALWAYS, stream_).failed())
        leaveOut();
    expect_ = Expect::data;
    // No data means no call of writeData, so the stream has to be ended here.
    return dataLeft_ ? Rc() : endStream();
}

Rc NamedStreams::endStream() {
    magicSeen_ = 0;
    expect_ = ++finished_ == count_ ? Expect::nothing : Expect::streamHeader;
    pieceSize_ = streamHeaderSize;
    // Closing can still fail. This comes before the message below, so that the last stream is in
    // its count too.
    if (stream_.isOpen() && stream_.close().failed()) leaveOut();
    if (streamName_ == windowsKeyStream && !isEncipheredByWindows(object_.nameNow()))
        nlPrintf(15663, object_.name);
    if (expect_ == Expect::nothing && leftOut_) nlPrintf(2629, object_.name, leftOut_, firstLeftOut_);
    return {};
}

// The file system may know no streams, not this one from this user, or have no room for it. The
// object comes back without it, and without half of it.
void NamedStreams::leaveOut() {
    // Closed before the removal. From here on writeData finds no open stream and drops the rest of
    // the data.
    stream_ = FileHandle();
    // The result does not matter: the stream may never have come into being.
    static_cast<void>(removeStreamOf(object_.file.get(), streamName_));
    if (leftOut_++ == 0) firstLeftOut_ = streamName_;
}

Rc NamedStreams::writeData(ByteView bytes) {
    warnOfMagic(bytes);
    const auto size = static_cast<DWORD>(bytes.size());
    DWORD done = 0;
    const bool written =
        !stream_.isOpen() || (WriteFile(stream_.get(), bytes.data(), size, &done, nullptr) && done == size);
    if (!written) leaveOut();
    // Counted even if nothing was written, or the next stream's header would not be found.
    dataLeft_ -= size;
    return dataLeft_ ? Rc() : endStream();
}

// A stream that ended early in an old backup has the next one's beginning in its data.
void NamedStreams::warnOfMagic(ByteView bytes) {
    constexpr std::uint8_t sequence[] = {0x49, 0x89, 0x23, 0x56};
    for (const std::uint8_t byte : bytes) {
        // After a mismatch the byte may itself begin the sequence: 49 49 89 23 56 is found. Going
        // back to the first byte is enough, since 49 occurs nowhere else in it.
        magicSeen_ = byte == sequence[magicSeen_] ? magicSeen_ + 1 : byte == sequence[0];
        if (magicSeen_ < std::size(sequence)) continue;
        magicSeen_ = 0;
        if (!warned_) nlPrintf(2049, object_.name);
        warned_ = true;
    }
}

Rc NamedStreams::takePiece() {
    switch (expect_) {
        case Expect::mainHeader:
            return takeMainHeader();
        case Expect::streamHeader:
            return takeStreamHeader();
        case Expect::name:
            return takeName();
        // A wide name, or an undecided one whose next byte was zero: both now end in two zero
        // bytes. Data does not come here, as write passes it to writeData.
        default:
            return makeStream(false);
    }
}

Rc NamedStreams::write(ByteView bytes) {
    // Bytes behind the last stream are ignored.
    while (!bytes.empty() && expect_ != Expect::nothing) {
        // The byte is not a second zero, so it already belongs to the data or, if there is none,
        // to the next header. makeStream takes nothing from bytes, and the loop looks at the same
        // byte again in the new state.
        if (expect_ == Expect::eitherName && bytes[0] != 0) {
            if (const Rc rc = makeStream(true); rc.failed()) return rc;
            continue;
        }
        const std::uint64_t wanted = expect_ == Expect::data ? dataLeft_ : pieceSize_ - piece_.size();
        const ByteView part =
            bytes.first(static_cast<std::size_t>(std::min<std::uint64_t>(bytes.size(), wanted)));
        bytes = bytes.subspan(part.size());
        // Before takePiece, for takeStreamHeader and takeName compare lengths with what is left
        // behind the piece.
        blockLeft_ -= part.size();
        Rc rc;
        if (expect_ == Expect::data) {
            rc = writeData(part);
        } else {
            piece_.insert(piece_.end(), part.begin(), part.end());
            if (piece_.size() == pieceSize_) rc = takePiece();
        }
        if (rc.failed()) return rc;
    }
    return {};
}

}  // namespace

Rc openNamedStream(DataHandle& object, std::u16string_view stream, DWORD access, DWORD disposition,
                   FileHandle& file) {
    file = FileHandle(openStreamOf(object.file.get(), stream, access, disposition));
    if (file.isOpen()) return {};
    // Taken before the trace call, which could change it.
    const DWORD error = GetLastError();
    traceErrorMsg(TR_FILEOPS, "openNamedStream(): error %u for '%s:%s'\n", error, object.name, stream);
    return TransWin32RC(error, u"openNamedStream()", object.snapshotErrors());
}

void removeNamedStreams(const DataHandle& object) {
    BackupStreamInfo info;
    // Done as far as possible: without a list nothing is removed, a stream that can't be removed
    // is traced and passed over, and the caller learns of neither.
    if (GetNamedStreamInfo(object.file.get(), info).failed()) return;
    for (const NamedStreamInfo& stream : info.streams) {
        if (const DWORD error = removeStreamOf(object.file.get(), stream.name))
            ZAR_TRACE(TR_FILEOPS, "'%s' keeps its stream '%s': error %u\n", object.name, stream.name, error);
    }
}

std::unique_ptr<Mechanism> newNamedStreams(DataHandle& object) {
    if (object.streamFormat || object.rawEncrypted() || !(object.fsType.flags & FILE_NAMED_STREAMS))
        return nullptr;
    // The number announced earlier decides; if it was 0, streams added since are not looked for.
    if (object.reading() && object.attrib.dep.numberOfNamedStreams == 0) return nullptr;
    return std::make_unique<NamedStreams>(object);
}

}  // namespace zar
