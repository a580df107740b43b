// Chunks of deduplicated data: whether the server has one, and the mark of one that is
// sent. rc::commEnded for servers without deduplication.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"
#include "base/text/bytes.h"

namespace zar {

class SessionObject;

struct ChunkName {
    ByteView digest;
    std::uint32_t length = 0;
    bool isSha256 = false;
};

Rc cuDedupChunkQry(SessionObject& session, const ChunkName& chunk, std::u16string_view storagePool);
// Whether the server has it; an answer about another chunk gives rc::outOfSequence.
Rc cuGetDedupChunkQryResp(SessionObject& session, const ChunkName& chunk, bool& found);

Rc cuDistDedupChunk(SessionObject& session, const ChunkName& chunk, bool compressed, bool sendData,
                    bool found);

}  // namespace zar
