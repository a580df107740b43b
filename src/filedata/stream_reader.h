// Out of an object into its stream: the walk over the SDB vector.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <utility>

#include "filedata/backup_stream.h"
#include "filedata/blocks/mechanism.h"
#include "filedata/blocks/sdb_vector.h"
#include "filedata/data_handle.h"
#include "filedata/holes.h"

namespace zar {

class StreamReader {
public:
    explicit StreamReader(DataHandle& object) : object_(object) {}

    // As fioRead. To a sender that writes `dataHeader` itself, the large holes of a file are data parts
    // without bytes: it finds their size there. The data between them are parts, too. One that sends a single
    // part and passes holes hears of their zeros.
    Rc read(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker);

    // From now on read() ends behind the header of a file's own data, and goes on behind these.
    void leaveFileData() { leavesFileData_ = true; }
    std::uint64_t leftOut() { return std::exchange(leftOut_, 0); }  // bytes, since the last call

    // Of the file, once its data was read.
    const std::vector<SparseRange>& holes() const { return holes_; }

private:
    bool applies(const SdbRow& row) const;
    void beginPart(sendMarkerState& marker);
    Rc nextBlock(sendMarkerState& marker);
    void findHoles(sendMarkerState& marker);
    void beginHole();
    Rc passHole();
    bool putHeaders(std::span<std::uint8_t> room, std::size_t& count, sendMarkerState& marker);
    Rc fill(std::span<std::uint8_t> room, std::size_t& count);
    Rc endBlock();

    DataHandle& object_;
    const SdbRow* row_ = std::begin(sdbVector);
    std::unique_ptr<Mechanism> mechanism_;  // of the block in progress
    std::uint64_t left_ = 0;                // bytes of it that are still due
    bool metadataBegun_ = false;
    bool dataBegun_ = false;
    bool mainHeaderDone_ = false;
    bool blockHeaderDone_ = false;
    bool ranShort_ = false;  // nothing more comes from the mechanism: zeros
    bool leavesFileData_ = false;
    std::uint64_t leftOut_ = 0;
    std::vector<SparseRange> holes_;
    std::size_t hole_ = 0;  // the one that comes next
    bool inHole_ = false, inOnePart_ = false;
};

}  // namespace zar
