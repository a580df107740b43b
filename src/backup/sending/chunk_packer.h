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
    ChunkPacker(PackingTools& tools, const TxnItem& item, ChunkReader& reader, DataVerbs& verbs,
                ByteCounts& bytes)
        : tools_(tools), item_(item), reader_(reader), verbs_(verbs), bytes_(bytes) {}

    // Once.
    Rc pack();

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
    ByteCounts& bytes_;
    bool hasChunks_ = false;
};

}  // namespace zar
