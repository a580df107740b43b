// What a session knows of itself, its server and their agreement: one field for
// each fact, filled by the sign-on verbs and read by every sender and receiver.
// The old numbers of the attributes lead to the same fields, see attribute_ids.h.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/secret.h"
#include "base/text/ds_date.h"
#include "session/transport/crc_faults.h"
#include "settings/option_values.h"
#include "wire/codes.h"
#include "wire/function_map.h"
#include "wire/names.h"

namespace zar {

enum class SessionMode : std::uint8_t {
    direct = 0,
    lanFree = 1,       // through a storage agent
    objectSet = 2,     // backup-set volumes, served inside the process
    remoteClient = 3,  // another client
    failover = 4,      // the server that holds the node's replica
};

enum class SessionStart : std::uint8_t {
    byClient = 0,
    mainOfServerInitiated = 1,
    byServer = 2,  // over a connection that the server opened
};

// Who has the function that was asked for last; the numbers from 1 on speak of
// server and storage agent.
enum class FunctionSupport : std::uint8_t { server = 0, both = 1, notServer = 2, notAgent = 3, neither = 4 };

struct FourPartVersion {
    std::uint16_t version = 0, release = 0, level = 0, sublevel = 0;

    friend bool operator==(const FourPartVersion&, const FourPartVersion&) = default;
};

// For whom the session speaks.
class SessionNames {
public:
    static constexpr std::size_t longest = 64;

    // The node that signs on. Queries ask for its objects until told otherwise.
    void setNode(std::u16string_view name);
    const std::u16string& authorizingNode() const { return node_; }

    // A node that the session acts for. Empty, or the node itself, for none. A
    // change is pending until the server has agreed to it.
    void setAsNode(std::u16string_view name);
    const std::u16string& asNode() const { return asNode_; }
    bool proxy = false;  // the server has agreed
    bool asNodePending = false;

    // The node whose objects are meant: the as-node while the proxy is in force.
    const std::u16string& node() const { return proxy ? asNode_ : node_; }
    const std::u16string& fromNode() const { return proxy ? asNode_ : fromNode_; }
    void setFromNode(std::u16string_view name);

    // Longer names are ignored. A new owner is also the one that queries ask for.
    void setOwner(std::u16string_view name);
    const std::u16string& owner() const { return owner_; }
    void setQueryOwner(std::u16string_view name);
    const std::u16string& queryOwner() const { return queryOwner_; }

private:
    std::u16string node_, fromNode_, asNode_, owner_, queryOwner_;
};

// How files are cut into chunks; one set for each of three sizes of files.
struct DedupTier {
    std::uint64_t rabinMask = 0;
    std::uint32_t minChunkSize = 0, maxChunkSize = 0;
};

// Who signed on, and how: a session hands it on to its twin.
struct SignOnFacts {
    SessionMode mode = SessionMode::direct;
    bool signOnWithUserId = false;
    std::u16string userId;
    std::uint8_t userIdKind = 1;      // 1 node, 2 user, 3 administrator
    std::uint8_t authentication = 0;  // outcome: 0 none, 1 node, 2 user id, 3 both
    bool authenticationWasOff = false;
    std::u16string offeredNode;  // at the node-name prompt
    Secret password;
    Secret generatedKeyPassword;  // encryption keys of objects, ENCRYPTKEY GENERATE
    std::uint16_t serverAffinityId = 0;
    std::uint32_t parentAffinityId = 0;
    std::uint16_t proxyOperation = 0;
    bool failoverAllowed = true;
};

struct SessionAttributes : SignOnFacts {
    SessionNames names;

    // Where it goes
    CommMethod commMethod{};  // none yet
    std::u16string serverAddress;
    std::int32_t serverPort = 0;
    std::u16string remoteHost;  // mode remoteClient
    std::uint32_t remotePort = 0;
    std::u16string namedPipe;
    bool ssl = false;
    bool largeVerbs = false;
    std::uint8_t extraBuffers = 0;
    CrcProtocol crcProtocol = CrcProtocol::none;

    // What it says of itself at the sign-on
    SessionStart start = SessionStart::byClient;
    std::uint8_t sessionType = zar::sessionType::general;
    std::uint8_t idType = zar::idType::node;
    std::u16string language;
    std::u16string platform, firstPlatform;
    std::uint8_t matchMethod = 0;
    char16_t anyMatchChar = 0, exactMatchChar = 0;
    std::u16string label;

    // User ids and passwords
    std::uint8_t authenticationState = 1;
    bool passwordFromStore = false;
    bool storedPasswordRefused = false;  // people know the right one
    bool storePassword = false;          // a new one, after the sign-on
    bool noPasswordStore = false;
    bool noPasswordRetry = false;
    bool temporaryPassword = false;
    bool promptAllowed = true;
    bool interactive = false;
    std::uint8_t cipherType = 0;  // of password verbs: 1 DES-56, 2 AES-128
    bool aesNotUsed = false;
    bool sessionKeyEstablished = false;
    Secret sessionKey;  // agreed on at the sign-on
    std::uint16_t userIdExpiryDays = 0, nodeExpiryDays = 0;
    bool expiryWarning = false;

    // The server
    std::u16string serverName, serverType;
    std::uint8_t serverCharSet = 0;  // CS_ASCII, CS_EBCDIC
    std::uint8_t serverIdentVersion = 0;
    FourPartVersion serverVersion, clientVersion, agentVersion;
    dsDate serverDate, lastAccess;
    std::u16string storedPlatform;  // that the server keeps for the node
    std::u16string serverSslInfo, agentSslInfo;
    ServerFunctions serverFunctions, agentFunctions;
    ClientFunctions clientFunctions;
    FunctionSupport functionSupport = FunctionSupport::server;

    // The storage agent
    std::u16string agentName, agentType;
    std::uint8_t agentCharSet = 0, agentIdentVersion = 0;
    dsDate agentDate;

    // What the server allows and wants, see serverSetting
    std::uint8_t compression = 0, encryption = 0, subfileBackup = 0;
    std::uint8_t archiveDelete = 0, backupDelete = 0, disasterBackupDelete = 0;
    std::uint8_t authenticationRequired = 0;
    std::uint8_t registration = 0;  // 1 open
    std::uint8_t autoFsRename = serverSetting::no;
    std::uint16_t txnGroupLimit = 0;  // objects in a transaction
    std::uint16_t maxMountPoints = 0;
    std::uint32_t commTimeout = 0;  // seconds
    std::uint16_t adminAuthority = 0;
    bool takeParentAffinity = false, sendParentAffinity = false;
    std::uint16_t hardwareScanDays = 0;
    std::vector<std::uint8_t> eventVector;  // one bit for each message from 14000 on

    // Deduplication
    std::uint8_t dedupAllowed = 0, dedupParameter = 0;
    DedupTier dedupTier1, dedupTier2, dedupTier3;
    std::uint32_t dedupMinFileSize = 0, dedupTier2FileSize = 0, dedupTier3FileSize = 0;  // tiers in MiB
    std::uint64_t dedupMaxTxnSize = 0;

    // Fail-over and reopening
    bool onFailoverServer = false;
    std::u16string primaryServerName, failoverServerName;
    bool toldToReconnect = false;
    std::uint32_t reopenCount = 0;
    bool lanFreeFailureReported = false;

    // What its user wants of it
    bool child = false;  // works for another session
    bool initialiseOnly = false;
    bool noNotice = false;
    bool noWaitTiming = false;
    bool expressClient = false, expressLifted = false;
    bool restoring = false;
    bool optionsShown = false;
    std::vector<std::uint8_t> schedulerPing;  // that came with a connection from the server

    // Kept for callers; the engine does not look at them.
    bool kept37 = false, kept44 = false, kept131 = false;
    void* kept47 = nullptr;
    std::uint8_t kept51 = 0;
    std::u16string kept111, kept112, kept113, kept128, kept129;
};

}  // namespace zar
