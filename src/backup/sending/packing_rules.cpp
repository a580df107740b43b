#include "backup/sending/packing_rules.h"

#include "backup/sending/data_verbs.h"
#include "base/text/bytes.h"
#include "base/trace/trace.h"
#include "session/session.h"
#include "session/session_functions.h"
#include "wire/sign_on_verbs.h"

namespace zar {

PackingRules packingRulesFor(SessionObject& session, bool compressAlways, const ChunkTiers* chunks) {
    sendMarkerState marker;
    marker.markerProtocol =
        sessTestFuncMap(session, ServerFunction::streamMarkers) && !testFlag(TEST_DISABLESTREAMPROTOCOL);
    return {marker,
            SentVerbs::capacityFor(session),
            compressAlways,
            session.attr.generatedKeyPassword,
            chunks,
            session.attr.serverFunctions.has(verb::sumsChunks) && session.attr.mode != SessionMode::lanFree,
            nullptr,
            session.attr.names.node()};
}

bool travelsInChunks(const TxnItem& item, const PackingRules& rules) {
    return rules.chunks && rules.marker.markerProtocol && item.dedup && !item.encryption.on();
}

void putDataHeader(std::span<std::uint8_t> room, bool compressed, const Crypto* cipher, bool inChunks) {
    constexpr std::uint8_t magic = 0x80, version = 5, build = 44, modification = 0;
    ByteWriter header(room);
    header.u8(magic);
    header.u8(version);
    header.u8(compressed);
    header.u8(cipher ? cipher->getAlgorithm() : std::uint8_t{0});
    header.u8(build);
    header.u8(modification);
    header.u32(cipher ? cipher->getVerifyLen() : 0);
    header.u8(inChunks);
    ZAR_TRACE(TR_FDB, "fdb: vers: %d, comp: %d, encr: %#2.2x, in chunks: %d\n", version, compressed,
              cipher ? cipher->getAlgorithm() : std::uint8_t{0}, inChunks);
}

}  // namespace zar
