#include "storage/containers/part_reader.h"

#include <algorithm>
#include <cstring>

#include "base/codes.h"
#include "session/codes.h"
#include "storage/catalogue/packed_bytes.h"
#include "storage/containers/piece_reader.h"
#include "storage/containers/stored_verbs.h"
#include "storage/object_store.h"
#include "wire/data_verbs.h"

namespace zar {
namespace {

constexpr std::size_t dataHeaderSize = 11;  // in front of the data of each object
constexpr std::size_t mostPlaces = 256;
constexpr std::size_t mostMemory = 64 << 20, mostContainers = 64, mostExpanded = 8, mostBlocks = 32;

}  // namespace

std::size_t PartReader::Object::memory() const {
    return sizeof *this + segments.size() * sizeof(Segment) + sums.size() * sizeof(std::uint32_t) +
           own.size() + pieces.size() * sizeof(Piece);
}

// --- Objects ---

Rc PartReader::open(std::uint64_t id) {
    if (const auto known = byId_.find(id); known != byId_.end()) {
        // It may have been deleted since, or be no longer for this node.
        CataloguePool::Lease catalogue;
        FoundObjects::Place now;
        Rc rc = store_.catalogues.borrow(catalogue);
        if (rc.ok()) rc = found_.find(*catalogue, id, now);
        if (rc.failed()) return rc;
    }
    if (const auto known = byId_.find(id); known != byId_.end())
        objects_.splice(objects_.begin(), objects_, known->second);
    else if (const Rc rc = load(id); rc.failed())
        return rc;
    object_ = &objects_.front();
    forgetOthers();
    return {};
}

void PartReader::forgetOthers() {
    std::size_t memory = 0;
    for (auto object = objects_.begin(); object != objects_.end();) {
        memory += object->memory();
        if (memory <= mostMemory || object == objects_.begin()) {
            ++object;
            continue;
        }
        byId_.erase(object->id);
        object = objects_.erase(object);
    }
}

void PartReader::add(Object& object, Segment::In in, std::uint64_t at, std::uint64_t length) {
    if (length == 0) return;
    object.segments.push_back({object.size, length, in, at});
    object.size += length;
}

Rc PartReader::load(std::uint64_t id) {
    CataloguePool::Lease catalogue;
    if (const Rc rc = store_.catalogues.borrow(catalogue); rc.failed()) return rc;
    Object object;
    object.id = id;
    Rc rc;
    {
        const SqlMoment moment(catalogue->sql());
        rc = found_.find(*catalogue, id, object.place);
        std::vector<std::uint64_t> pieces;
        if (rc.ok() && object.place.has(StoredVersion::hasPieces))
            rc = piecesOf(catalogue->sql(), id, pieces);
        for (const std::uint64_t piece : pieces)
            if (rc.ok()) rc = findPiece(catalogue->sql(), piece, object.pieces.emplace_back().stored);
        if (rc.ok() && object.place.has(StoredVersion::hasChecks)) {
            SqlRows row = catalogue->sql().query("SELECT sums FROM checks WHERE version = ?", id);
            PartSums sums;
            if (row.next() && sums.unpack(row.bytes(0))) {
                std::uint64_t at = 0;
                for (const VerbRun& run : sums.runs)
                    for (std::uint64_t i = 0; i < run.count; ++i, at += run.size)
                        add(object, Segment::In::stream, at + run.header, run.size - run.header);
                object.sums = std::move(sums.sums);
                // Older ones leave out the last.
                if (object.sums.size() * checkedBlock < object.place.stream.sent())
                    object.sums.push_back(object.place.stream.crc);
            }
            rc = row.result();
        }
    }
    if (rc.failed()) return rc;
    if (object.place.isPacked())
        rc = addOwnBytes(object);
    else if (object.segments.empty() && object.place.stream.length != 0)
        rc = checkAll(object);
    if (rc.failed()) {
        if (rc == rc::crcMismatch) {
            (void)catalogue->noteDamage(id);
            (void)noteDamagedPieces(store_.containers, catalogue->sql(), id);
        }
        return rc;
    }
    objects_.push_front(std::move(object));
    byId_[id] = objects_.begin();
    return {};
}

// The stream of a small object, or what there is beside the chunks of a large one.
Rc PartReader::addOwnBytes(Object& object) {
    const StoredStream& stream = object.place.stream;
    if (stream.length > mostBesideChunks) return rc::crcMismatch;
    std::vector<std::uint8_t> packed(static_cast<std::size_t>(stream.length));
    if (const Rc rc = readContainer(stream, 0, packed); rc.failed()) return rc;
    if (streamChecksum(packed, 0) != stream.crc || !unpackBytes(packed, object.own)) return rc::crcMismatch;
    if (!object.pieces.empty()) fillInSize(object.own, object.pieces.front().stored.chunk.size);
    std::size_t at = 0, piece = 0;
    bool first = true;
    while (at < object.own.size()) {
        const auto verb = VerbView::of(ByteView(object.own).subspan(at));
        if (!verb) return rc::crcMismatch;
        if (isPieceMark(*verb)) {
            if (piece == object.pieces.size()) return rc::crcMismatch;
            add(object, Segment::In::piece, piece, object.pieces[piece].stored.chunk.size);
            ++piece;
        } else if (verb->is<verb::Data>() || verb->is<verb::ExtData>()) {
            const std::size_t header = std::exchange(first, false) ? dataHeaderSize : 0;
            if (verb->body().size() < header) return rc::crcMismatch;
            add(object, Segment::In::own, at + verb->size() - verb->body().size() + header,
                verb->body().size() - header);
        }
        at += verb->size();
    }
    return {};
}

// One without sums of its parts: they are made now, from all of it.
Rc PartReader::checkAll(Object& object) {
    const StoredStream& stream = object.place.stream;
    ContainerStore::Reader reader;
    if (const Rc rc = reader.open(store_.containers, stream); rc.failed()) return rc;
    BlockSums sums;
    StoredVerbs verbs(stream.sent(), [&](std::span<std::uint8_t> room) {
        const Rc rc = reader.read(room);
        if (rc.ok()) sums.add(room);
        return rc;
    });
    std::vector<std::uint8_t> room(verbBufferSize);
    std::uint64_t at = 0;
    while (!verbs.atEnd()) {
        std::size_t size = 0;
        if (const Rc rc = verbs.next(room, size); rc.failed()) return rc::crcMismatch;
        const auto verb = VerbView::of(ByteView(room).first(size));
        if (!verb) return rc::crcMismatch;
        if (verb->is<verb::Data>() || verb->is<verb::ExtData>()) {
            const std::size_t header =
                size - verb->body().size() + (object.segments.empty() ? dataHeaderSize : 0);
            if (size < header) return rc::crcMismatch;
            add(object, Segment::In::stream, at + header, size - header);
        }
        at += size;
    }
    object.sums = sums.all();
    return reader.sound() ? rc::success : rc::crcMismatch;
}

// --- Reading ---

Rc PartReader::read(std::uint64_t offset, std::span<std::uint8_t> room) {
    const Rc rc = readOnce(offset, room);
    if (rc.ok()) return rc;
    // Its data may have moved since it was looked up.
    const std::uint64_t id = object_->id;
    badPiece_ = 0;
    objects_.pop_front();
    byId_.erase(id);
    object_ = nullptr;
    containers_.clear();
    places_.clear();
    plainBlocks_.clear();
    if (const Rc again = open(id); again.failed()) return again;
    if (offset + room.size() > object_->size) return rc::crcMismatch;
    const Rc last = readOnce(offset, room);
    if (last.failed()) {
        CataloguePool::Lease catalogue;
        if (store_.catalogues.borrow(catalogue).ok()) {
            (void)catalogue->noteDamage(id);
            (void)noteDamagedPieces(store_.containers, catalogue->sql(), id);
            if (badPiece_ != 0) (void)notePieceDamage(catalogue->sql(), badPiece_, true);
        }
    }
    return last.ok() ? last : rc::crcMismatch;
}

Rc PartReader::readOnce(std::uint64_t offset, std::span<std::uint8_t> room) {
    auto segment = std::ranges::upper_bound(object_->segments, offset, {}, &Segment::offset);
    for (--segment; !room.empty(); ++segment) {
        const std::uint64_t skipped = offset - segment->offset;
        const auto some = room.first(
            static_cast<std::size_t>(std::min<std::uint64_t>(room.size(), segment->length - skipped)));
        Rc rc;
        switch (segment->in) {
            case Segment::In::stream:
                rc = readChecked(object_->place.stream, object_->sums, segment->at + skipped, some);
                break;
            case Segment::In::own:
                std::memcpy(some.data(), object_->own.data() + segment->at + skipped, some.size());
                break;
            case Segment::In::piece:
                rc = readPiece(object_->pieces[segment->at], skipped, some);
                break;
        }
        if (rc.failed()) return rc;
        offset += some.size();
        room = room.subspan(some.size());
    }
    return {};
}

// Whole blocks, each with the checksum before and behind it.
Rc PartReader::readChecked(const StoredStream& stream, const std::vector<std::uint32_t>& sums,
                           std::uint64_t at, std::span<std::uint8_t> room) {
    const std::uint64_t first = at / checkedBlock, start = first * checkedBlock;
    const std::uint64_t end =
        std::min((at + room.size() + checkedBlock - 1) / checkedBlock * checkedBlock, stream.sent());
    if (at + room.size() > stream.sent() || sums.size() < (end + checkedBlock - 1) / checkedBlock)
        return rc::crcMismatch;
    if (blocks_.size() < end - start) blocks_.resize(static_cast<std::size_t>(end - start));
    const std::span<std::uint8_t> blocks = std::span(blocks_).first(static_cast<std::size_t>(end - start));
    if (const Rc rc = readContainer(stream, start, blocks); rc.failed()) return rc;
    std::size_t block = static_cast<std::size_t>(first);
    for (ByteView left = blocks; !left.empty(); ++block) {
        const ByteView one = left.first(std::min<std::size_t>(left.size(), checkedBlock));
        if (streamChecksum(one, block == 0 ? 0 : sums[block - 1]) != sums[block]) return rc::crcMismatch;
        left = left.subspan(one.size());
    }
    std::memcpy(room.data(), blocks.data() + (at - start), room.size());
    return {};
}

Rc PartReader::readPiece(Piece& piece, std::uint64_t at, std::span<std::uint8_t> room) {
    const StoredPiece& stored = piece.stored;
    if (!stored.isPossible()) return rc::crcMismatch;
    if (!piece.sums.empty()) return readChecked(stored.stream, piece.sums, at, room);
    auto known = std::ranges::find(expanded_, stored.id, &Expanded::piece);
    if (known == expanded_.end()) {
        const auto size = static_cast<std::size_t>(stored.stream.sent());
        blocks_.resize(std::max(blocks_.size(), size));
        const std::span<std::uint8_t> all = std::span(blocks_).first(size);
        if (const Rc rc = readContainer(stored.stream, 0, all); rc.failed()) return rc;
        Expanded one{stored.id, {}};
        if (!stored.compressed)
            one.bytes.assign(all.begin(), all.end());
        else if (const Rc rc = expandChunk(all, stored.chunk.size, one.bytes); rc.failed())
            return rc;
        ChunkProof proof;
        if (!(proof.begin(stored.chunk, false).ok() && proof.add(one.bytes).ok() && proof.end().ok())) {
            badPiece_ = stored.id;
            return rc::crcMismatch;
        }
        if (!stored.compressed) {
            BlockSums sums;
            sums.add(one.bytes);
            piece.sums = sums.all();
        }
        expanded_.push_front(std::move(one));
        known = expanded_.begin();
        if (expanded_.size() > mostExpanded) expanded_.pop_back();
    }
    if (at + room.size() > known->bytes.size()) return rc::crcMismatch;
    std::memcpy(room.data(), known->bytes.data() + at, room.size());
    return {};
}

Rc PartReader::readContainer(const StoredStream& stream, std::uint64_t at, std::span<std::uint8_t> room) {
    if (at + room.size() > stream.sent()) return rc::crcMismatch;
    if (stream.plain == 0) return readStored(stream.container, stream.start + at, room);
    const BlockPlaces* places = nullptr;
    if (const Rc rc = placesIn(stream, places); rc.failed()) return rc;
    while (!room.empty()) {
        const auto block = static_cast<std::size_t>(at / packedBlock);
        const auto skipped = static_cast<std::size_t>(at % packedBlock);
        const auto some = room.first(std::min(room.size(), places->plainSize(block) - skipped));
        if (const Rc rc = readBlock(stream, *places, block, skipped, some); rc.failed()) return rc;
        at += some.size();
        room = room.subspan(some.size());
    }
    return {};
}

Rc PartReader::placesIn(const StoredStream& stream, const BlockPlaces*& places) {
    const std::pair key(stream.container, stream.start);
    if (const auto known = places_.find(key); known != places_.end()) {
        places = &known->second;
        return {};
    }
    const std::uint64_t tableSize = BlockPlaces::tableSize(stream.plain);
    const FileHandle* file = nullptr;
    std::uint64_t size = 0;
    Rc rc = open(stream.container, file);
    if (rc.ok()) rc = sizeOf(*file, size);
    if (rc.failed()) return rc;
    if (stream.length > size || tableSize > stream.length) return rc::crcMismatch;
    std::vector<std::uint8_t> table(static_cast<std::size_t>(tableSize));
    if (rc = readAt(*file, stream.start + stream.length - tableSize, table); rc.failed()) return rc;
    BlockPlaces read;
    if (!read.read(table, stream.length, stream.plain)) return rc::crcMismatch;
    if (places_.size() > mostPlaces) places_.clear();
    places = &(places_[key] = std::move(read));
    return {};
}

// Of one that is read in small parts the rest will be wanted soon.
Rc PartReader::readBlock(const StoredStream& stream, const BlockPlaces& places, std::size_t block,
                         std::size_t skipped, std::span<std::uint8_t> room) {
    const std::uint64_t start = stream.start + places.start(block);
    auto known = std::ranges::find_if(plainBlocks_, [&](const PlainBlock& one) {
        return one.container == stream.container && one.start == start;
    });
    if (known == plainBlocks_.end()) {
        packed_.resize(places.sizeOf(block));
        if (const Rc rc = readStored(stream.container, start, packed_); rc.failed()) return rc;
        const std::size_t size = places.plainSize(block);
        if (room.size() == size) return expandBlock(packed_, room) ? rc::success : rc::crcMismatch;
        PlainBlock one{stream.container, start, std::vector<std::uint8_t>(size)};
        if (!expandBlock(packed_, one.bytes)) return rc::crcMismatch;
        plainBlocks_.push_front(std::move(one));
        if (plainBlocks_.size() > mostBlocks) plainBlocks_.pop_back();
    } else {
        plainBlocks_.splice(plainBlocks_.begin(), plainBlocks_, known);
    }
    std::memcpy(room.data(), plainBlocks_.front().bytes.data() + skipped, room.size());
    return {};
}

Rc PartReader::open(std::uint32_t container, const FileHandle*& file) {
    if (containers_.size() > mostContainers) containers_.clear();
    FileHandle& known = containers_[container];
    file = &known;
    ContainerMark mark;
    return known.isOpen() ? rc::success : store_.containers.openToRead(container, known, mark);
}

Rc PartReader::readStored(std::uint32_t container, std::uint64_t position, std::span<std::uint8_t> room) {
    const FileHandle* file = nullptr;
    const Rc rc = open(container, file);
    return rc.ok() ? readAt(*file, position, room) : rc;
}

}  // namespace zar
