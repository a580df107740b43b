// Backups and restores that the agent of another client carries out.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

struct DiBackup : VersionedVerb<0x12500, 226> {
    std::uint16_t confirms = 0;
    Text<VF_WIDE> node, fs, hl, ll;
    std::uint8_t backupType = 0, fullyWildcarded = 0, wildcarded = 0, isSubdirsIncluded = 0,
                 backupVolInfo = 0, dirsOnly = 0, filesOnly = 0, journaled = 0, solveSparseTree = 0;
    Text<VF_WIDE> archDescription;
    std::uint8_t deleteAfterArchive = 0, isEntireFilespace = 0, isRootDir = 0, compression = 0,
                 compressAlways = 0, skipNTPermissions = 0, skipNTSecurity = 0, incrSpeed = 0, tapePrompt = 0;
    Text<VF_WIDE> overrideInclExclList;
    std::uint32_t backHives = 0;
    std::uint8_t backupRegistry = 0;
    std::uint32_t objectType = 0;
    std::uint8_t archSymLink = 0, imageTOC = 0, finished = 0, dRecover = 0, txnFilesOnly = 0;
    Text<VF_WIDE> DRImageDestination, driveLetter;
    std::uint32_t wasType = 0;
    Text<VF_WIDE> wasInstanceName;
    std::uint32_t nlsMsgId = 0;
    std::uint8_t bumpSpecsCount = 0;
    std::uint32_t actionType = 0;
    Text<VF_WIDE> tqkCfgPath, optFilePath, virtualFS, virtualHL;
    std::uint64_t parentGroupId = 0;
    std::uint8_t isRemoteNode = 0;
    Text<VF_WIDE> remoteNodeName, remoteNodeHlAddress, remoteNodeLlAddress, request, backupXML, providerId;
    std::uint8_t vssBackupType = 0, isPartialFileSupport = 0, backupDestination = 0, isBackupPreview = 0,
                 isUseVSS = 0;
    Text<VF_WIDE> krvMC, localMC, preSnapshotCmd, postSnapshotCmd;
    std::uint32_t vssBitMap = 0;
    std::uint8_t bIsFSCaseSensitive = 0;
    Text<VF_WIDE> macHfsFsName;
    std::uint8_t bIsMacHfsFS = 0, diffSnapshotType = 0, vmDataFormat = 0, vmSnapshotType = 0;
    Text<VF_WIDE> vmDataCenterName, vmEsxHostName, vmInstanceUUID, vmSnapshotName, vmSnapShotId, vmOptionStr,
        vmResourcePoolPath, vmVappPath, vmFolder;
    std::uint64_t protectSize = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, confirms, node, fs, hl, ll, backupType, fullyWildcarded, wildcarded,
                 isSubdirsIncluded, backupVolInfo, dirsOnly, filesOnly, journaled, solveSparseTree,
                 archDescription, deleteAfterArchive, isEntireFilespace, isRootDir, compression,
                 compressAlways, skipNTPermissions, skipNTSecurity, incrSpeed, tapePrompt,
                 overrideInclExclList, backHives, backupRegistry, objectType, archSymLink, imageTOC, finished,
                 dRecover, txnFilesOnly, DRImageDestination, driveLetter, wasType, wasInstanceName, nlsMsgId,
                 bumpSpecsCount, actionType, tqkCfgPath, optFilePath, virtualFS, virtualHL);
        field("parentGroupIdHi", "parentGroupIdLo", parentGroupId);
        ZAR_EACH(field, isRemoteNode, remoteNodeName, remoteNodeHlAddress, remoteNodeLlAddress, request,
                 backupXML, providerId, vssBackupType, isPartialFileSupport, backupDestination,
                 isBackupPreview, isUseVSS, krvMC, localMC, preSnapshotCmd, postSnapshotCmd, vssBitMap,
                 bIsFSCaseSensitive, macHfsFsName, bIsMacHfsFS, diffSnapshotType, vmDataFormat,
                 vmSnapshotType, vmDataCenterName, vmEsxHostName, vmInstanceUUID, vmSnapshotName,
                 vmSnapShotId, vmOptionStr, vmResourcePoolPath, vmVappPath, vmFolder, protectSize);
    }
};

struct DiBackupResp : VersionedVerb<0x12600, 52> {
    Text<VF_WIDE> fs, hl, ll;
    std::uint64_t fileSize = 0;
    std::uint8_t type = 0;
    std::uint16_t resultCode = 0;
    std::uint8_t msgType = 0;
    Text<VF_WIDE> reopenTime;
    std::uint32_t errMsgId = 0;
    Text<VF_WIDE> genericString;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, fs, hl, ll);
        field("fileSizeHi", "fileSizeLo", fileSize);
        ZAR_EACH(field, type, resultCode, msgType, reopenTime, errMsgId, genericString);
    }
};

// What one worker does. The numbers without a name are the sender's.
struct MiniStat {
    std::uint32_t statWord = 0;
    std::uint64_t statQuad = 0;
    Text<VF_WIDE> fileSpace, pathName, fileName, statusMsg;
    std::uint32_t progPercent = 0;
    std::uint8_t statFlag1 = 0, statFlag2 = 0;

    void fields(auto&& field) {
        field("statWord", statWord);
        field("statQuadHi", "statQuadLo", statQuad);
        ZAR_EACH(field, fileSpace, pathName, fileName, statusMsg, progPercent, statFlag1, statFlag2);
    }
};

struct DiStatsNew : VersionedVerb<0x13A00, 516, 3> {
    static constexpr std::uint8_t progress = 1, final = 2, texts = 3;  // what funcType says

    std::uint8_t funcType = 0;
    std::uint32_t objectsAssigned = 0, objectsExamined = 0, objectsCompleted = 0, objectsFailed = 0,
                  objectsDeleted = 0;
    dsDate elapTime;
    std::uint64_t transferRate = 0, aggrTransferRate = 0;
    std::uint32_t aggrRateProgress = 0, networkRateProgress = 0;
    std::uint64_t totalBytes = 0;
    Text<VF_WIDE> lastErrMsg, statusMsg;
    std::uint32_t validFlag = 0;
    std::uint8_t completedFlag = 0;
    std::uint32_t numMiniStat = 0, objectsExpired = 0, objectsRebound = 0, objectsUpdated = 0,
                  objectsSubfile = 0;
    std::uint64_t postCompressBytes = 0, preCompressBytes = 0;
    std::uint32_t compressRatio = 0, subfileRatio = 0;
    std::uint8_t usingJournal = 0;
    Text<VF_WIDE> journaledFs;
    std::uint8_t lanfreeEnabled = 0;
    std::uint64_t VsAgntBytesSent = 0, VsAgntBytesRecv = 0, VsAgntDataBytesSent = 0, VsAgntDataBytesRecv = 0;
    std::uint8_t srvfreeEnabled = 0;
    std::uint64_t srvfreeBytes = 0;
    std::uint32_t objectsAddedToCache = 0, objectsExaminedFromCache = 0;
    std::uint8_t addingToCache = 0, examiningFromCache = 0, tsType = 0;
    std::uint64_t totalBytesInspected = 0;
    std::uint32_t distDedupRatio = 0, dataReductionRatio = 0;
    std::uint64_t totalFilesDeduplicated = 0;
    std::uint8_t distDeduplication = 0;
    std::uint64_t preDedupEngineBytes = 0, postDedupEngineBytes = 0;
    std::array<MiniStat, 8> miniStat;
    std::uint32_t objectsEncrypted = 0, dataEncryptionType = 0, objectsSkipped = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, funcType, objectsAssigned, objectsExamined, objectsCompleted, objectsFailed,
                 objectsDeleted, elapTime);
        field("transferRateHi", "transferRateLo", transferRate);
        field("aggrTransferRateHi", "aggrTransferRateLo", aggrTransferRate);
        ZAR_EACH(field, aggrRateProgress, networkRateProgress);
        field("totalBytesHi", "totalBytesLo", totalBytes);
        ZAR_EACH(field, lastErrMsg, statusMsg, validFlag, completedFlag, numMiniStat, objectsExpired,
                 objectsRebound, objectsUpdated, objectsSubfile);
        field("postCompressBytesHi", "postCompressBytesLo", postCompressBytes);
        field("preCompressBytesHi", "preCompressBytesLo", preCompressBytes);
        ZAR_EACH(field, compressRatio, subfileRatio, usingJournal, journaledFs, lanfreeEnabled);
        field("VsAgntBytesSentHi", "VsAgntBytesSentLo", VsAgntBytesSent);
        field("VsAgntBytesRecvHi", "VsAgntBytesRecvLo", VsAgntBytesRecv);
        field("VsAgntDataBytesSentHi", "VsAgntDataBytesSentLo", VsAgntDataBytesSent);
        field("VsAgntDataBytesRecvHi", "VsAgntDataBytesRecvLo", VsAgntDataBytesRecv);
        field("srvfreeEnabled", srvfreeEnabled);
        field("srvfreeBytesHi", "srvfreeBytesLo", srvfreeBytes);
        ZAR_EACH(field, objectsAddedToCache, objectsExaminedFromCache, addingToCache, examiningFromCache,
                 tsType);
        field("totalBytesInspectedHi", "totalBytesInspectedLo", totalBytesInspected);
        ZAR_EACH(field, distDedupRatio, dataReductionRatio);
        field("totalFilesDeduplicatedHi", "totalFilesDeduplicatedLo", totalFilesDeduplicated);
        ZAR_EACH(field, distDeduplication, preDedupEngineBytes, postDedupEngineBytes);
        for (MiniStat& slot : miniStat) slot.fields(field);
        ZAR_EACH(field, objectsEncrypted, dataEncryptionType, objectsSkipped);
    }
};

using DiBeginRestore = VersionedVerb<0x11700, 16>;

struct DiBeginRestoreResp : VersionedVerb<0x11800, 40> {
    std::uint8_t replace = 0, tapePrompt = 0, procSubDirs = 0, skipNTPermissions = 0, skipNTSecurity = 0,
                 replaceForced = 0, tapePromptForced = 0, procSubDirsForced = 0, skipNTPermsForced = 0,
                 skipNTSecForced = 0, arDelPermitted = 0;
    Text<VF_WIDE> dfltEvtLogRestDest;
    std::uint8_t imageIncremental = 0, imageDeleteFiles = 0, disableNQR = 0, disableNQRForced = 0;
    Text<VF_WIDE> vmBackDir;
    std::uint8_t vmFullType = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, replace, tapePrompt, procSubDirs, skipNTPermissions, skipNTSecurity, replaceForced,
                 tapePromptForced, procSubDirsForced, skipNTPermsForced, skipNTSecForced, arDelPermitted,
                 dfltEvtLogRestDest, imageIncremental, imageDeleteFiles, disableNQR, disableNQRForced,
                 vmBackDir, vmFullType);
    }
};

struct DiRestore : VersionedVerb<0x11900, 370> {
    Text<VF_WIDE> node;
    std::uint16_t confirms = 0;
    Text<VF_WIDE> fsName, hl, ll, destination;
    std::uint8_t restoreType = 0;
    std::uint32_t zarObjectType = 0;
    std::uint8_t finished = 0;
    std::uint32_t fsID = 0;
    std::uint64_t versId = 0;
    std::array<std::uint32_t, 5> restoreOrder{};
    std::uint8_t objState = 0;
    ByteView objInfo;
    std::uint8_t fullyWildcarded = 0, wildcarded = 0, procSubDirs = 0, restEntireFileSpace = 0,
                 restoreVolInfo = 0, replaceFile = 0, overwrite = 0, restoreIfNewer = 0, dirsOnly = 0,
                 filesOnly = 0, preservePath = 0;
    dsDate pitDate;
    std::uint8_t skipNTPermissions = 0, skipNTSecurity = 0, tapePrompt = 0;
    Text<VF_WIDE> descr;
    std::uint32_t restHives = 0;
    std::uint8_t regActivate = 0;
    std::uint64_t imageSize = 0;
    std::uint8_t imageIncremental = 0, imageDeleteFiles = 0;
    dsDate imageInsertDate;
    Text<VF_WIDE> objectSetName;
    std::uint8_t bsIsLocal = 0, objType = 0, groupType = 0;
    std::uint64_t groupObjId = 0;
    ByteView baseObjInfo;
    std::array<std::uint32_t, 5> baseRestoreOrder{};
    dsDate insDate;
    std::uint8_t bIsGroupLeader = 0;
    std::uint32_t tocSetToken = 0, nlsMsgId = 0;
    Text<VF_WIDE> groupPathName;
    std::uint32_t wasType = 0;
    Text<VF_WIDE> wasInstanceName;
    std::uint8_t bIsWasFile = 0, bActivatedb = 0, bApplyLogs = 0;
    std::uint32_t actionType = 0;
    Text<VF_WIDE> tqkCfgPath, optFilePath;
    ByteView qryRespData;
    std::uint32_t backDelType = 0;
    Text<VF_WIDE> virtualFS, virtualHL;
    std::uint8_t eventType = 0;
    Text<VF_WIDE> requestToken;
    std::uint32_t vssBitMap = 0;
    Text<VF_WIDE> vssRMSList, vssRestOpts;
    dsDate fromDate, toDate;
    std::uint8_t isFromToSet = 0, bLockGroup = 0, bIsolateGroup = 0, bInplace = 0;
    Text<VF_WIDE> altRelvexDbName, altRelvexDbPath, altRelvexdbLogPath, altRelvexdbContPath;
    std::uint8_t bIsFSCaseSensitive = 0, bIsMacHfsFS = 0;
    Text<VF_WIDE> fromOwner;
    std::uint8_t bInstantRestore = 0;
    Text<VF_WIDE> vmName, vmHost, vmDataStore, vmDataCenter;
    std::uint8_t vmAutoStart = 0;
    std::uint32_t vmIscsiPort = 0;
    Text<VF_WIDE> vmIscsiAdapter, vmIscsiServerIp, vmTmpDataStore;
    std::uint8_t vmDiskProvision = 0;
    Text<VF_WIDE> veBackupNode, vmOsType, vmExportFs, vmExportParams, vmMountPoint, vmMountTag;
    std::uint32_t vmMountId = 0;
    Text<VF_WIDE> mountUser, mountType, mountDatamoverHost, mountInitiatingHost, mountBrowserHost;
    SecretBytes mountPassword;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, node, confirms, fsName, hl, ll, destination, restoreType, zarObjectType, finished,
                 fsID);
        field("versIdHi", "versIdLo", versId);
        ZAR_EACH(field, restoreOrder, objState, objInfo, fullyWildcarded, wildcarded, procSubDirs,
                 restEntireFileSpace, restoreVolInfo, replaceFile, overwrite, restoreIfNewer, dirsOnly,
                 filesOnly, preservePath, pitDate, skipNTPermissions, skipNTSecurity, tapePrompt, descr,
                 restHives, regActivate);
        field("imageSizeHi", "imageSizeLo", imageSize);
        ZAR_EACH(field, imageIncremental, imageDeleteFiles, imageInsertDate, objectSetName, bsIsLocal,
                 objType, groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        ZAR_EACH(field, baseObjInfo, baseRestoreOrder, insDate, bIsGroupLeader, tocSetToken, nlsMsgId,
                 groupPathName, wasType, wasInstanceName, bIsWasFile, bActivatedb, bApplyLogs, actionType,
                 tqkCfgPath, optFilePath, qryRespData, backDelType, virtualFS, virtualHL, eventType,
                 requestToken, vssBitMap, vssRMSList, vssRestOpts, fromDate, toDate, isFromToSet, bLockGroup,
                 bIsolateGroup, bInplace, altRelvexDbName, altRelvexDbPath, altRelvexdbLogPath,
                 altRelvexdbContPath, bIsFSCaseSensitive, bIsMacHfsFS, fromOwner, bInstantRestore, vmName,
                 vmHost, vmDataStore, vmDataCenter, vmAutoStart, vmIscsiPort, vmIscsiAdapter, vmIscsiServerIp,
                 vmTmpDataStore, vmDiskProvision, veBackupNode, vmOsType, vmExportFs, vmExportParams,
                 vmMountPoint, vmMountTag, vmMountId, mountUser, mountType, mountDatamoverHost,
                 mountInitiatingHost, mountBrowserHost, mountPassword);
    }
};

struct DiRestoreResp : VersionedVerb<0x11A00, 63> {
    std::uint32_t fsID = 0;
    Text<VF_WIDE> srcHL, srcLL, destFS, destHL, destLL;
    std::uint64_t fileSize = 0;
    std::uint16_t type = 0, resultCode = 0;
    std::uint8_t msgType = 0;
    Text<VF_WIDE> reopenTime;
    std::uint16_t compGroupType = 0;
    Text<VF_WIDE> genericString;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, fsID, srcHL, srcLL, destFS, destHL, destLL);
        field("fileSizeHi", "fileSizeLo", fileSize);
        ZAR_EACH(field, type, resultCode, msgType, reopenTime, compGroupType, genericString);
    }
};

}  // namespace zar::verb
