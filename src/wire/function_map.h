// What the other side can do: 128 bits that client, server and storage agent
// announce when a session is opened. They choose the form of nearly every verb.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace zar {

// Named by what they are asked for; "version" stands for all that came with it.
enum class ServerFunction : std::uint8_t {
    dynamicNodeTypes = 0,
    enhancedRestoreOrder = 1,
    spaceManagement = 2,
    partialRetrieve = 3,
    unicode = 4,
    extendedData = 5,  // verbs above 32 KiB
    version3 = 6,      // enhanced sign-on, server options, event log
    version3_2 = 7,
    archiveExpiration = 9,
    version3_5 = 10,  // the two-part authentication
    mainframeNames = 11,
    backupRename = 12,
    deltaCompressionFirst = 13,
    deltaCompression = 14,
    objectGroups = 15,  // BackInsEnhanced, BackQryEnhanced3, groups
    dbServer = 16,
    bigEndian = 17,
    version3_7_4 = 18,
    utf8Names = 19,  // names as marked UTF-8
    migrationQuery = 20,
    version4_2 = 21,
    nas = 22,
    version5_1 = 23,  // CRC verb, EndTxnEnhanced, group actions
    forceRenameMerge = 25,
    signOnEnhanced2 = 26,
    longLowLevel = 28,
    version5_2 = 29,  // inserts by name, group members in answers
    version5_2_2 = 30,
    archiveRetention = 31,
    xmlOutput = 32,
    version5_3 = 33,  // encryption key in the insert, as-node sessions
    aes = 34,         // with version6_3: AES-128 for the session
    queryNodes = 35,
    express = 36,
    enhancedObjectSets = 37,
    version5_4 = 38,
    upgradedFromExpress = 39,
    version5_5 = 40,  // NoQueryRestoreEnh
    version6_1 = 42,
    streamMarkers = 43,
    spaceManagementRetention = 44,
    deltaAndPeerGroups = 45,
    version6_2 = 46,  // every EndTxn becomes EndTxnEnhanced, byte limits in KiB
    chunks = 47,
    tieredChunks = 48,
    version6_3 = 49,  // enciphered owner and platform in the sign-on
    version6_3_3 = 51,
    version7_1 = 53,  // FSUpdEnhanced, replication table
    enhancedVerUpd = 54,
    version7_1_1 = 55,
    macAddress = 56,  // file-space updates may carry it
    proxy = 126,
    rbs = 127,
};

enum class ClientFunction : std::uint8_t {
    dynamicNodeTypes = 0,
    enhancedRestoreOrder = 1,
    version2 = 3,
    confirmOnRestore = 4,
    compressionFix = 5,
    unicode = 6,
    extendedData = 7,
    enhancedSignOn = 8,
    longRestoreOrder = 9,
    version3_5 = 10,
    mainframeNames = 11,
    deltaCompressionFirst = 12,
    deltaCompression = 13,
    utf8Names = 14,
    lanFree = 15,
    nas = 16,
    version5_1 = 17,
    longLowLevel = 18,
    version5_2 = 19,
    version5_2_2 = 20,
    archiveRetention = 21,
    eventBasedPolicy = 22,
    version5_3 = 24,
    aes = 25,
    express = 26,
    trustedAdmin = 27,
    enhancedObjectSets = 28,
    version5_4 = 29,
    version5_5 = 30,
    longNames = 31,
    version6_1 = 32,
    spaceManagementRetention = 33,
    version6_2 = 34,
    deduplication = 35,
    autoUpdate = 36,
    partialObjects = 37,
    version6_3 = 38,
    version6_4 = 39,
    version7_1 = 40,
    version7_1_1 = 41,
    version7_1_3 = 42,
};

template <class Function>
class FunctionMap {
public:
    static constexpr unsigned size = 128;
    using Bytes = std::array<std::uint8_t, size / 8>;

    constexpr FunctionMap() = default;
    constexpr FunctionMap(std::initializer_list<Function> functions) {
        for (const Function function : functions) set(function);
    }

    constexpr bool has(Function function) const { return bytes[byteOf(function)] & bitOf(function); }
    constexpr void set(Function function, bool on = true) {
        std::uint8_t& byte = bytes[byteOf(function)];
        byte = static_cast<std::uint8_t>(on ? byte | bitOf(function) : byte & ~bitOf(function));
    }

    friend constexpr bool operator==(const FunctionMap&, const FunctionMap&) = default;

    Bytes bytes{};  // as they travel: function 0 is the top bit of the first

private:
    static constexpr std::size_t byteOf(Function function) {
        return static_cast<std::size_t>(function) / 8 % (size / 8);
    }
    static constexpr std::uint8_t bitOf(Function function) {
        return static_cast<std::uint8_t>(0x80 >> (static_cast<unsigned>(function) & 7));
    }
};
using ServerFunctions = FunctionMap<ServerFunction>;
using ClientFunctions = FunctionMap<ClientFunction>;

// What traces and messages call a function; "<unknown>" for other numbers.
std::string_view functionName(ServerFunction function);
std::string_view functionName(ClientFunction function);

}  // namespace zar
