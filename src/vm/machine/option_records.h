// Groups of a machine's settings. What a machine does not have is absent, on the way to the server and back.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace zar {

struct visdkCustomAttribute {
    std::optional<std::string> managedObjectType, name, type, value;

    bool operator==(const visdkCustomAttribute&) const = default;
};

// Which features of the processor a machine may see, for one level of its CPUID instruction.
struct visdkHostCpuIdInfo {
    std::optional<std::int32_t> level;
    std::optional<std::string> vendor, eax, ebx, ecx, edx;

    bool operator==(const visdkHostCpuIdInfo&) const = default;
};

struct visdkLatencySensitivity {
    std::int32_t level = 0, sensitivity = 0;

    bool operator==(const visdkLatencySensitivity&) const = default;
};

// Of memory or of processors.
struct visdkResourceAllocationInfo {
    std::optional<std::int64_t> reservation;
    std::optional<bool> expandableReservation;
    std::optional<std::int64_t> limit;  // -1: none
    std::optional<std::int32_t> sharesNum, sharesLevel;
    std::optional<std::int64_t> overheadLimit;

    bool operator==(const visdkResourceAllocationInfo&) const = default;
};

struct visdkScheduledHardwareUpgradeInfo {
    std::string scheduledHardwareUpgradeStatus, upgradePolicy, versionKey;

    bool operator==(const visdkScheduledHardwareUpgradeInfo&) const = default;
};

struct visdkToolsConfigInfo {
    std::optional<std::int32_t> toolsVersion;
    std::optional<bool> afterPowerOn, afterResume, beforeGuestStandby, beforeGuestShutdown, beforeGuestReboot;
    std::optional<std::string> toolsUpgradePolicy, pendingCustomization;
    std::optional<bool> syncTimeWithHost;

    bool operator==(const visdkToolsConfigInfo&) const = default;
};

struct visdkVirtualMachineDefaultPowerOpInfo {
    std::optional<std::string> powerOffType, suspendType, resetType, defaultPowerOffType, defaultSuspendType,
        defaultResetType, standbyAction;

    bool operator==(const visdkVirtualMachineDefaultPowerOpInfo&) const = default;
};

struct visdkVirtualMachineFlagInfo {
    std::optional<bool> disableAcceleration, diskUuidEnabled, enableLogging, recordReplayEnabled,
        runWithDebugInfo, snapshotDisabled, snapshotLocked, useToe;
    std::optional<std::string> htSharing, monitorType, snapshotPowerOffBehavior, virtualExecUsage,
        virtualMmuUsage;

    bool operator==(const visdkVirtualMachineFlagInfo&) const = default;
};

struct visdkVirtualMachineBootOptions {
    std::int64_t bootDelay = 0;  // milliseconds
    bool enterBIOSSetup = false, bootRetryEnabled = false;
    std::string networkBootProtocol;
    std::int64_t bootRetryDelay = 10000;
    // What it boots from, and the key of that device: "BootableDiskDevice", "2000". Floppies and CDs have
    // "nokey".
    std::vector<std::pair<std::string, std::string>> bootOrder;

    bool operator==(const visdkVirtualMachineBootOptions&) const = default;
};

}  // namespace zar
