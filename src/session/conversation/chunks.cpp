#include "session/conversation/chunks.h"

#include <algorithm>

#include "options/codes.h"
#include "session/codes.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "wire/dedup_verbs.h"

namespace zar {

Rc cuDedupChunkQry(SessionObject& session, const ChunkName& chunk, std::u16string_view storagePool) {
    verb::DedupChunkQry query;
    if (chunk.isSha256) query.version = verb::withSha256;
    query.chunkLength = chunk.length;
    query.SHAvalue = chunk.digest;
    query.storagePoolName = storagePool;
    return send(session, query);
}

Rc cuGetDedupChunkQryResp(SessionObject& session, const ChunkName& chunk, bool& found) {
    found = false;
    Received<verb::DedupChunkQryResp> answer;
    if (Rc rc = receive(session, answer); rc.failed()) return rc;
    if (answer->found == 0) return {};
    if (answer->chunkLength != chunk.length || !std::ranges::equal(answer->SHAvalue, chunk.digest))
        return rc::outOfSequence;
    found = true;
    return {};
}

Rc cuDistDedupChunk(SessionObject& session, const ChunkName& chunk, bool compressed, bool sendData,
                    bool found) {
    if (!sessTestFuncMap(session, ServerFunction::version6_2)) return rc::commEnded;
    verb::DistDedupChunk mark;
    if (chunk.isSha256) mark.version = verb::withSha256;
    mark.chunkLength = chunk.length;
    mark.SHAvalue = chunk.digest;
    mark.compressed = compressed;
    mark.sendData = sendData;
    mark.found = found;
    return send(session, mark);
}

}  // namespace zar
