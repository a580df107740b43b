// What clients ask each other about virtual machines.
#pragma once

#include <cstddef>
#include <cstdint>

#include "wire/fields.h"

namespace zar::verb {

struct DiQueryVMInfo : VersionedVerb<0x1DE10, 19> {
    std::uint8_t dmVerify = 0, iscsi = 0, isHyperV = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, dmVerify, iscsi, isHyperV);
    }
};

struct DiQueryVMInfoResp : VersionedVerb<0x1DE20, 150> {
    Text<VF_WIDE> vmName, vmDisplayName, vmHostName, vmHostServer, vmID, status;
    std::uint8_t changeTracking = 0;
    Text<VF_WIDE> ipAddress, datacenter, guestFolder, guestFullName, altGuestName;
    std::uint8_t connectionState = 0;
    Text<VF_WIDE> vmToolState;
    std::uint32_t connectionHostVersion = 0, actualHostVersion = 0;
    Text<VF_WIDE> errorMessage;
    std::uint32_t toolsVersion = 0;
    Text<VF_WIDE> errorLogLocationWin, errorLogLocationLnx, dmComputerNameWin, dmComputerNameLnx,
        dmPlatformWin, dmPlatformLnx, dmverifyStatusLnx, dmverifyMessageLnx;
    std::uint32_t dmverifyRClnx = 0;
    Text<VF_WIDE> iscsiInitiatorNameWin, iscsiStatusWin;
    std::uint32_t iscsiRCWin = 0;
    Text<VF_WIDE> iscsiInitiatorNameLnx, iscsiStatusLnx;
    std::uint32_t iscsiRCLnx = 0, hypervRC = 0, hypervRCFallback = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, vmName, vmDisplayName, vmHostName, vmHostServer, vmID, status, changeTracking,
                 ipAddress, datacenter, guestFolder, guestFullName, altGuestName, connectionState,
                 vmToolState, connectionHostVersion, actualHostVersion, errorMessage, toolsVersion,
                 errorLogLocationWin, errorLogLocationLnx, dmComputerNameWin, dmComputerNameLnx,
                 dmPlatformWin, dmPlatformLnx, dmverifyStatusLnx, dmverifyMessageLnx, dmverifyRClnx,
                 iscsiInitiatorNameWin, iscsiStatusWin, iscsiRCWin, iscsiInitiatorNameLnx, iscsiStatusLnx,
                 iscsiRCLnx, hypervRC, hypervRCFallback);
    }
};

struct DiQueryVappInfo : VersionedVerb<0x1DF10, 17> {
    std::uint8_t dmVerify = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        field("dmVerify", dmVerify);
    }
};

struct DiQueryVappInfoResp : VersionedVerb<0x1DF20, 20> {
    Text<VF_WIDE> vappName;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        field("vappName", vappName);
    }
};

struct DiQueryVMInstantInfo : VersionedVerb<0x1DE70, 24> {
    Text<VF_WIDE> restoreType, vmName;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, restoreType, vmName);
    }
};

struct DiQueryVMInstantInfoResp : VersionedVerb<0x1DE80, 46> {
    Text<VF_WIDE> vmName, vmDisplayName, vmHostName, restoreType, restStartDate, vMotionTaskStatus;
    std::uint8_t powerstatus = 0, numberOfDisks = 0;
    Text<VF_WIDE> diskInfo;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, vmName, vmDisplayName, vmHostName, restoreType, restStartDate, vMotionTaskStatus,
                 powerstatus, numberOfDisks, diskInfo);
    }
};

struct DiQueryFileLevelRestore : VersionedVerb<0x1DF30, 28, 2> {
    Text<VF_WIDE> vmName, dataCenterNodeName;
    std::uint32_t uiMountID = 0;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, vmName, dataCenterNodeName, uiMountID);
    }
};

struct DiQueryFileLevelRestoreResp : VersionedVerb<0x1DF40, 90> {
    std::uint32_t uiMountID = 0;
    Text<VF_WIDE> dateStart, dateSnapShot, vmName, hostName, hostIP, exportParameter, mountTag, vmOsType;
    std::uint8_t numberOfMountPoints = 0;
    Text<VF_WIDE> mountPointInfo, mountUser, mountType, mountDatamoverHost, mountInitiatingHost,
        mountBrowserHost;
    std::uint64_t uiBackupID = 0;
    std::uint8_t isMultipleMountsAllowed = 0;
    Text<VF_WIDE> dcNodeName;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, uiMountID, dateStart, dateSnapShot, vmName, hostName, hostIP, exportParameter,
                 mountTag, vmOsType, numberOfMountPoints, mountPointInfo, mountUser, mountType,
                 mountDatamoverHost, mountInitiatingHost, mountBrowserHost, uiBackupID,
                 isMultipleMountsAllowed, dcNodeName);
    }
};

struct DiQueryFLRMountPointResp : VersionedVerb<0x1DF41, 38> {
    std::uint8_t mountPointNumber = 0;
    Text<VF_WIDE> mountPoint, status;
    std::uint8_t hasOriginalMountPoint = 0;
    Text<VF_WIDE> originalMountPoint, volumeLabel, fileSystemType;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        ZAR_EACH(field, mountPointNumber, mountPoint, status, hasOriginalMountPoint, originalMountPoint,
                 volumeLabel, fileSystemType);
    }
};

struct DiQueryGuestInfo : VersionedVerb<0x1DE30, 20> {
    Text<VF_WIDE> guestName;

    void fields(auto&& field) {
        VersionedVerb::fields(field);
        field("guestName", guestName);
    }
};

struct DiQueryGuestInfoResp : Verb<0x1DE40, 104> {
    std::uint16_t verbVersion = 1;
    std::uint8_t changeTracking = 0, connectionState = 0;
    std::uint32_t connectionHostVersion = 0, actualHostVersion = 0, toolsVersion = 0;
    Text<VF_WIDE> vmName, vmDisplayName, vmHostName, vmHostServer, vmID, status, ipAddress, datacenter,
        guestFolder, guestFullName, altGuestName, vmToolState, SQLversion, ExchangeVersion, errorMessage;

    void fields(auto&& field) {
        ZAR_EACH(field, verbVersion, changeTracking, connectionState, connectionHostVersion,
                 actualHostVersion, toolsVersion, vmName, vmDisplayName, vmHostName, vmHostServer, vmID,
                 status, ipAddress, datacenter, guestFolder, guestFullName, altGuestName, vmToolState,
                 SQLversion, ExchangeVersion, errorMessage);
    }
};

}  // namespace zar::verb
