// Reads parts of objects as they are restored: without the verbs and chunks that they lie in, and no more
// of them than it must. What it brings has been checked, block by block or chunk by chunk.
//
// A machine that runs from its backup reads so, a few thousand bytes at a time from anywhere in its disks:
// what is known of the last objects is kept, so that a read costs one look at the disk.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

#include "base/files/files.h"
#include "base/rc.h"
#include "storage/containers/containers.h"
#include "storage/containers/found_objects.h"
#include "storage/containers/part_sums.h"
#include "storage/containers/pieces.h"

namespace zar {

class ObjectStore;

class PartReader {
public:
    PartReader(ObjectStore& store, Asker asker) : store_(store), found_(std::move(asker)) {}

    // The object that is read from now on. The failures are those of FoundObjects.
    Rc open(std::uint64_t id);
    bool isAt(std::uint64_t id) const { return object_ && object_->id == id; }
    std::uint64_t size() const { return object_->size; }
    bool leadsGroup() const { return object_->place.has(StoredVersion::isLeader); }
    // All of the room, which lies within the object. rc::crcMismatch for data that is not what was stored.
    Rc read(std::uint64_t offset, std::span<std::uint8_t> room);

private:
    // So many bytes of the object that lie together.
    struct Segment {
        std::uint64_t offset = 0, length = 0;
        enum class In : std::uint8_t { stream, own, piece } in = In::stream;
        std::uint64_t at = 0;  // in the stream, or in `own`; the piece's place among those of the object
    };
    struct Piece {
        StoredPiece stored;
        std::vector<std::uint32_t> sums;  // once it was found sound; none of a compressed one
    };
    struct Object {
        std::uint64_t id = 0, size = 0;
        FoundObjects::Place place;
        std::vector<Segment> segments;
        std::vector<std::uint32_t> sums;
        std::vector<std::uint8_t> own;  // what it has beside its chunks, or all of a small one
        std::vector<Piece> pieces;
        std::size_t memory() const;
    };
    struct Expanded {
        std::uint64_t piece = 0;
        std::vector<std::uint8_t> bytes;
    };

    // Of a stream that the server has packed.
    struct PlainBlock {
        std::uint32_t container = 0;
        std::uint64_t start = 0;
        std::vector<std::uint8_t> bytes;
    };

    Rc load(std::uint64_t id);
    Rc addOwnBytes(Object& object);
    Rc checkAll(Object& object);
    void add(Object& object, Segment::In in, std::uint64_t at, std::uint64_t length);
    Rc readOnce(std::uint64_t offset, std::span<std::uint8_t> room);
    Rc readChecked(const StoredStream& stream, const std::vector<std::uint32_t>& sums, std::uint64_t at,
                   std::span<std::uint8_t> room);
    Rc readPiece(Piece& piece, std::uint64_t at, std::span<std::uint8_t> room);
    Rc readContainer(const StoredStream& stream, std::uint64_t at, std::span<std::uint8_t> room);
    Rc placesIn(const StoredStream& stream, const BlockPlaces*& places);
    Rc readBlock(const StoredStream& stream, const BlockPlaces& places, std::size_t block,
                 std::size_t skipped, std::span<std::uint8_t> room);
    Rc open(std::uint32_t container, const FileHandle*& file);
    Rc readStored(std::uint32_t container, std::uint64_t position, std::span<std::uint8_t> room);
    void forgetOthers();

    ObjectStore& store_;
    FoundObjects found_;
    std::list<Object> objects_;  // the one that was read last is the first
    std::map<std::uint64_t, std::list<Object>::iterator> byId_;
    Object* object_ = nullptr;
    std::map<std::uint32_t, FileHandle> containers_;
    std::list<Expanded> expanded_;
    std::vector<std::uint8_t> blocks_, packed_;
    std::map<std::pair<std::uint32_t, std::uint64_t>, BlockPlaces> places_;  // by where the stream begins
    std::list<PlainBlock> plainBlocks_;  // the one that was read last is the first
    std::uint64_t badPiece_ = 0;         // that the last failure has found
};

}  // namespace zar
