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
        ZAR_EACH(field, verbVersion, appType, qryType, qryObjectId, fileName, fileChkSum, svrName, usrName,
                 passwd, hwType, secSvrName, csInstallDir, javaHomeDir, csPortNum, csTimeOut, csCopyRate);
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
        ZAR_EACH(field, verbVersion, fileName, fileChkSum, numRawLV, numFS, fsBitMap, vmBitMap, appPath,
                 appLogPath);
        field.later("appFsList", appFsList);
        ZAR_EACH(field, agentRC, agentReason, sqlCode, sqlState, sqlMessage);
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
        ZAR_EACH(field, verbVersion, fileName, fileChkSum, isLogOverLap, isAppOverLap, hwType, hwVersion,
                 multiPathVers, agentRC, hdwMessage);
    }
};

struct DiBackQry : VersionedVerb<0x11300, 113> {
    std::uint16_t confirms = 0;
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
        VersionedVerb::fields(field);
        ZAR_EACH(field, confirms, node, fs, fsID, objType, hl, ll, copyGroup, mgmtClass, owner, objState,
                 defunct, ordering, pitRestDate, codePage, tocSetToken, groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        ZAR_EACH(field, isWASGroupLeader, vssType, bIsNAS, backupType, backupDest, requestToken, fromDate,
                 toDate, isFromToSet, bIsFSCaseSensitive, bIsMacHfsFS, veBackupNode, vmFsQryHypervisorType);
    }
};

struct DiBackQryResp : VersionedVerb<0x11400, 230, 6> {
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
        VersionedVerb::fields(field);
        ZAR_EACH(field, node, fsName, fsID, type, hl, ll, copyGroup, mgmtClass, owner);
        field("versIdHi", "versIdLo", versId);
        ZAR_EACH(field, restoreOrder, mediaClass, objState, insDate, expDate, backupDate, defunct, objInfo);
        field("fileSizeHi", "fileSizeLo", fileSize);
        ZAR_EACH(field, inexstat, createDate, lastAccessDate, lastModifiedDate, groupType);
        field("groupObjIdHi", "groupObjIdLo", groupObjId);
        ZAR_EACH(field, baseObjInfo, baseRestoreOrder, isGroupLeader, fsType, mcName, tocStatus, nlsMsgId,
                 bVolMountPoint, vssType, backupType, backupDest, requestToken, displayStr, bSelected,
                 backupInfo, exposedName, vmAppProtectType_V3, realFsName, vmAppProtectType, vmNumDisks,
                 dbFilePath, dbLogPath);
    }
};

struct DiVSSQryComponents : VersionedVerb<0x1A400, 18> {
    std::uint16_t type = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        field("type", type);
    }
};

struct DiVSSQryComponentsResp : VersionedVerb<0x1A500, 45> {
    std::uint8_t usage = 0;
    Text<VF_WIDE> writerName, componentName, componentCaption, componentLogicalPath, componentFullPath;
    std::uint8_t isWriter = 0, isSelectable = 0;
    Text<VF_WIDE> request;
    std::uint8_t level = 0, isDisplayable = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, usage, writerName, componentName, componentCaption, componentLogicalPath,
                 componentFullPath, isWriter, isSelectable, request, level, isDisplayable);
    }
};

struct DiVSSQryManagedCapacity : VersionedVerb<0x1A800, 30, 2> {
    std::uint16_t type = 0;
    Text<VF_WIDE> alternateNodeName, capacityInfoDir, entityName;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, type, alternateNodeName, capacityInfoDir, entityName);
    }
};

struct DiVSSQryManagedCapacityResp : VersionedVerb<0x1A900, 28> {
    Text<VF_WIDE> volumeName;
    std::uint64_t volCapacity = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        field("volumeName", volumeName);
        field("volCapacityHi", "volCapacityLo", volCapacity);
    }
};

}  // namespace zar::verb
