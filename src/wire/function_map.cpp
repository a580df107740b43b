/*
 * Gives readable names to the numbered functions that the two sides announce to each other. There
 * is one table for servers and one for clients, and the enum type of the argument picks the
 * overload and with it the table. The key of an entry is the function's number, the same one that
 * FunctionMap turns into a bit: server function 19 is bit 0x10 of byte 2, since 19 / 8 is 2 and
 * 0x80 >> 3 is 0x10. The tables hold only constant text and nothing here changes them, so a
 * returned name stays valid as long as the program runs.
 */
#include "wire/function_map.h"

#include <utility>

#include "platform/table.h"

namespace zar {
namespace {

// clang-format off
constexpr std::pair<std::uint8_t, std::string_view> serverNames[] = {
    {0, "dynamic node types"},
    {1, "enhanced restore order"},
    {2, "space management"},
    {3, "partial retrieve"},
    {4, "unicode enabled"},
    {5, "extended data"},
    {6, "server version 3, no query restore, enhanced signon, enhanced begin txn"},
    {7, "server version 3.2"},
    {8, "THIS FLAG IS NOT SUPPOSED TO BE USED"},
    {9, "archive expiration"},
    {10, "server version 3.5"},
    {11, "file-name conversion for mainframe clients"},
    {12, "backup rename"},
    {13, "delta compression, first form"},
    {14, "delta compression"},
    {15, "server version 3.7.3, logical file grouping"},
    {16, "server db server"},
    {17, "server big endian"},
    {18, "server version 3.7.4.0"},
    {19, "unicode enabled, utf8 tagged fields, Archive description < 247"},
    {20, "new HSM migration query"},
    {21, "server version 4.2"},
    {22, "NAS support"},
    {23, "server version 5.1"},
    {25, "force rename merge"},
    {26, "enhanced2 signon"},
    {28, "long ll"},
    {29, "server version 5.2, Event based Policy"},
    {30, "server version 5.2.2"},
    {31, "Archive Retention Protection "},
    {32, "server can encode admin instrative stream to XML"},
    {33, "server version 5.3, multi-node support(proxy node), client encrypt key"},
    {34, "AES encryption enabled"},
    {35, "server version 5.3.2, querynodeverb"},
    {36, "KRV Express Server support"},
    {37, "server version 5.3.7 supports Enhanced object Set"},
    {38, "server version 5.4.0, supports Enhanced object Set in Enterprise server"},
    {39, "Enterprise server that was upgraded from an Express server"},
    {40, "server version 5.5.0 support B/A transparent encryption"},
    {42, "server version 6.1.0 support new FDB, Relvex database"},
    {43, "server supports stream marker verb"},
    {44, "space management retention protection"},
    {45, "server 5.5.2 server supports Delta/Peer groups"},
    {46, "server version 6.2.0"},
    {47, "server supports chunk protocol - Distributed deduplication"},
    {48, "server supports Tiered chunk protocol "},
    {49, "server version 6.3.0 "},
    {51, "server version 6.3.3 supports complex passwords, optimized group query"},
    {53, "server version 7.1.0"},
    {54, "server supports  new encryption scheme on VB_VerUpd verb"},
    {55, "server version 7.1.1 supports replication:change tracking, dissimilar policy, defered deletes"},
    {126, "proxy enable"},
    {127, "rbs"},
};

// Clients number their functions differently, so an entry can't be moved between the tables by its
// number: 4 is Unicode for a server but confirmation on restore for a client, whose Unicode bit is
// 6. Numbers may be left out, as 2 and 23 are here. A new value of ClientFunction needs an entry
// of its own, or traces show it as "<unknown>".
constexpr std::pair<std::uint8_t, std::string_view> clientNames[] = {
    {0, "dynamic node types"},
    {1, "enhanced restore order"},
    {3, "client version 2"},
    {4, "confirm on restore"},
    {5, "VELK version 1 compression fix"},
    {6, "unicode enabled"},
    {7, "extended data"},
    {8, "enhanced signon, point in time restore"},
    {9, "20 byte restore order"},
    {10, "client version 3.5, image backup"},
    {11, "file-name conversion for mainframe clients"},
    {12, "delta compression, first form"},
    {13, "delta compression, multiple policy query responses"},
    {14, "unicode enabled, utf8 tagged fields"},
    {15, "lanfree support, journal based backup, filelist backup/restore, cad controlled scheduler"},
    {16, "NAS support"},
    {17, "client version 5.1"},
    {18, "long ll"},
    {19, "client version 5.2"},
    {20, "client version 5.22"},
    {21, "Archive retention protection"},
    {22, "Event Based policy, Legal Hold"},
    {24, "client version 5.3, multi-node support, client encrypt key, admin on client"},
    {25, "AES encryption support"},
    {26, "Express client"},
    {27, "client tursted admin "},
    {28, "client supports Enhanced Object Set"},
    {29, "client version 5.4 4Q, TOC support in Enterprise."},
    {30, "client version 5.5.0 supports B/A trnsparent encryption."},
    {31, "client supports long name"},
    {32, "client version 6.1.0 supports new FDB, stream marker verb"},
    {33, "space management retention protection"},
    {34, "client version 6.2.0 "},
    {35, "client supports distributed deduplication "},
    {36, "client auto update "},
    {37, "client supports enhanced PFR verbs"},
    {38, "client version 6.3.0 "},
    {39, "client version 6.4.0 supports complex passwords, optimized groups query"},
    {40, "client version 7.1.0 supports client failover for replication"},
    {41, "client version 7.1.1 supports replication Enhancements, fsUpdenhanced entity"},
    {42, "client version 7.1.3 defined and enabled"},
};
// clang-format on

}  // namespace

// Takes numbers that the enum doesn't name as well: a trace that walks through all 128 bits may
// cast each index to ServerFunction. Number 8 has a text although the enum has no such value, and
// 24 has neither, so it gives the fallback.
std::string_view functionName(ServerFunction function) {
    // The cast loses nothing, because the enum is stored in a std::uint8_t, the type of the
    // table's keys.
    return valueIn(serverNames, static_cast<std::uint8_t>(function), "<unknown>");
}
// Works like the overload for servers but searches the client table. A caller with a bare number
// must cast it to the enum of the side that announced it: 25 is AES for a client and a forced
// rename merge for a server.
std::string_view functionName(ClientFunction function) {
    return valueIn(clientNames, static_cast<std::uint8_t>(function), "<unknown>");
}

}  // namespace zar
