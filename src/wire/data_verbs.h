// An object's data stream, in both directions: where it begins, its pieces and
// markers, its digest and its end.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

template <std::uint32_t code>
struct DataVerb : Verb<code, verbHeaderSize(code)> {
    ByteView data;

    void fields(auto&& field) { field.rest("data", data); }
};
using Data = DataVerb<0x07>;
using ExtData = DataVerb<0x100>;
using PartialObjData = DataVerb<0x52>;
using PartialObjDataEnh = DataVerb<0x1B00>;

// Whole verbs, one behind the other, as packBlock makes them smaller.
using PackedVerbs = DataVerb<0x7A0100>;

struct FramedData : Verb<0x200, 51> {
    std::uint8_t version = 0;
    std::uint16_t flags = 0;
    std::uint32_t seqNo = 0, crc = 0;
    std::uint64_t objId = 0;
    std::uint32_t blockPos = 0, offsetPos = 0;
    ByteView data;

    void fields(auto&& field) {
        ZAR_EACH(field, version, flags, seqNo, crc);
        field("objIdHi", "objIdLo", objId);
        ZAR_EACH(field, blockPos, offsetPos);
        field.rest("data", data);
    }
};

struct EndFramedData : Verb<0x300, 52> {
    std::uint8_t version = 0;
    std::uint16_t flags = 0;
    std::uint32_t seqNo = 0, crc = 0;
    std::uint8_t abortReasonCode = 0;
    std::uint64_t objId = 0;
    std::uint32_t blockPos = 0, offsetPos = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, version, flags, seqNo, crc, abortReasonCode);
        field("objIdHi", "objIdLo", objId);
        ZAR_EACH(field, blockPos, offsetPos);
    }
};

struct BeginObjData : Verb<0x50, 12> {
    std::uint64_t versId = 0;

    void fields(auto&& field) { field("versIdHi", "versIdLo", versId); }
};

struct BeginObjDataEnhanced : Verb<0x50100, 25> {
    std::uint8_t version = 0;
    std::uint64_t versId = 0;
    SecretBytes clientEncrKey;

    void fields(auto&& field) {
        field("version", version);
        field("versIdHi", "versIdLo", versId);
        field("clientEncrKey", clientEncrKey);
    }
};

struct EndObjData : Verb<0x51, 13> {
    std::uint64_t versId = 0;
    std::uint8_t abortReasonCode = 0;

    void fields(auto&& field) {
        field("versIdHi", "versIdLo", versId);
        field("abortReasonCode", abortReasonCode);
    }
};

// Of a file that a space manager has moved away. The object is the next one that was asked for.
using MigrBeginData = BareVerb<0x38>;
struct MigrEndData : Verb<0x39, 9> {
    std::uint32_t reserved = 0;
    std::uint8_t endStatus = 0;

    void fields(auto&& field) { ZAR_EACH(field, reserved, endStatus); }
};

// type: 1 metadata follows, 2 data.
struct StreamMarker : Verb<0x400, 13> {
    std::uint8_t type = 0;

    void fields(auto&& field) { field("type", type); }
};

// The digest of all data of the stream.
struct EndDataStream : Verb<0x700, 19> {
    std::uint8_t version = 1;
    ByteView MD5Value;
    std::uint32_t MD5Type = 0;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", version == 1 ? 19 : 23);
        field("MD5Value", MD5Value);
        if (version != 1) field("MD5Type", MD5Type);
    }
};

}  // namespace zar::verb
