// Puts the data stream of a deduplicated object into verbs: its metadata as it is, its data as
// chunks, of which only those travel that the server has not got.
#pragma once

#include <cstddef>
#include <cstdint>

#include "backup/sending/chunk_reader.h"
#include "backup/sending/data_verbs.h"
#include "backup/sending/packing_tools.h"

namespace zar {

class ChunkPacker {
public:
    // All of them outlive it.
    ChunkPacker(PackingTools& tools, const TxnItem& item, ChunkReader& reader, DataVerbs& verbs)
        : tools_(tools), item_(item), reader_(reader), verbs_(verbs) {}

    // Once.
    Rc pack();

    std::uint64_t bytesRead() const { return bytesRead_; }
    std::uint64_t bytesSent() const { return bytesSent_; }

private:
    Rc put(const ChunkReader::Block& block);
    Rc beginPart(sendMarkerState marker);
    Rc putHole(const ChunkReader::Block& block);
    Rc putChunk(std::size_t index, const ChunkId& chunk, ByteView bytes);
    Rc put(ByteView bytes);

    PackingTools& tools_;
    const TxnItem& item_;
    ChunkReader& reader_;
    DataVerbs& verbs_;
    std::uint64_t bytesRead_ = 0, bytesSent_ = 0;
    bool hasChunks_ = false;
};

}  // namespace zar
