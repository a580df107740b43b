// An object's data stream, in both directions: where it begins, its pieces and
// markers, its digest and its end.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

struct Data {
    static constexpr std::uint32_t code = 0x07;
    static constexpr std::size_t fixedPart = 4;

    ByteView data;

    template <class Visitor>
    void fields(Visitor&& field) {
        field.rest("data", data);
    }
};

struct ExtData {
    static constexpr std::uint32_t code = 0x100;
    static constexpr std::size_t fixedPart = 12;

    ByteView data;

    template <class Visitor>
    void fields(Visitor&& field) {
        field.rest("data", data);
    }
};

// Whole verbs, one behind the other, as packBlock makes them smaller.
struct PackedVerbs {
    static constexpr std::uint32_t code = 0x7A0100;
    static constexpr std::size_t fixedPart = 12;

    ByteView verbs;

    template <class Visitor>
    void fields(Visitor&& field) {
        field.rest("verbs", verbs);
    }
};

struct PartialObjData {
    static constexpr std::uint32_t code = 0x52;
    static constexpr std::size_t fixedPart = 4;

    ByteView data;

    template <class Visitor>
    void fields(Visitor&& field) {
        field.rest("data", data);
    }
};

struct PartialObjDataEnh {
    static constexpr std::uint32_t code = 0x1B00;
    static constexpr std::size_t fixedPart = 12;

    ByteView data;

    template <class Visitor>
    void fields(Visitor&& field) {
        field.rest("data", data);
    }
};

struct FramedData {
    static constexpr std::uint32_t code = 0x200;
    static constexpr std::size_t fixedPart = 51;

    std::uint8_t version = 0;
    std::uint16_t flags = 0;
    std::uint32_t seqNo = 0, crc = 0;
    std::uint64_t objId = 0;
    std::uint32_t blockPos = 0, offsetPos = 0;
    ByteView data;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field("flags", flags);
        field("seqNo", seqNo);
        field("crc", crc);
        field("objIdHi", "objIdLo", objId);
        field("blockPos", blockPos);
        field("offsetPos", offsetPos);
        field.rest("data", data);
    }
};

struct EndFramedData {
    static constexpr std::uint32_t code = 0x300;
    static constexpr std::size_t fixedPart = 52;

    std::uint8_t version = 0;
    std::uint16_t flags = 0;
    std::uint32_t seqNo = 0, crc = 0;
    std::uint8_t abortReasonCode = 0;
    std::uint64_t objId = 0;
    std::uint32_t blockPos = 0, offsetPos = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field("flags", flags);
        field("seqNo", seqNo);
        field("crc", crc);
        field("abortReasonCode", abortReasonCode);
        field("objIdHi", "objIdLo", objId);
        field("blockPos", blockPos);
        field("offsetPos", offsetPos);
    }
};

struct BeginObjData {
    static constexpr std::uint32_t code = 0x50;
    static constexpr std::size_t fixedPart = 12;

    std::uint64_t versId = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("versIdHi", "versIdLo", versId);
    }
};

struct BeginObjDataEnhanced {
    static constexpr std::uint32_t code = 0x50100;
    static constexpr std::size_t fixedPart = 25;

    std::uint8_t version = 0;
    std::uint64_t versId = 0;
    SecretBytes clientEncrKey;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field("versIdHi", "versIdLo", versId);
        field("clientEncrKey", clientEncrKey);
    }
};

struct EndObjData {
    static constexpr std::uint32_t code = 0x51;
    static constexpr std::size_t fixedPart = 13;

    std::uint64_t versId = 0;
    std::uint8_t abortReasonCode = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("versIdHi", "versIdLo", versId);
        field("abortReasonCode", abortReasonCode);
    }
};

// type: 1 metadata follows, 2 data.
struct StreamMarker {
    static constexpr std::uint32_t code = 0x400;
    static constexpr std::size_t fixedPart = 13;

    std::uint8_t type = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("type", type);
    }
};

// The digest of all data of the stream.
struct EndDataStream {
    static constexpr std::uint32_t code = 0x700;
    static constexpr std::size_t fixedPart = 19;

    std::uint8_t version = 1;
    ByteView MD5Value;
    std::uint32_t MD5Type = 0;

    template <class Visitor>
    void fields(Visitor&& field) {
        field("version", version);
        field.dataOffset("dataOffset", version == 1 ? 19 : 23);
        field("MD5Value", MD5Value);
        if (version != 1) field("MD5Type", MD5Type);
    }
};

}  // namespace zar::verb
