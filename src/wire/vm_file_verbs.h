// Files of virtual machines, brought back through the client that has mounted their disks.
#pragma once

#include <cstddef>
#include <cstdint>

#include "base/text/ds_date.h"
#include "wire/fields.h"

namespace zar::verb {

struct IcVMFileLevelRestore : VersionedVerb<0x1C100, 72> {
    static constexpr std::uint8_t verifyDataMover = 20;  // of the actions

    std::uint8_t actionType = 0, numberOfTargets = 0;
    Text<VF_WIDE> targetPortal, targetNameList, targetStatusList;
    std::uint8_t numberOfDevices = 0;
    Text<VF_WIDE> mountPathPrefix, deviceNameList, deviceTypeList;
    std::uint8_t numberOfVolumes = 0;
    Text<VF_WIDE> mountNameList, mountStatusList, exportParameter, exportDir, vmHost, vmUserName;
    SecretText<VF_WIDE> vmUserPwd;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, actionType, numberOfTargets, targetPortal, targetNameList, targetStatusList,
                 numberOfDevices, mountPathPrefix, deviceNameList, deviceTypeList, numberOfVolumes,
                 mountNameList, mountStatusList, exportParameter, exportDir, vmHost, vmUserName, vmUserPwd);
    }
};

struct IcVMFileLevelRestoreResp : VersionedVerb<0x1C200, 100> {
    std::uint8_t actionType = 0;
    Text<VF_WIDE> iSCSIinitiatorName, iSCSIserviceStatus, platformName, computerName, errorLogLocation;
    std::uint8_t numberOfTargets = 0;
    Text<VF_WIDE> targetNameList, targetStatusList, targetErrorList;
    std::uint8_t numberOfDevices = 0;
    Text<VF_WIDE> deviceNameList, deviceTypeList;
    std::uint8_t numberOfVolumes = 0;
    Text<VF_WIDE> mountPathPrefix, mountNameList, origMountPointList, mountStatusList, mountErrorList,
        exportParameter;
    std::uint16_t exportRC = 0, agentRC = 0;
    Text<VF_WIDE> agentInfoMsg, agentErrMsg, vmAuthStatus;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, actionType, iSCSIinitiatorName, iSCSIserviceStatus, platformName, computerName,
                 errorLogLocation, numberOfTargets, targetNameList, targetStatusList, targetErrorList,
                 numberOfDevices, deviceNameList, deviceTypeList, numberOfVolumes, mountPathPrefix,
                 mountNameList, origMountPointList, mountStatusList, mountErrorList, exportParameter,
                 exportRC, agentRC, agentInfoMsg, agentErrMsg, vmAuthStatus);
    }
};

struct DiFLRGetDirEntries : VersionedVerb<0x1DF70, 52> {
    Text<VF_WIDE> fs, hl, ll, userName;
    SecretBytes password;
    std::uint32_t mountID = 0;
    Text<VF_WIDE> etcPath, vmHostName, searchPattern;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, fs, hl, ll, userName, password, mountID, etcPath, vmHostName, searchPattern);
    }
};

struct DiFLRGetDirEntriesResp : VersionedVerb<0x1DF80, 73> {
    std::uint16_t agentRC = 0;
    Text<VF_WIDE> agentInfoMsg, agentErrMsg, name;
    std::uint8_t isDir = 0, canAccess = 0;
    std::uint64_t fileSize = 0;
    dsDate createDate, lastAccessDate, lastModifiedDate;
    Text<VF_WIDE> fileAccessString, fileUser, fileGroup;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, agentRC, agentInfoMsg, agentErrMsg, name, isDir, canAccess);
        field("fileSizeHi", "fileSizeLo", fileSize);
        ZAR_EACH(field, createDate, lastAccessDate, lastModifiedDate, fileAccessString, fileUser, fileGroup);
    }
};

struct DiFLRRestoreFile : VersionedVerb<0x1DF90, 47> {
    std::uint32_t mountID = 0;
    Text<VF_WIDE> vmHost, userName;
    SecretText<VF_WIDE> password;
    std::uint8_t finished = 0;
    Text<VF_WIDE> sourceFile, targetFile, destFile;
    std::uint16_t resWriteMode = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, mountID, vmHost, userName, password, finished, sourceFile, targetFile, destFile,
                 resWriteMode);
    }
};

struct DiFLRRestoreFileResp : VersionedVerb<0x1DFA0, 28> {
    std::uint16_t agentRC = 0;
    Text<VF_WIDE> agentInfoMsg, agentErrMsg;
    std::uint16_t rc = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, agentRC, agentInfoMsg, agentErrMsg, rc);
    }
};

}  // namespace zar::verb
