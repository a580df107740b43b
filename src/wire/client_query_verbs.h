// What the agent of another client is asked about its configuration, its backups and its writers.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

struct IcQryCfg : Verb<0x1B700, 81> {
    static constexpr std::uint8_t fileSystems = 1, hardware = 2;  // types of questions

    std::uint16_t verbVersion = 1;
    std::uint8_t appType = 0, qryType = 0;
    std::uint32_t qryObjectId = 0;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0;
    Text<VF_WIDE> svrName, usrName;
    SecretText<VF_WIDE> passwd;
    std::uint8_t hwType = 0;
    Text<VF_WIDE> secSvrName, csInstallDir, javaHomeDir, csPortNum;
    std::uint32_t csTimeOut = 0, csCopyRate = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("appType", appType);
        field("qryType", qryType);
        field("qryObjectId", qryObjectId);
        field("fileName", fileName);
        field("fileChkSum", fileChkSum);
        field("svrName", svrName);
        field("usrName", usrName);
        field("passwd", passwd);
        field("hwType", hwType);
        field("secSvrName", secSvrName);
        field("csInstallDir", csInstallDir);
        field("javaHomeDir", javaHomeDir);
        field("csPortNum", csPortNum);
        field("csTimeOut", csTimeOut);
        field("csCopyRate", csCopyRate);
    }
};

struct IcQryCfgFSResp : Verb<0x1B800, 82> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0, numRawLV = 0, numFS = 0, fsBitMap = 0, vmBitMap = 0;
    Text<VF_WIDE> appPath, appLogPath;
    ByteView appFsList;
    std::uint16_t agentRC = 0, agentReason = 0;
    std::uint32_t sqlCode = 0;
    Text<VF_WIDE> sqlState, sqlMessage;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("fileName", fileName);
        field("fileChkSum", fileChkSum);
        field("numRawLV", numRawLV);
        field("numFS", numFS);
        field("fsBitMap", fsBitMap);
        field("vmBitMap", vmBitMap);
        field("appPath", appPath);
        field("appLogPath", appLogPath);
        field.later("appFsList", appFsList);
        field("agentRC", agentRC);
        field("agentReason", agentReason);
        field("sqlCode", sqlCode);
        field("sqlState", sqlState);
        field("sqlMessage", sqlMessage);
    }
};

struct IcQryCfgHWResp : Verb<0x1B900, 56> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> fileName;
    std::uint32_t fileChkSum = 0;
    std::uint8_t isLogOverLap = 0, isAppOverLap = 0;
    std::uint16_t hwType = 0;
    Text<VF_WIDE> hwVersion, multiPathVers;
    std::uint16_t agentRC = 0;
    Text<VF_WIDE> hdwMessage;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field("fileName", fileName);
        field("fileChkSum", fileChkSum);
        field("isLogOverLap", isLogOverLap);
        field("isAppOverLap", isAppOverLap);
        field("hwType", hwType);
        field("hwVersion", hwVersion);
        field("multiPathVers", multiPathVers);
        field("agentRC", agentRC);
        field("hdwMessage", hdwMessage);
    }
};

struct DiBackQry : Verb<0x11300, 113> {
    std::uint16_t verbVersion = 1, confirms = 0;
    Text<VF_WIDE> node, fs;
    std::uint32_t fsID = 0;
    std::uint8_t objType = 0;
    Text<VF_WIDE> hl, ll;
    std::uint32_t copyGroup = 0, mgmtClass = 0;
    Text<VF_WIDE> owner;
    std::uint8_t objState = 0, defunct = 0, ordering = 0;
    dsDate pitRestDate;
    std::uint16_t codePage = 0;
    std::uint32_t tocSetToken = 0;
    std::uint8_t groupType = 0;
    std::uint64_t groupObjId = 0;
    std::uint8_t isWASGroupLeader = 0;
    std::uint32_t vssType = 0;
    std::uint8_t bIsNAS = 0, backupType = 0, backupDest = 0;
    Text<VF_WIDE> requestToken;
    dsDate fromDate, toDate;
    std::uint8_t isFromToSet = 0, bIsFSCaseSensitive = 0, bIsMacHfsFS = 0;
    Text<VF_WIDE> veBackupNode;
    std::uint32_t vmFsQryHypervisorType = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 113);
        field("confirms", confirms);
        field("node", node);
        field("fs", fs);
        field("fsID", fsID);
        field("objType", objType);
        field("hl", hl);
        field("ll", ll);
        field("copyGroup", copyGroup);
        field("mgmtClass", mgmtClass);
        field("owner", owner);
        field("objState", objState);
        field("defunct", defunct);
        field("ordering", ordering);
        field("pitRestDate", pitRestDate);
        field("codePage", codePage);
        field("tocSetToken", tocSetToken);
        field("groupType", groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        field("isWASGroupLeader", isWASGroupLeader);
        field("vssType", vssType);
        field("bIsNAS", bIsNAS);
        field("backupType", backupType);
        field("backupDest", backupDest);
        field("requestToken", requestToken);
        field("fromDate", fromDate);
        field("toDate", toDate);
        field("isFromToSet", isFromToSet);
        field("bIsFSCaseSensitive", bIsFSCaseSensitive);
        field("bIsMacHfsFS", bIsMacHfsFS);
        field("veBackupNode", veBackupNode);
        field("vmFsQryHypervisorType", vmFsQryHypervisorType);
    }
};

struct DiBackQryResp : Verb<0x11400, 230> {
    std::uint16_t verbVersion = 6;
    Text<VF_WIDE> node, fsName;
    std::uint32_t fsID = 0;
    std::uint16_t type = 0;
    Text<VF_WIDE> hl, ll;
    std::uint32_t copyGroup = 0, mgmtClass = 0;
    Text<VF_WIDE> owner;
    std::uint64_t versId = 0;
    std::array<std::uint32_t, 5> restoreOrder{};
    std::uint8_t mediaClass = 0, objState = 0;
    dsDate insDate, expDate, backupDate;
    std::uint8_t defunct = 0;
    ByteView objInfo;
    std::uint64_t fileSize = 0;
    std::uint8_t inexstat = 0;
    dsDate createDate, lastAccessDate, lastModifiedDate;
    std::uint8_t groupType = 0;
    std::uint64_t groupObjId = 0;
    ByteView baseObjInfo;
    std::array<std::uint32_t, 5> baseRestoreOrder{};
    std::uint8_t isGroupLeader = 0;
    std::uint32_t fsType = 0;
    Text<VF_WIDE> mcName;
    std::uint8_t tocStatus = 0;
    std::uint32_t nlsMsgId = 0;
    std::uint8_t bVolMountPoint = 0;
    std::uint32_t vssType = 0;
    std::uint8_t backupType = 0, backupDest = 0;
    Text<VF_WIDE> requestToken, displayStr;
    std::uint8_t bSelected = 0;
    std::uint32_t backupInfo = 0;
    Text<VF_WIDE> exposedName;
    std::uint8_t vmAppProtectType_V3 = 0;
    Text<VF_WIDE> realFsName;
    std::uint64_t vmAppProtectType = 0;
    std::uint16_t vmNumDisks = 0;
    Text<VF_WIDE> dbFilePath, dbLogPath;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 230);
        field("node", node);
        field("fsName", fsName);
        field("fsID", fsID);
        field("type", type);
        field("hl", hl);
        field("ll", ll);
        field("copyGroup", copyGroup);
        field("mgmtClass", mgmtClass);
        field("owner", owner);
        field("versIdHi", "versIdLo", versId);
        field("restoreOrder", restoreOrder);
        field("mediaClass", mediaClass);
        field("objState", objState);
        field("insDate", insDate);
        field("expDate", expDate);
        field("backupDate", backupDate);
        field("defunct", defunct);
        field("objInfo", objInfo);
        field("fileSizeHi", "fileSizeLo", fileSize);
        field("inexstat", inexstat);
        field("createDate", createDate);
        field("lastAccessDate", lastAccessDate);
        field("lastModifiedDate", lastModifiedDate);
        field("groupType", groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        field("baseObjInfo", baseObjInfo);
        field("baseRestoreOrder", baseRestoreOrder);
        field("isGroupLeader", isGroupLeader);
        field("fsType", fsType);
        field("mcName", mcName);
        field("tocStatus", tocStatus);
        field("nlsMsgId", nlsMsgId);
        field("bVolMountPoint", bVolMountPoint);
        field("vssType", vssType);
        field("backupType", backupType);
        field("backupDest", backupDest);
        field("requestToken", requestToken);
        field("displayStr", displayStr);
        field("bSelected", bSelected);
        field("backupInfo", backupInfo);
        field("exposedName", exposedName);
        field("vmAppProtectType_V3", vmAppProtectType_V3);
        field("realFsName", realFsName);
        field("vmAppProtectType", vmAppProtectType);
        field("vmNumDisks", vmNumDisks);
        field("dbFilePath", dbFilePath);
        field("dbLogPath", dbLogPath);
    }
};

struct DiVSSQryComponents : Verb<0x1A400, 18> {
    std::uint16_t verbVersion = 1, type = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 18);
        field("type", type);
    }
};

struct DiVSSQryComponentsResp : Verb<0x1A500, 45> {
    std::uint16_t verbVersion = 1;
    std::uint8_t usage = 0;
    Text<VF_WIDE> writerName, componentName, componentCaption, componentLogicalPath, componentFullPath;
    std::uint8_t isWriter = 0, isSelectable = 0;
    Text<VF_WIDE> request;
    std::uint8_t level = 0, isDisplayable = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 45);
        field("usage", usage);
        field("writerName", writerName);
        field("componentName", componentName);
        field("componentCaption", componentCaption);
        field("componentLogicalPath", componentLogicalPath);
        field("componentFullPath", componentFullPath);
        field("isWriter", isWriter);
        field("isSelectable", isSelectable);
        field("request", request);
        field("level", level);
        field("isDisplayable", isDisplayable);
    }
};

struct DiVSSQryManagedCapacity : Verb<0x1A800, 30> {
    std::uint16_t verbVersion = 2, type = 0;
    Text<VF_WIDE> alternateNodeName, capacityInfoDir, entityName;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 30);
        field("type", type);
        field("alternateNodeName", alternateNodeName);
        field("capacityInfoDir", capacityInfoDir);
        field("entityName", entityName);
    }
};

struct DiVSSQryManagedCapacityResp : Verb<0x1A900, 28> {
    std::uint16_t verbVersion = 1;
    Text<VF_WIDE> volumeName;
    std::uint64_t volCapacity = 0;

    void fields(auto&& field) {
        field("verbVersion", verbVersion);
        field.dataOffset("dataOffset", 28);
        field("volumeName", volumeName);
        field("volCapacityHi", "volCapacityLo", volCapacity);
    }
};

}  // namespace zar::verb
