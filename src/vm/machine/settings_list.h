// Every setting of a machine once: its element in the descriptor, where we keep it, and what it is called in
// the host's objects. Reading the host, writing and reading descriptors and the order for a new machine all go
// through these lists.
//
//     eachSetting(options.tools, [&](std::string_view element, auto& ours, auto theirs) { … });
//
// `theirs` is a member of the host's object.
#pragma once

#include <concepts>
#include <string_view>
#include <type_traits>

#include "vm/machine/device_options.h"
#include "vm/model/host_objects.h"

namespace zar {

template <class Given, class Record>
concept SettingsOf = std::same_as<std::remove_const_t<Given>, Record>;

template <SettingsOf<visdkCustomAttribute> Record>
void eachSetting(Record& ours, auto&& visit) {
    visit("krv:ManagedObjectType", ours.managedObjectType);
    visit("krv:Name", ours.name);
    visit("krv:Type", ours.type);
    visit("krv:Value", ours.value);
}

template <SettingsOf<visdkHostCpuIdInfo> Record>
void eachSetting(Record& ours, auto&& visit) {
    using Theirs = host::HostCpuIdInfo;
    visit("krv:Level", ours.level, &Theirs::level);
    visit("krv:Vendor", ours.vendor, &Theirs::vendor);
    visit("krv:Eax", ours.eax, &Theirs::eax);
    visit("krv:Ebx", ours.ebx, &Theirs::ebx);
    visit("krv:Ecx", ours.ecx, &Theirs::ecx);
    visit("krv:Edx", ours.edx, &Theirs::edx);
}

template <SettingsOf<visdkResourceAllocationInfo> Record>
void eachSetting(Record& ours, auto&& visit) {
    using Theirs = host::ResourceAllocationInfo;
    visit("krv:Reservation", ours.reservation, &Theirs::reservation);
    visit("krv:ExpandableReservation", ours.expandableReservation, &Theirs::expandableReservation);
    visit("krv:Limit", ours.limit, &Theirs::limit);
    visit("krv:SharesNum", ours.sharesNum, &host::SharesInfo::shares);
    visit("krv:SharesLevel", ours.sharesLevel, &host::SharesInfo::level);
    visit("krv:overheadLimit", ours.overheadLimit, &Theirs::overheadLimit);
}

template <SettingsOf<visdkVirtualMachineFlagInfo> Record>
void eachSetting(Record& ours, auto&& visit) {
    using Theirs = host::VirtualMachineFlagInfo;
    visit("krv:DisableAcceleration", ours.disableAcceleration, &Theirs::disableAcceleration);
    visit("krv:DiskUuidEnabled", ours.diskUuidEnabled, &Theirs::diskUuidEnabled);
    visit("krv:EnableLogging", ours.enableLogging, &Theirs::enableLogging);
    visit("krv:RecordReplayEnabled", ours.recordReplayEnabled, &Theirs::recordReplayEnabled);
    visit("krv:RunWithDebugInfo", ours.runWithDebugInfo, &Theirs::runWithDebugInfo);
    visit("krv:SnapshotDisabled", ours.snapshotDisabled, &Theirs::snapshotDisabled);
    visit("krv:SnapshotLocked", ours.snapshotLocked, &Theirs::snapshotLocked);
    visit("krv:UseToe", ours.useToe, &Theirs::useToe);
    visit("krv:HtSharing", ours.htSharing, &Theirs::htSharing);
    visit("krv:MonitorType", ours.monitorType, &Theirs::monitorType);
    visit("krv:SnapshotPowerOffBehavior", ours.snapshotPowerOffBehavior, &Theirs::snapshotPowerOffBehavior);
    visit("krv:VirtualExecUsage", ours.virtualExecUsage, &Theirs::virtualExecUsage);
    visit("krv:VirtualMmuUsage", ours.virtualMmuUsage, &Theirs::virtualMmuUsage);
}

template <SettingsOf<visdkVirtualMachineDefaultPowerOpInfo> Record>
void eachSetting(Record& ours, auto&& visit) {
    using Theirs = host::VirtualMachineDefaultPowerOpInfo;
    visit("krv:PowerOffType", ours.powerOffType, &Theirs::powerOffType);
    visit("krv:SuspendType", ours.suspendType, &Theirs::suspendType);
    visit("krv:ResetType", ours.resetType, &Theirs::resetType);
    visit("krv:DefaultPowerOffType", ours.defaultPowerOffType, &Theirs::defaultPowerOffType);
    visit("krv:DefaultSuspendType", ours.defaultSuspendType, &Theirs::defaultSuspendType);
    visit("krv:DefaultResetType", ours.defaultResetType, &Theirs::defaultResetType);
    visit("krv:StandbyAction", ours.standbyAction, &Theirs::standbyAction);
}

template <SettingsOf<visdkToolsConfigInfo> Record>
void eachSetting(Record& ours, auto&& visit) {
    using Theirs = host::ToolsConfigInfo;
    visit("krv:ToolsVersion", ours.toolsVersion, &Theirs::toolsVersion);
    visit("krv:AfterPowerOn", ours.afterPowerOn, &Theirs::afterPowerOn);
    visit("krv:AfterResume", ours.afterResume, &Theirs::afterResume);
    visit("krv:BeforeGuestStandby", ours.beforeGuestStandby, &Theirs::beforeGuestStandby);
    visit("krv:BeforeGuestShutdown", ours.beforeGuestShutdown, &Theirs::beforeGuestShutdown);
    visit("krv:BeforeGuestReboot", ours.beforeGuestReboot, &Theirs::beforeGuestReboot);
    visit("krv:ToolsUpgradePolicy", ours.toolsUpgradePolicy, &Theirs::toolsUpgradePolicy);
    visit("krv:PendingCustomization", ours.pendingCustomization, &Theirs::pendingCustomization);
    visit("krv:SyncTimeWithHost", ours.syncTimeWithHost, &Theirs::syncTimeWithHost);
}

template <SettingsOf<visdkScheduledHardwareUpgradeInfo> Record>
void eachSetting(Record& ours, auto&& visit) {
    using Theirs = host::ScheduledHardwareUpgradeInfo;
    visit("back:upgradeStatus", ours.scheduledHardwareUpgradeStatus, &Theirs::scheduledHardwareUpgradeStatus);
    visit("back:upgradePolicy", ours.upgradePolicy, &Theirs::upgradePolicy);
    visit("back:versionKey", ours.versionKey, &Theirs::versionKey);
}

template <SettingsOf<visdkLatencySensitivity> Record>
void eachSetting(Record& ours, auto&& visit) {
    using Theirs = host::LatencySensitivity;
    visit("back:latencySensLevel", ours.level, &Theirs::level);
    visit("back:latencySensSens", ours.sensitivity, &Theirs::sensitivity);
}

template <SettingsOf<visdkVirtualMachineBootOptions> Record>
void eachSetting(Record& ours, auto&& visit) {
    using Theirs = host::VirtualMachineBootOptions;
    visit("back:bootDelay", ours.bootDelay, &Theirs::bootDelay);
    visit("back:enterBIOSSetup", ours.enterBIOSSetup, &Theirs::enterBIOSSetup);
    visit("back:bootRetryEnabled", ours.bootRetryEnabled, &Theirs::bootRetryEnabled);
    visit("back:bootRetryDelay", ours.bootRetryDelay, &Theirs::bootRetryDelay);
    visit("back:networkBootProtocol", ours.networkBootProtocol, &Theirs::networkBootProtocol);
}

// `Theirs` is the machine's configuration, or the order for a new one; `Hardware` is the object with what
// stands apart from the former.
template <class Theirs, class Hardware, SettingsOf<visdkVmDeviceOptions> Record>
void eachSetting(Record& ours, auto&& visit) {
    visit("krv:NpivWorldWideNameType", ours.npivWorldWideNameType, &Theirs::npivWorldWideNameType);
    visit("krv:NpivDesiredNodeWwns", ours.npivDesiredNodeWwns, &Theirs::npivDesiredNodeWwns);
    visit("krv:NpivDesiredPortWwns", ours.npivDesiredPortWwns, &Theirs::npivDesiredPortWwns);
    visit("krv:NpivTemporaryDisabled", ours.npivTemporaryDisabled, &Theirs::npivTemporaryDisabled);
    visit("krv:NpivOnNonRdmDisks", ours.npivOnNonRdmDisks, &Theirs::npivOnNonRdmDisks);
    visit("krv:AlternateGuestName", ours.alternateGuestName, &Theirs::alternateGuestName);
    visit("krv:NumCoresPerSocket", ours.numCoresPerSocket, &Hardware::numCoresPerSocket);
    visit("krv:MemoryHotAddEnabled", ours.memoryHotAddEnabled, &Theirs::memoryHotAddEnabled);
    visit("krv:CpuHotAddEnabled", ours.cpuHotAddEnabled, &Theirs::cpuHotAddEnabled);
    visit("krv:CpuHotRemoveEnabled", ours.cpuHotRemoveEnabled, &Theirs::cpuHotRemoveEnabled);
    visit("krv:VirtualCH7MPresent", ours.virtualCH7MPresent, &Hardware::virtualICH7MPresent);
    visit("krv:VirtualSMCPresent", ours.virtualSMCPresent, &Hardware::virtualSMCPresent);
    visit("krv:SwapPlacement", ours.swapPlacement, &Theirs::swapPlacement);
    visit("krv:MaxMksConnections", ours.maxMksConnections, &Theirs::maxMksConnections);
    visit("krv:GuestAutoLockEnabled", ours.guestAutoLockEnabled, &Theirs::guestAutoLockEnabled);
    visit("krv:MemoryReservationLockedToMax", ours.memoryReservationLockedToMax,
          &Theirs::memoryReservationLockedToMax);
    visit("krv:NestedHVEnabled", ours.nestedHVEnabled, &Theirs::nestedHVEnabled);
    visit("krv:vPMCEnabled", ours.vPMCEnabled, &Theirs::vPMCEnabled);
    visit("krv:Firmware", ours.firmware, &Theirs::firmware);
    visit("krv:NpivNodeWorldWideName", ours.npivNodeWorldWideName, &Theirs::npivNodeWorldWideName);
    visit("krv:NpivPortWorldWideName", ours.npivPortWorldWideName, &Theirs::npivPortWorldWideName);
    visit("krv:MessageBusTunnelEnabled", ours.messageBusTunnelEnabled, &Theirs::messageBusTunnelEnabled);
}

}  // namespace zar
