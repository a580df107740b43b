// How one client finds the agent of another, signs on to it, and what brackets each request. Every
// verb between clients begins with a version; its texts are wide.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/codes.h"
#include "wire/fields.h"

namespace zar::verb {

// To the known port of a machine, which answers where its agent listens.
using DiRequestConnection = VersionedVerb<0x10200, 16>;

using DiPing = VersionedVerb<0x10A00, 16>;
using DiBeginTxn = VersionedVerb<0x10B00, 16>;
using DiDisconnect = VersionedVerb<0x11B00, 16>;

// The agent asks whether it is to go on.
using DiConfirm = VersionedVerb<0x10D00, 16>;

struct DiRequestConnectionResp : VersionedVerb<0x10300, 22> {
    Text<VF_WIDE> connectionData;
    std::uint16_t resultCode = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, connectionData, resultCode);
    }
};

struct DiIdentify : VersionedVerb<0x10400, 31> {
    std::uint16_t charSet = 21;
    std::uint8_t isHsm = 0, forceDES = 0;
    Text<VF_WIDE> nodeName, multiNodeName;
    std::uint8_t nodeBuild = 0, nodeMod = 0, isStandAloneMode = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, charSet, isHsm, forceDES, nodeName, multiNodeName, nodeBuild, nodeMod,
                 isStandAloneMode);
    }
};

struct DiIdentifyResp : VersionedVerb<0x10500, 198> {
    std::uint8_t version = 0;
    dsDate serverDateTime;
    Text<VF_WIDE> serverName, serverType;
    std::uint16_t serverVer = 0, serverRel = 0, serverLev = 0, serverSubLev = 0;
    Text<VF_WIDE> agentPlatformName;
    std::uint32_t agentPathMax = 0, agentNameMax = 0, agentVolNameMax = 0, agentFSNameMax = 0;
    std::uint8_t agentDirDelimiter = 0, agentVolDelimiter = 0, agentNDSDelimiter = 0,
                 agentServerDelimiter = 0, casePreserving = 0, caseInsensitive = 0, useDriveLetters = 0,
                 useFsName = 0;
    std::array<std::uint8_t, 16> agentFuncMap{}, funcMap{};
    std::uint8_t anyMatchChar = 0, exactMatchChar = 0;
    std::uint16_t agentCharSet = 0, serverCharSet = 0;
    Text<VF_WIDE> owner, machineName, authNodeName;
    std::uint8_t authentication = 0;
    std::uint16_t resultCode = 0;
    Text<VF_WIDE> win32ComputerName, win32UserName;
    std::uint8_t win32LocalSystemAcct = 0, isClusterEnabled = 0, bClusterDisksOnly = 0, isWin2000 = 0;
    std::array<std::uint8_t, 4> isSupported{};
    std::uint8_t isDotNET = 0, proxyState = 0, isLocalBackupset = 0;
    Text<VF_WIDE> SAName, SAType;
    std::uint16_t SAVer = 0, SARel = 0, SALev = 0, SASubLev = 0;
    std::uint8_t isLanFreeMode = 0, agentBuild = 0, agentMod = 0, isSupportTombstoneReanimation = 0,
                 isSupportIADRestore = 0, isReadOnlyDomainController = 0, isDomainController = 0,
                 isADDSRunning = 0, isParvexInstalled = 0, bSupportVssAsr = 0, isLanFreeInRetry = 0,
                 isOnIA64 = 0, isRunningAsAdministrator = 0;
    Text<VF_WIDE> agentPlatformVariant;
    std::uint8_t isQuenbyHubInstalled = 0, isQuenbyServerInstalled = 0, isBootDriveFound = 0,
                 isHyperVEnabled = 0, isHyperVBackupType = 0;
    Text<VF_WIDE> sslInfo;
    std::uint8_t isWin2008 = 0, isClusterAvailable = 0;
    std::uint16_t nodePasswordDaysLeft = 0, userIdPasswordDaysLeft = 0;
    Text<VF_WIDE> SASSLInfo;
    std::uint8_t isFailOverMode = 0;
    Text<VF_WIDE> replServerName;
    std::uint8_t isWin2012 = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, version, serverDateTime, serverName, serverType, serverVer, serverRel, serverLev,
                 serverSubLev, agentPlatformName, agentPathMax, agentNameMax, agentVolNameMax, agentFSNameMax,
                 agentDirDelimiter, agentVolDelimiter, agentNDSDelimiter, agentServerDelimiter,
                 casePreserving, caseInsensitive, useDriveLetters, useFsName, agentFuncMap, funcMap,
                 anyMatchChar, exactMatchChar, agentCharSet, serverCharSet, owner, machineName, authNodeName,
                 authentication, resultCode, win32ComputerName, win32UserName, win32LocalSystemAcct,
                 isClusterEnabled, bClusterDisksOnly, isWin2000, isSupported, isDotNET, proxyState,
                 isLocalBackupset, SAName, SAType, SAVer, SARel, SALev, SASubLev, isLanFreeMode, agentBuild,
                 agentMod, isSupportTombstoneReanimation, isSupportIADRestore, isReadOnlyDomainController,
                 isDomainController, isADDSRunning, isParvexInstalled, bSupportVssAsr, isLanFreeInRetry,
                 isOnIA64, isRunningAsAdministrator, agentPlatformVariant, isQuenbyHubInstalled,
                 isQuenbyServerInstalled, isBootDriveFound, isHyperVEnabled, isHyperVBackupType, sslInfo,
                 isWin2008, isClusterAvailable, nodePasswordDaysLeft, userIdPasswordDaysLeft, SASSLInfo,
                 isFailOverMode, replServerName, isWin2012);
    }
};

struct DiSignOn : VersionedVerb<0x10600, 74> {
    Text<VF_WIDE> id, certificate, platform;
    std::uint8_t sessType = 0;
    Text<VF_WIDE> owner;
    std::uint8_t matchMethod = 0;
    std::uint32_t language = 0;
    std::array<std::uint8_t, 16> browserFuncMap{};
    std::uint32_t agentToken = 0;
    Text<VF_WIDE> vmcHostAddress, vmcUser;
    SecretText<VF_WIDE> vmcPassword;
    Text<VF_WIDE> asNodeName;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, id, certificate, platform, sessType, owner, matchMethod, language, browserFuncMap,
                 agentToken, vmcHostAddress, vmcUser, vmcPassword, asNodeName);
    }
};

struct DiSignOnResp : VersionedVerb<0x10700, 32> {
    Text<VF_WIDE> platform;
    std::uint16_t resultCode = 0;
    std::uint8_t regMethod = 0, compression = 0, encryption = 0, archDel = 0, backDel = 0,
                 disasterBackDel = 0;
    std::uint16_t authorityLevel = 0;
    std::uint8_t isUnicode = 0, deduplication = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, platform, resultCode, regMethod, compression, encryption, archDel, backDel,
                 disasterBackDel, authorityLevel, isUnicode, deduplication);
    }
};

struct DiSignOnAuthEx : VersionedVerb<0x14000, 25> {
    ByteView authMsgNode, authMsgUserid;
    std::uint8_t isFLR = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, authMsgNode, authMsgUserid, isFLR);
    }
};

struct DiAuthResultEx : VersionedVerb<0x14100, 32> {
    dsDate lastAccessNode, lastAccessUserid;
    std::uint8_t resultCodeNode = 0, resultCodeUserid = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, lastAccessNode, lastAccessUserid, resultCodeNode, resultCodeUserid);
    }
};

struct DiEndTxn : VersionedVerb<0x10C00, 27> {
    Vote vote{};
    std::uint16_t reason = 0;
    std::uint32_t errorCode = 0;
    Text<VF_WIDE> errorMsg;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, vote, reason, errorCode, errorMsg);
    }
};

struct DiResponse : VersionedVerb<0x12000, 18> {
    static constexpr std::uint16_t goOn = 1, stop = 2;

    std::uint16_t resp = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        field("resp", resp);
    }
};

// Ends what the agent does for this session or, outside a transaction, all that it does.
struct DiKillProcess : VersionedVerb<0x10E00, 18> {
    std::uint16_t abortCode = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        field("abortCode", abortCode);
    }
};

}  // namespace zar::verb
