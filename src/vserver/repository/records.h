// What every record of the repository's databases begins with, and the keys that they lie under: a
// prefix and some names, of which the record says where each one stands.
//
//     "::POLICYMC::STANDARD::STANDARD::GOLD"     the class GOLD
//     "::OBJECT::C:::\dir\::name::000000005"     the version 5 of an object in C:
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "base/text/ds_date.h"
#include "localdb/record.h"

namespace zar {

inline constexpr std::uint32_t lqDbMagic = 0xBABAB00E;
inline constexpr std::array<std::uint8_t, 4> lqDbVersion = {1, 1, 0, 0};

enum class LqEntry : std::uint32_t {
    global = 0,
    fileSpace = 3,
    fsid = 4,
    domain = 5,
    policySet = 6,
    mgmtClass = 7,
    copyGroup = 8,
    proxyRule = 9,
    node = 10,
    fileSpaceStart = 11,
    versions = 12,
    object = 13,
    objectId = 14,
};

struct LqKey {
    std::u16string text;
    std::array<std::uint16_t, 12> places{};  // length and start of each name
};
LqKey lqKey(std::u16string_view prefix, std::initializer_list<std::u16string_view> names);
// Its names again; empty where the record says what can't be.
std::vector<std::u16string> lqNames(std::u16string_view key, const std::array<std::uint16_t, 12>& places);

struct lqDbRecordHeader {
    std::uint32_t magic = lqDbMagic;
    std::array<std::uint8_t, 4> version = lqDbVersion;
    LqEntry type{};
    std::array<std::uint16_t, 12> places{};

    void fields(auto&& field) { field(magic, version, Gap<4>{}, type, places); }
};

template <class Content>
struct LqRecord {
    lqDbRecordHeader header;
    Content content;

    void fields(auto&& field) { field(header, content); }
};

// Two numbers that each database counts with: the last one given out, and how many there are.
struct LqCounters {
    std::uint64_t last = 0, count = 0;

    void fields(auto&& field) { field(last, count); }
};

struct lqDbControlRecord {
    std::uint32_t type = 0;  // 1 nodes and policy, 2 file spaces, 3 objects
    std::array<std::uint8_t, 4> version = lqDbVersion;
    std::uint32_t magic = lqDbMagic;
    std::uint32_t openedBy = 0;  // a process; 0: it was closed
    dsDate lastAccess, lastReclaim;
    std::uint16_t reclaimInterval = 7;  // days
    dsDate lastSave;
    std::uint16_t saveInterval = 1;
    LqCounters counters;
    std::uint16_t always256 = 256;
    WideText<64> node, agent;
    std::array<std::uint8_t, 16> functions{0xf7, 0x7b, 0xbf, 0x6e, 0xf6, 0x80, 0, 0,
                                           0,    0,    0,    0,    0,    0,    0, 0x02};
    WideText<64> name;
    WideText<33> platform{u"Windows"};

    void fields(auto&& field) {
        field(type, version, Gap<4>{}, magic, openedBy, lastAccess, lastReclaim, reclaimInterval, lastSave,
              Gap<1>{}, saveInterval, Gap<10>{}, counters, Gap<4>{}, always256, node, agent, functions, name,
              platform);
    }
};

}  // namespace zar
