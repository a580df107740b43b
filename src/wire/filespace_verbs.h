// File spaces of a node: registration, change and query. A code page of 0x7000
// marks one whose names are kept as Unicode.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

// The fields must match the 35 given to Verb: 4 bytes of header, 4 for offset and length of each
// of the three variable fields, 1 for the delimiter, 2 for the code page and twice 8 for the
// sizes. Whoever adds a field here moves the variable area and has to change that number too.
struct FSAdd : Verb<0xB0, 35> {
    Text<VF_FS, DOENCODE> fsName;
    Text<VF_NODE, DOENCODE> fsType;
    ByteView fsInfo;
    char dirDelimiter = 0;
    std::uint16_t codePage = 0;
    std::uint64_t occupancy = 0, capacity = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, fsName, fsType, fsInfo, dirDelimiter, codePage);
        // One 64-bit number under two names, one for its upper and one for its lower half.
        field("occupancyHi", "occupancyLo", occupancy);
        field("capacityHi", "capacityLo", capacity);
    }
};

struct FSDel : Verb<0xB2, 9> {
    std::uint32_t fsID = 0;
    Repository repository{};

    void fields(auto&& field) { ZAR_EACH(field, fsID, repository); }
};

// Only the file-space name has its wildcards encoded; the node name keeps the default mode,
// NOENCODE.
struct FSQry : Verb<0xB3, 12> {
    Text<VF_NODE> node;
    Text<VF_FS, DOENCODE> fsName;

    void fields(auto&& field) { ZAR_EACH(field, node, fsName); }
};

// A code above 0xFF brings the extended header, so the fields begin at byte 12 and not at 4 as in
// FSQry. Code that knows offsets of one form can't use them for the other.
struct FSQryEnhanced : Verb<0x2F100, 41> {
    std::uint8_t version = 1;
    Text<VF_NODE> node;
    Text<VF_FS, DOENCODE> fsName;
    std::uint32_t tocSetToken = 0;

    void fields(auto&& field) { ZAR_EACH(field, version, node, fsName, tocSetToken); }
};

// Against FSAdd it gains fsID and actionVector and loses the code page: 35 + 4 + 2 - 2 = 39.
struct FSUpd : Verb<0xB1, 39> {
    std::uint32_t fsID = 0;
    std::uint16_t actionVector = 0;
    Text<VF_FS, DOENCODE> fsName;
    Text<VF_NODE, DOENCODE> fsType;
    ByteView fsInfo;
    char dirDelimiter = 0;
    std::uint64_t occupancy = 0, capacity = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, fsID, actionVector, fsName, fsType, fsInfo, dirDelimiter);
        field("occupancyHi", "occupancyLo", occupancy);
        field("capacityHi", "capacityLo", capacity);
    }
};

// The constants hide those of FSUpd, and fields() is not virtual. A visitor must therefore be
// given the derived type: through a reference to FSUpd it would see code 0xB1, 39 bytes and none
// of the members below.
struct FSUpdEx : FSUpd {
    static constexpr std::uint32_t code = 0x87;
    static constexpr std::size_t fixedPart = 63;

    dsDate dateTimeStamp;
    std::uint8_t dateTimeInGMT = 0;
    std::uint32_t maxPathLength = 0, objectCount = 0;

    void fields(auto&& field) {
        // The inherited fields go first, so they keep the offsets they have in FSUpd.
        FSUpd::fields(field);
        ZAR_EACH(field, dateTimeStamp, dateTimeInGMT, maxPathLength, objectCount);
    }
};

// Stands apart from FSUpd because the layout differs from the start: an extended header, a version
// and a data offset come first, and the action vector grows from 16 to 64 bits.
struct FSUpdEnhanced : Verb<0x22700, 100> {
    std::uint8_t version = 1;
    std::uint32_t fsID = 0;
    std::uint64_t actionVector = 0;
    Text<VF_FS, DOENCODE> fsName;
    Text<VF_NODE, DOENCODE> fsType;
    ByteView fsInfo;
    char dirDelimiter = 0;
    std::uint64_t occupancy = 0, capacity = 0;
    dsDate dateTimeStamp;
    std::uint8_t dateTimeInGMT = 0;
    std::uint32_t maxPathLength = 0, objectCount = 0;
    Text<VF_ENTITYNAME, DOENCODE> entityName;
    Text<VF_NODE, DOENCODE> entityType;
    Text<VF_PARENTNAME, DOENCODE> parentName;
    std::uint32_t entityInfoBitMap = 0;
    std::uint64_t protectSize = 0;
    Text<VF_MACADDR, DOENCODE> macAddress;

    void fields(auto&& field) {
        field("version", version);
        // The verb itself carries the start of its variable area, here 100, taken from the same
        // constant that the layout uses.
        field.dataOffset("dataOffset", fixedPart);
        ZAR_EACH(field, fsID, actionVector, fsName, fsType, fsInfo, dirDelimiter, occupancy, capacity,
                 dateTimeStamp, dateTimeInGMT, maxPathLength, objectCount, entityName, entityType, parentName,
                 entityInfoBitMap, protectSize, macAddress);
    }
};

// Without the dates the header and fields take 39 bytes; the two dates, 7 bytes each, bring them
// to 53.
struct FSQryResp : Verb<0xB4, 53> {
    Text<VF_FS> fsName;
    std::uint32_t fsID = 0;
    Text<VF_NODE> fsType;
    ByteView fsInfo;
    char dirDelimiter = 0;
    std::uint16_t codePage = 0;
    dsDate backStartDate, backCompleteDate;
    std::uint64_t occupancy = 0, capacity = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, fsName, fsID, fsType, fsInfo, dirDelimiter, codePage, backStartDate,
                 backCompleteDate);
        field("occupancyHi", "occupancyLo", occupancy);
        field("capacityHi", "capacityLo", capacity);
    }
};

// Adds 23 bytes to the 53 of FSQryResp: two dates of 7, one byte of state and two numbers of 4,
// which gives 76.
struct FSQryRespEnhanced : FSQryResp {
    static constexpr std::uint32_t code = 0xB5;
    static constexpr std::size_t fixedPart = 76;

    dsDate incrImageDate;
    std::uint8_t fsRenameState = 0;
    dsDate deletionDate;
    std::uint32_t maxPathLength = 0, objectCount = 0;

    void fields(auto&& field) {
        FSQryResp::fields(field);
        ZAR_EACH(field, incrImageDate, fsRenameState, deletionDate, maxPathLength, objectCount);
    }
};

struct FSQryRespEnhanced2 : FSQryRespEnhanced {
    static constexpr std::uint32_t code = 0xBC;
    static constexpr std::size_t fixedPart = 154;

    std::uint8_t version = 4;
    dsDate lastReplStartDate, lastReplCmpltDate, lastBackOpDate, lastArchOpDate, lastSpMgOpDate;
    std::uint32_t failOverWriteDelay = 0;
    Text<VF_ENTITYNAME> entityName;
    Text<VF_NODE> entityType;
    Text<VF_PARENTNAME> parentName;
    std::uint32_t entityInfoBitMap = 0;
    std::uint64_t protectSize = 0;
    std::uint8_t isDecommissioned = 0;
    dsDate decommDate;
    Text<VF_MACADDR> macAddress;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", fixedPart);
        // Version and data offset precede the inherited fields, which therefore lie 3 bytes
        // further on than in FSQryRespEnhanced: fsName is at 7 instead of 4. A received verb has
        // to be told apart by its code before its fields are read.
        FSQryRespEnhanced::fields(field);
        ZAR_EACH(field, lastReplStartDate, lastReplCmpltDate, lastBackOpDate, lastArchOpDate, lastSpMgOpDate,
                 failOverWriteDelay, entityName, entityType, parentName, entityInfoBitMap, protectSize,
                 isDecommissioned, decommDate, macAddress);
    }
};

}  // namespace zar::verb
