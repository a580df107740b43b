// Client-side deduplication: how files are cut into chunks, which chunks the
// server has already, and the mark in front of each chunk of a data stream.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/fields.h"

namespace zar::verb {

struct DedupParmsQry : Verb<0x4400, 15> {
    std::uint8_t version = 2;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", fixedPart);
    }
};

// Tiers 2 and 3 hold for larger files; version 1 has only the first.
struct DedupParmsQryResp : Verb<0x4500, 45> {
    // Bits of HashAlgorithms.
    static constexpr std::uint8_t sha1 = 1, sha256 = 0x80;

    std::uint8_t version = 2, distDedup = 0, HashAlgorithms = 0;
    std::uint64_t rabinMask = 0;
    std::uint32_t minFileSize = 0, minChunkSize = 0, maxChunkSize = 0;
    std::uint64_t maxDedupTxnSize = 0;
    std::uint32_t tier2FileSizeMB = 0;
    std::uint64_t rabinMaskT2 = 0;
    std::uint32_t minChunkSizeT2 = 0, maxChunkSizeT2 = 0, tier3FileSizeMB = 0;
    std::uint64_t rabinMaskT3 = 0;
    std::uint32_t minChunkSizeT3 = 0, maxChunkSizeT3 = 0;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", version == 1 ? 45 : 85);
        ZAR_EACH(field, distDedup, HashAlgorithms, rabinMask, minFileSize, minChunkSize, maxChunkSize,
                 maxDedupTxnSize);
        if (version > 1) {
            ZAR_EACH(field, tier2FileSizeMB, rabinMaskT2, minChunkSizeT2, maxChunkSizeT2, tier3FileSizeMB,
                     rabinMaskT3, minChunkSizeT3, maxChunkSizeT3);
        }
    }
};

// The version of a verb that names a chunk by a digest cut from a SHA-256, where both ends know that; else it
// is a SHA-1.
inline constexpr std::uint8_t withSha256 = 2;

struct DedupChunkQry : Verb<0x4600, 27> {
    std::uint8_t version = 1;
    Text<VF_NODE> storagePoolName;
    std::uint32_t chunkLength = 0;
    ByteView SHAvalue;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", fixedPart);
        field.later("storagePoolName", storagePoolName);
        ZAR_EACH(field, chunkLength, SHAvalue);
    }
};

struct DedupChunkQryResp : Verb<0x4700, 28> {
    std::uint8_t version = 1;
    std::uint32_t chunkLength = 0;
    ByteView SHAvalue;
    std::uint8_t found = 0;
    Text<VF_NODE> storagePoolName;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", fixedPart);
        ZAR_EACH(field, chunkLength, SHAvalue, found, storagePoolName);
    }
};

struct DistDedupChunk : Verb<0x600, 30> {
    std::uint8_t version = 1;
    std::uint32_t chunkLength = 0;
    ByteView SHAvalue;
    std::uint8_t compressed = 0;
    std::uint32_t compressedLength = 0;
    std::uint8_t sendData = 0, found = 0;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", fixedPart);
        ZAR_EACH(field, chunkLength, SHAvalue, compressed, compressedLength, sendData, found);
    }
};

}  // namespace zar::verb
