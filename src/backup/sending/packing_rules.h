// How the data streams of a transaction are put into verbs.
//
// Metadata and data travel as two parts where the server knows markers. Each part begins with
// a header that tells how its bytes were treated, and is a compressed and enciphered stream
// of its own:
//
//      0  0x80                       6  check value of the encryption key: 4, or 0
//      1  version: 5                10  0; 1 for deduplicated data
//      2  1 when compressed
//      3  cipher: 0x80 + its bit, or 0
//      4  build and modification of the writer: 2 x 1
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "backup/transactions/transaction_item.h"
#include "base/secret.h"
#include "filedata/backup_stream.h"
#include "reduction/cipher.h"
#include "reduction/dedup/chunking.h"
#include "status/codes.h"

namespace zar {

class ServerCorrTable;
class SessionObject;
class dcObj;

// What holds for all objects of a transaction.
struct PackingRules {
    sendMarkerState marker;                   // as every stream begins
    std::size_t verbCapacity;                 // for data
    bool compressAlways;                      // also what grows by it
    const Secret& serversKey;                 // for objects that are enciphered without a key of their own
    const ChunkTiers* chunks;                 // null: nothing is deduplicated
    bool serverSums = false;                  // see verb::sumsChunks
    std::shared_ptr<dcObj> deltas = nullptr;  // null: all files go whole
    std::u16string node = {};                 // whose backups they become
    std::shared_ptr<const ServerCorrTable> fileSpaces = nullptr;  // of the node, as the run found them
};
PackingRules packingRulesFor(SessionObject& session, bool compressAlways, const ChunkTiers* chunks);

// What is enciphered is never deduplicated.
bool travelsInChunks(const TxnItem& item, const PackingRules& rules);

// In front of each part.
inline constexpr std::size_t dataHeaderSize = 11;
void putDataHeader(std::span<std::uint8_t> room, bool compressed, const Crypto* cipher, bool inChunks);

}  // namespace zar
