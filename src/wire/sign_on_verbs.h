// The opening and the end of a session: who the server is, who the client is,
// and what both can do.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"
#include "wire/function_map.h"

namespace zar::verb {

using Identify = BareVerb<0x1D>;

// A password proves itself by a key that takes long to derive, and differs with server and node. Both
// ends say whether they can; the numbers are none that others use.
inline constexpr ServerFunction saltedKeys{101};
inline constexpr ClientFunction usesSaltedKeys{101};
// ... and that is good for this one connection only, see CommObject::lineKey.
inline constexpr ClientFunction bindsKeys{102};
// A node registers with a key under a salt of its own, and not with its password: what one server is told is
// of no use at another.
inline constexpr ServerFunction ownKeys{102};
inline constexpr ClientFunction usesOwnKeys{103};
// Several verbs may come as one, see CommObject::packs. Who wants that also of what objects hold says so.
inline constexpr ServerFunction packsVerbs{103};
inline constexpr ClientFunction takesPackedVerbs{104}, takesPackedData{105};
// The digest of data that is one chunk need not come: the server makes it when somebody wants it.
inline constexpr ServerFunction sumsChunks{104};
// What it keeps it packs itself: who is in the same process need not.
inline constexpr ServerFunction packsObjects{105};
using KeySalt = std::array<std::uint8_t, 16>;

// Its texts are in the character set that charSet names.
struct ServerIdentity {
    std::uint8_t version = 102, charSet = CS_ASCII;
    dsDate serverDateTime;
    Text<VF_NODE> serverName, serverType;
    std::uint16_t serverVer = 0, serverRel = 0, serverLev = 0, serverSubLev = 0;
    ServerFunctions funcMap;

    void fields(auto&& field) {
        ZAR_EACH(field, version, charSet, serverDateTime, serverName, serverType, serverVer, serverRel,
                 serverLev, serverSubLev, funcMap);
    }
};

// The salt stands behind the texts, where older ends look for nothing.
struct IdentifyResp : Verb<0x1E, 45>, ServerIdentity {
    KeySalt salt{};

    void fields(auto&& field) {
        ServerIdentity::fields(field);
        if (!funcMap.has(saltedKeys)) return;
        ByteView end(salt);
        field.rest("salt", end);
        if (end.data() != salt.data() && end.size() >= salt.size())
            std::ranges::copy(end.last(salt.size()), salt.begin());
    }
};

// A storage agent's, ahead of the server's own.
struct SAIdentifyResp : Verb<0xBB, 53>, ServerIdentity {
    Text<VF_NODE> sslInfo, SASSLInfo;

    void fields(auto&& field) {
        ServerIdentity::fields(field);
        ZAR_EACH(field, sslInfo, SASSLInfo);
    }
};

struct SignOn : Verb<0x1A, 42> {
    std::uint8_t version = 102;
    Text<VF_NODE> platform;
    std::uint8_t sessType = 0, idType = 0;
    Text<VF_NODE> id;
    Text<VF_OWNER> owner;
    std::uint8_t matchMethod = 0;
    Text<VF_NODE> language;
    char anyMatchChar = 0, exactMatchChar = 0;
    ClientFunctions funcMap;

    void fields(auto&& field) {
        ZAR_EACH(field, version, platform, sessType, idType, id, owner, matchMethod, language, anyMatchChar,
                 exactMatchChar, funcMap);
    }
};

struct ClientBuild {
    std::uint16_t clntVersion = 0, clntRelease = 0, clntLevel = 0, clntSubLevel = 0;
    Text<VF_NODE> clntOSLevel;
    std::uint8_t applType = 0;
    Text<VF_NODE> userid;
    std::uint16_t reqUseridAuths = 0, serverAffinityID = 0;

    void fields(auto&& field) {
        ZAR_EACH(field, clntVersion, clntRelease, clntLevel, clntSubLevel, clntOSLevel, applType, userid,
                 reqUseridAuths, serverAffinityID);
    }
};

struct SignOnEnhanced : Verb<0x1B, 33>, ClientBuild {};

// Each version adds fields; an older one leaves them zero. ownerMsg and
// platformMsg are enciphered by the session.
struct SignOnEnhanced2 : Verb<0x2A, 103>, ClientBuild {
    std::uint16_t version = 1;
    Text<VF_TEXT> tcpipName, tcpipAddr;
    ByteView guid;
    Text<VF_NODE> procArchitecture, clntOSName;
    std::uint32_t parentAffinityID = 0;
    ByteView ownerMsg;
    Text<VF_NODE> processorVendor, processorBrand, processorType, processorModel;
    std::uint16_t processorCount = 0;
    Text<VF_NODE> macAddress;
    std::uint16_t clientInfoBitMask = 0;
    std::uint8_t pvuError = 0;
    Text<VF_NODE> hyperVisor;
    ByteView platformMsg;
    Text<VF_NODE> clntProducts;
    std::uint8_t clntReplMode = 0;
    std::uint16_t applicationVersion = 0, applicationRelease = 0, applicationLevel = 0,
                  applicationSubLevel = 0;

    void fields(auto&& field) {
        field("version", version);
        field.dataOffset("dataOffset", fixedPart);
        ClientBuild::fields(field);
        ZAR_EACH(field, tcpipName, tcpipAddr, guid, procArchitecture, clntOSName, parentAffinityID, ownerMsg,
                 processorVendor, processorBrand, processorType, processorModel, processorCount, macAddress,
                 clientInfoBitMask, pvuError, hyperVisor, platformMsg, clntProducts, clntReplMode,
                 applicationVersion, applicationRelease, applicationLevel, applicationSubLevel);
    }
};

// The node's own salt, where it has one, stands behind the text.
struct SignOnResp : Verb<0x1C, 18> {
    Text<VF_NODE> platform;
    std::uint8_t resultCode = 0, regMethod = 0, compression = 0, encryption = 0, archDel = 0, backDel = 0,
                 disasterBackDel = 0, authentication = 0;
    std::uint16_t txnGroupLimit = 0;
    ByteView ownSalt;

    void fields(auto&& field) {
        ZAR_EACH(field, platform, resultCode, regMethod, compression, encryption, archDel, backDel,
                 disasterBackDel, authentication, txnGroupLimit);
        ByteView end = ownSalt;
        field.rest("ownSalt", end);
        if (end.data() != ownSalt.data()) ownSalt = end.subspan(std::min(end.size(), platform.wire().size()));
    }
};

// A server that the client may turn to when this one fails.
struct ReplServer {
    Text<VF_NODE> serverName, hlAddress, llAddress, SSLPORT;
    ByteView GUID;

    void fields(auto&& field) { ZAR_EACH(field, serverName, hlAddress, llAddress, SSLPORT, GUID); }
};

// Grew with the servers: version 1 says where its variable area begins, version
// 2 has hbjRefreshDays, version 3 the servers for a fail-over.
struct SignOnEResp : Verb<0x1F, 193> {
    std::uint8_t resultCode = 0;
    ByteView eventVector;
    std::uint32_t commTimeout = 0;
    std::uint16_t useridAuths = 0, serverAffinityID = 0;
    std::uint8_t subfileBackup = 0, autofsrename = 0, protocol = 0;
    std::uint16_t maxNumMP = 0;
    std::uint8_t version = 3;
    std::uint32_t parentAffinityID = 0;
    std::uint16_t hbjRefreshDays = 0;
    std::uint8_t numReplServers = 0;
    std::array<ReplServer, 8> replServers;
    std::uint8_t serverAddrRC = 0;

    void fields(auto&& field) {
        std::uint16_t dataOffset = fixedPart;
        field.ahead(22, version);
        if (version == 0)
            dataOffset = 0;
        else
            field.ahead(23, dataOffset);
        field.variableArea(version == 0 ? 29 : dataOffset);

        ZAR_EACH(field, resultCode, eventVector, commTimeout, useridAuths, serverAffinityID, subfileBackup,
                 autofsrename, protocol, maxNumMP, version, dataOffset, parentAffinityID);
        if (version >= 2) field("hbjRefreshDays", hbjRefreshDays);
        if (version >= 3) {
            field("numReplServers", numReplServers);
            for (ReplServer& server : replServers) server.fields(field);
            field("serverAddrRC", serverAddrRC);
        }
    }
};

using SignOff = BareVerb<0x14>;

struct SignOffEnhanced : Verb<0x10, 6> {
    std::uint8_t version = 1, signOffType = 1;

    void fields(auto&& field) { ZAR_EACH(field, version, signOffType); }
};

// Opens the conversation on a connection that the server made.
using NewClientSession = BareVerb<0xA5>;

// A storage agent asks for the client's options before it lets it in.
struct GetClientInfo : Verb<0x10002, 33> {
    std::uint8_t version = 0;

    void fields(auto&& field) { field("version", version); }
};

// The options block is a memory image of its own, see the session's client information.
struct GetClientInfoResp : Verb<0x10003, 37> {
    std::uint8_t version = 2;
    SecretText<VF_NODE> verifier;
    ByteView lanFreeOptionsStruct;

    void fields(auto&& field) { ZAR_EACH(field, version, verifier, lanFreeOptionsStruct); }
};

}  // namespace zar::verb
