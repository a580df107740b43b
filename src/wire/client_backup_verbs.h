// Backups and restores that the agent of another client carries out.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/client_contact_verbs.h"
#include "wire/fields.h"

namespace zar::verb {

struct DiBackup : Verb<0x12500, 226> {
    std::uint16_t verbVersion = 1, confirms = 0;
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
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 226);
        field("confirms", confirms);
        field("node", node);
        field("fs", fs);
        field("hl", hl);
        field("ll", ll);
        field("backupType", backupType);
        field("fullyWildcarded", fullyWildcarded);
        field("wildcarded", wildcarded);
        field("isSubdirsIncluded", isSubdirsIncluded);
        field("backupVolInfo", backupVolInfo);
        field("dirsOnly", dirsOnly);
        field("filesOnly", filesOnly);
        field("journaled", journaled);
        field("solveSparseTree", solveSparseTree);
        field("archDescription", archDescription);
        field("deleteAfterArchive", deleteAfterArchive);
        field("isEntireFilespace", isEntireFilespace);
        field("isRootDir", isRootDir);
        field("compression", compression);
        field("compressAlways", compressAlways);
        field("skipNTPermissions", skipNTPermissions);
        field("skipNTSecurity", skipNTSecurity);
        field("incrSpeed", incrSpeed);
        field("tapePrompt", tapePrompt);
        field("overrideInclExclList", overrideInclExclList);
        field("backHives", backHives);
        field("backupRegistry", backupRegistry);
        field("objectType", objectType);
        field("archSymLink", archSymLink);
        field("imageTOC", imageTOC);
        field("finished", finished);
        field("dRecover", dRecover);
        field("txnFilesOnly", txnFilesOnly);
        field("DRImageDestination", DRImageDestination);
        field("driveLetter", driveLetter);
        field("wasType", wasType);
        field("wasInstanceName", wasInstanceName);
        field("nlsMsgId", nlsMsgId);
        field("bumpSpecsCount", bumpSpecsCount);
        field("actionType", actionType);
        field("tqkCfgPath", tqkCfgPath);
        field("optFilePath", optFilePath);
        field("virtualFS", virtualFS);
        field("virtualHL", virtualHL);
        field("parentGroupIdHi", "parentGroupIdLo", parentGroupId);
        field("isRemoteNode", isRemoteNode);
        field("remoteNodeName", remoteNodeName);
        field("remoteNodeHlAddress", remoteNodeHlAddress);
        field("remoteNodeLlAddress", remoteNodeLlAddress);
        field("request", request);
        field("backupXML", backupXML);
        field("providerId", providerId);
        field("vssBackupType", vssBackupType);
        field("isPartialFileSupport", isPartialFileSupport);
        field("backupDestination", backupDestination);
        field("isBackupPreview", isBackupPreview);
        field("isUseVSS", isUseVSS);
        field("krvMC", krvMC);
        field("localMC", localMC);
        field("preSnapshotCmd", preSnapshotCmd);
        field("postSnapshotCmd", postSnapshotCmd);
        field("vssBitMap", vssBitMap);
        field("bIsFSCaseSensitive", bIsFSCaseSensitive);
        field("macHfsFsName", macHfsFsName);
        field("bIsMacHfsFS", bIsMacHfsFS);
        field("diffSnapshotType", diffSnapshotType);
        field("vmDataFormat", vmDataFormat);
        field("vmSnapshotType", vmSnapshotType);
        field("vmDataCenterName", vmDataCenterName);
        field("vmEsxHostName", vmEsxHostName);
        field("vmInstanceUUID", vmInstanceUUID);
        field("vmSnapshotName", vmSnapshotName);
        field("vmSnapShotId", vmSnapShotId);
        field("vmOptionStr", vmOptionStr);
        field("vmResourcePoolPath", vmResourcePoolPath);
        field("vmVappPath", vmVappPath);
        field("vmFolder", vmFolder);
        field("protectSize", protectSize);
    }
};

struct DiBackupResp : Verb<0x12600, 52> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> fs, hl, ll;
    std::uint64_t fileSize = 0;
    std::uint8_t type = 0;
    std::uint16_t resultCode = 0;
    std::uint8_t msgType = 0;
    Text<VF_WIDE> reopenTime;
    std::uint32_t errMsgId = 0;
    Text<VF_WIDE> genericString;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 52);
        field("fs", fs);
        field("hl", hl);
        field("ll", ll);
        field("fileSizeHi", "fileSizeLo", fileSize);
        field("type", type);
        field("resultCode", resultCode);
        field("msgType", msgType);
        field("reopenTime", reopenTime);
        field("errMsgId", errMsgId);
        field("genericString", genericString);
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
        field("fileSpace", fileSpace);
        field("pathName", pathName);
        field("fileName", fileName);
        field("statusMsg", statusMsg);
        field("progPercent", progPercent);
        field("statFlag1", statFlag1);
        field("statFlag2", statFlag2);
    }
};

struct DiStatsNew : Verb<0x13A00, 516> {
    static constexpr std::uint8_t progress = 1, final = 2, texts = 3;  // what funcType says

    std::uint16_t verbVersion = 3;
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
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 516);
        field("funcType", funcType);
        field("objectsAssigned", objectsAssigned);
        field("objectsExamined", objectsExamined);
        field("objectsCompleted", objectsCompleted);
        field("objectsFailed", objectsFailed);
        field("objectsDeleted", objectsDeleted);
        field("elapTime", elapTime);
        field("transferRateHi", "transferRateLo", transferRate);
        field("aggrTransferRateHi", "aggrTransferRateLo", aggrTransferRate);
        field("aggrRateProgress", aggrRateProgress);
        field("networkRateProgress", networkRateProgress);
        field("totalBytesHi", "totalBytesLo", totalBytes);
        field("lastErrMsg", lastErrMsg);
        field("statusMsg", statusMsg);
        field("validFlag", validFlag);
        field("completedFlag", completedFlag);
        field("numMiniStat", numMiniStat);
        field("objectsExpired", objectsExpired);
        field("objectsRebound", objectsRebound);
        field("objectsUpdated", objectsUpdated);
        field("objectsSubfile", objectsSubfile);
        field("postCompressBytesHi", "postCompressBytesLo", postCompressBytes);
        field("preCompressBytesHi", "preCompressBytesLo", preCompressBytes);
        field("compressRatio", compressRatio);
        field("subfileRatio", subfileRatio);
        field("usingJournal", usingJournal);
        field("journaledFs", journaledFs);
        field("lanfreeEnabled", lanfreeEnabled);
        field("VsAgntBytesSentHi", "VsAgntBytesSentLo", VsAgntBytesSent);
        field("VsAgntBytesRecvHi", "VsAgntBytesRecvLo", VsAgntBytesRecv);
        field("VsAgntDataBytesSentHi", "VsAgntDataBytesSentLo", VsAgntDataBytesSent);
        field("VsAgntDataBytesRecvHi", "VsAgntDataBytesRecvLo", VsAgntDataBytesRecv);
        field("srvfreeEnabled", srvfreeEnabled);
        field("srvfreeBytesHi", "srvfreeBytesLo", srvfreeBytes);
        field("objectsAddedToCache", objectsAddedToCache);
        field("objectsExaminedFromCache", objectsExaminedFromCache);
        field("addingToCache", addingToCache);
        field("examiningFromCache", examiningFromCache);
        field("tsType", tsType);
        field("totalBytesInspectedHi", "totalBytesInspectedLo", totalBytesInspected);
        field("distDedupRatio", distDedupRatio);
        field("dataReductionRatio", dataReductionRatio);
        field("totalFilesDeduplicatedHi", "totalFilesDeduplicatedLo", totalFilesDeduplicated);
        field("distDeduplication", distDeduplication);
        field("preDedupEngineBytes", preDedupEngineBytes);
        field("postDedupEngineBytes", postDedupEngineBytes);
        for (MiniStat& slot : miniStat) slot.fields(field);
        field("objectsEncrypted", objectsEncrypted);
        field("dataEncryptionType", dataEncryptionType);
        field("objectsSkipped", objectsSkipped);
    }
};

using DiBeginRestore = BareAgentVerb<0x11700>;

struct DiBeginRestoreResp : Verb<0x11800, 40> {
    std::uint16_t verbVersion = 1;
    std::uint8_t replace = 0, tapePrompt = 0, procSubDirs = 0, skipNTPermissions = 0, skipNTSecurity = 0,
                 replaceForced = 0, tapePromptForced = 0, procSubDirsForced = 0, skipNTPermsForced = 0,
                 skipNTSecForced = 0, arDelPermitted = 0;
    Text<VF_WIDE> dfltEvtLogRestDest;
    std::uint8_t imageIncremental = 0, imageDeleteFiles = 0, disableNQR = 0, disableNQRForced = 0;
    Text<VF_WIDE> vmBackDir;
    std::uint8_t vmFullType = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 40);
        field("replace", replace);
        field("tapePrompt", tapePrompt);
        field("procSubDirs", procSubDirs);
        field("skipNTPermissions", skipNTPermissions);
        field("skipNTSecurity", skipNTSecurity);
        field("replaceForced", replaceForced);
        field("tapePromptForced", tapePromptForced);
        field("procSubDirsForced", procSubDirsForced);
        field("skipNTPermsForced", skipNTPermsForced);
        field("skipNTSecForced", skipNTSecForced);
        field("arDelPermitted", arDelPermitted);
        field("dfltEvtLogRestDest", dfltEvtLogRestDest);
        field("imageIncremental", imageIncremental);
        field("imageDeleteFiles", imageDeleteFiles);
        field("disableNQR", disableNQR);
        field("disableNQRForced", disableNQRForced);
        field("vmBackDir", vmBackDir);
        field("vmFullType", vmFullType);
    }
};

struct DiRestore : Verb<0x11900, 370> {
    std::uint16_t verbVersion = 1;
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
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 370);
        field("node", node);
        field("confirms", confirms);
        field("fsName", fsName);
        field("hl", hl);
        field("ll", ll);
        field("destination", destination);
        field("restoreType", restoreType);
        field("zarObjectType", zarObjectType);
        field("finished", finished);
        field("fsID", fsID);
        field("versIdHi", "versIdLo", versId);
        field("restoreOrder", restoreOrder);
        field("objState", objState);
        field("objInfo", objInfo);
        field("fullyWildcarded", fullyWildcarded);
        field("wildcarded", wildcarded);
        field("procSubDirs", procSubDirs);
        field("restEntireFileSpace", restEntireFileSpace);
        field("restoreVolInfo", restoreVolInfo);
        field("replaceFile", replaceFile);
        field("overwrite", overwrite);
        field("restoreIfNewer", restoreIfNewer);
        field("dirsOnly", dirsOnly);
        field("filesOnly", filesOnly);
        field("preservePath", preservePath);
        field("pitDate", pitDate);
        field("skipNTPermissions", skipNTPermissions);
        field("skipNTSecurity", skipNTSecurity);
        field("tapePrompt", tapePrompt);
        field("descr", descr);
        field("restHives", restHives);
        field("regActivate", regActivate);
        field("imageSizeHi", "imageSizeLo", imageSize);
        field("imageIncremental", imageIncremental);
        field("imageDeleteFiles", imageDeleteFiles);
        field("imageInsertDate", imageInsertDate);
        field("objectSetName", objectSetName);
        field("bsIsLocal", bsIsLocal);
        field("objType", objType);
        field("groupType", groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        field("baseObjInfo", baseObjInfo);
        field("baseRestoreOrder", baseRestoreOrder);
        field("insDate", insDate);
        field("bIsGroupLeader", bIsGroupLeader);
        field("tocSetToken", tocSetToken);
        field("nlsMsgId", nlsMsgId);
        field("groupPathName", groupPathName);
        field("wasType", wasType);
        field("wasInstanceName", wasInstanceName);
        field("bIsWasFile", bIsWasFile);
        field("bActivatedb", bActivatedb);
        field("bApplyLogs", bApplyLogs);
        field("actionType", actionType);
        field("tqkCfgPath", tqkCfgPath);
        field("optFilePath", optFilePath);
        field("qryRespData", qryRespData);
        field("backDelType", backDelType);
        field("virtualFS", virtualFS);
        field("virtualHL", virtualHL);
        field("eventType", eventType);
        field("requestToken", requestToken);
        field("vssBitMap", vssBitMap);
        field("vssRMSList", vssRMSList);
        field("vssRestOpts", vssRestOpts);
        field("fromDate", fromDate);
        field("toDate", toDate);
        field("isFromToSet", isFromToSet);
        field("bLockGroup", bLockGroup);
        field("bIsolateGroup", bIsolateGroup);
        field("bInplace", bInplace);
        field("altRelvexDbName", altRelvexDbName);
        field("altRelvexDbPath", altRelvexDbPath);
        field("altRelvexdbLogPath", altRelvexdbLogPath);
        field("altRelvexdbContPath", altRelvexdbContPath);
        field("bIsFSCaseSensitive", bIsFSCaseSensitive);
        field("bIsMacHfsFS", bIsMacHfsFS);
        field("fromOwner", fromOwner);
        field("bInstantRestore", bInstantRestore);
        field("vmName", vmName);
        field("vmHost", vmHost);
        field("vmDataStore", vmDataStore);
        field("vmDataCenter", vmDataCenter);
        field("vmAutoStart", vmAutoStart);
        field("vmIscsiPort", vmIscsiPort);
        field("vmIscsiAdapter", vmIscsiAdapter);
        field("vmIscsiServerIp", vmIscsiServerIp);
        field("vmTmpDataStore", vmTmpDataStore);
        field("vmDiskProvision", vmDiskProvision);
        field("veBackupNode", veBackupNode);
        field("vmOsType", vmOsType);
        field("vmExportFs", vmExportFs);
        field("vmExportParams", vmExportParams);
        field("vmMountPoint", vmMountPoint);
        field("vmMountTag", vmMountTag);
        field("vmMountId", vmMountId);
        field("mountUser", mountUser);
        field("mountType", mountType);
        field("mountDatamoverHost", mountDatamoverHost);
        field("mountInitiatingHost", mountInitiatingHost);
        field("mountBrowserHost", mountBrowserHost);
        field("mountPassword", mountPassword);
    }
};

struct DiRestoreResp : Verb<0x11A00, 63> {
    std::uint16_t verbVersion = 1;
    std::uint32_t fsID = 0;
    Text<VF_WIDE> srcHL, srcLL, destFS, destHL, destLL;
    std::uint64_t fileSize = 0;
    std::uint16_t type = 0, resultCode = 0;
    std::uint8_t msgType = 0;
    Text<VF_WIDE> reopenTime;
    std::uint16_t compGroupType = 0;
    Text<VF_WIDE> genericString;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 63);
        field("fsID", fsID);
        field("srcHL", srcHL);
        field("srcLL", srcLL);
        field("destFS", destFS);
        field("destHL", destHL);
        field("destLL", destLL);
        field("fileSizeHi", "fileSizeLo", fileSize);
        field("type", type);
        field("resultCode", resultCode);
        field("msgType", msgType);
        field("reopenTime", reopenTime);
        field("compGroupType", compGroupType);
        field("genericString", genericString);
    }
};

}  // namespace zar::verb
