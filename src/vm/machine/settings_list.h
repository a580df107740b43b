// Every setting of a machine once: its element in the descriptor and its place in the host's objects. Writing
// and reading descriptors go through these lists.
//
//     eachSetting(*options.settings.tools, [&](std::string_view element, auto member) { … });
#pragma once

#include <string_view>
#include <type_traits>

#include "vm/machine/device_options.h"
#include "vm/model/host_objects.h"

namespace zar {

// Groups of settings, as the engine calls them.
using visdkHostCpuIdInfo = host::HostCpuIdInfo;
using visdkLatencySensitivity = host::LatencySensitivity;
using visdkResourceAllocationInfo = host::ResourceAllocationInfo;
using visdkScheduledHardwareUpgradeInfo = host::ScheduledHardwareUpgradeInfo;
using visdkToolsConfigInfo = host::ToolsConfigInfo;
using visdkVirtualMachineBootOptions = host::VirtualMachineBootOptions;
using visdkVirtualMachineDefaultPowerOpInfo = host::VirtualMachineDefaultPowerOpInfo;
using visdkVirtualMachineFlagInfo = host::VirtualMachineFlagInfo;

// The first parameter only picks the overload and is never read, so any object of the group will
// do. Each call hands visit an element's name and a pointer to a member; the types of these
// pointers differ between entries, so visit has to be generic, like a lambda with auto. Since auto
// makes this a template, it can be defined in a header that many files include.
void eachSetting(const visdkCustomAttribute&, auto&& visit) {
    using Group = visdkCustomAttribute;
    // The calls are made in the order of the list, so a visitor that writes as it goes puts the
    // elements out in this order.
    visit("krv:ManagedObjectType", &Group::managedObjectType);
    visit("krv:Name", &Group::name);
    visit("krv:Type", &Group::type);
    visit("krv:Value", &Group::value);
}

void eachSetting(const visdkHostCpuIdInfo&, auto&& visit) {
    using Group = visdkHostCpuIdInfo;
    visit("krv:Level", &Group::level);
    visit("krv:Vendor", &Group::vendor);
    visit("krv:Eax", &Group::eax);
    visit("krv:Ebx", &Group::ebx);
    visit("krv:Ecx", &Group::ecx);
    visit("krv:Edx", &Group::edx);
}

// Two of the entries belong to another object, so a visitor can't apply every member pointer to
// the group itself: holderOf gives it the object that fits the pointer.
void eachSetting(const visdkResourceAllocationInfo&, auto&& visit) {
    using Group = visdkResourceAllocationInfo;
    visit("krv:Reservation", &Group::reservation);
    visit("krv:ExpandableReservation", &Group::expandableReservation);
    visit("krv:Limit", &Group::limit);
    // Points into SharesInfo, not into Group. holderOf sees that from the pointer's class and goes
    // through group.shares, so this value and the next one lie in the same object, which may be
    // absent.
    visit("krv:SharesNum", &host::SharesInfo::shares);
    visit("krv:SharesLevel", &host::SharesInfo::level);
    // The small first letter is part of the element's name. XML tells upper and lower case apart,
    // so evening it out would make another element of it.
    visit("krv:overheadLimit", &Group::overheadLimit);
}

// The compiler checks that each member named here exists, but not that every member of the group
// is named: a setting left out is simply not visited.
void eachSetting(const visdkVirtualMachineFlagInfo&, auto&& visit) {
    using Group = visdkVirtualMachineFlagInfo;
    visit("krv:DisableAcceleration", &Group::disableAcceleration);
    visit("krv:DiskUuidEnabled", &Group::diskUuidEnabled);
    visit("krv:EnableLogging", &Group::enableLogging);
    visit("krv:RecordReplayEnabled", &Group::recordReplayEnabled);
    visit("krv:RunWithDebugInfo", &Group::runWithDebugInfo);
    visit("krv:SnapshotDisabled", &Group::snapshotDisabled);
    visit("krv:SnapshotLocked", &Group::snapshotLocked);
    visit("krv:UseToe", &Group::useToe);
    visit("krv:HtSharing", &Group::htSharing);
    visit("krv:MonitorType", &Group::monitorType);
    visit("krv:SnapshotPowerOffBehavior", &Group::snapshotPowerOffBehavior);
    visit("krv:VirtualExecUsage", &Group::virtualExecUsage);
    visit("krv:VirtualMmuUsage", &Group::virtualMmuUsage);
}

void eachSetting(const visdkVirtualMachineDefaultPowerOpInfo&, auto&& visit) {
    using Group = visdkVirtualMachineDefaultPowerOpInfo;
    visit("krv:PowerOffType", &Group::powerOffType);
    visit("krv:SuspendType", &Group::suspendType);
    visit("krv:ResetType", &Group::resetType);
    visit("krv:DefaultPowerOffType", &Group::defaultPowerOffType);
    visit("krv:DefaultSuspendType", &Group::defaultSuspendType);
    visit("krv:DefaultResetType", &Group::defaultResetType);
    visit("krv:StandbyAction", &Group::standbyAction);
}

void eachSetting(const visdkToolsConfigInfo&, auto&& visit) {
    using Group = visdkToolsConfigInfo;
    visit("krv:ToolsVersion", &Group::toolsVersion);
    visit("krv:AfterPowerOn", &Group::afterPowerOn);
    visit("krv:AfterResume", &Group::afterResume);
    visit("krv:BeforeGuestStandby", &Group::beforeGuestStandby);
    visit("krv:BeforeGuestShutdown", &Group::beforeGuestShutdown);
    visit("krv:BeforeGuestReboot", &Group::beforeGuestReboot);
    visit("krv:ToolsUpgradePolicy", &Group::toolsUpgradePolicy);
    visit("krv:PendingCustomization", &Group::pendingCustomization);
    visit("krv:SyncTimeWithHost", &Group::syncTimeWithHost);
}

void eachSetting(const visdkScheduledHardwareUpgradeInfo&, auto&& visit) {
    using Group = visdkScheduledHardwareUpgradeInfo;
    // The element's name is shorter than the member's, so neither can be worked out from the
    // other, and both have to be given.
    visit("back:upgradeStatus", &Group::scheduledHardwareUpgradeStatus);
    visit("back:upgradePolicy", &Group::upgradePolicy);
    visit("back:versionKey", &Group::versionKey);
}

void eachSetting(const visdkLatencySensitivity&, auto&& visit) {
    using Group = visdkLatencySensitivity;
    visit("back:latencySensLevel", &Group::level);
    visit("back:latencySensSens", &Group::sensitivity);
}

void eachSetting(const visdkVirtualMachineBootOptions&, auto&& visit) {
    using Group = visdkVirtualMachineBootOptions;
    visit("back:bootDelay", &Group::bootDelay);
    visit("back:enterBIOSSetup", &Group::enterBIOSSetup);
    visit("back:bootRetryEnabled", &Group::bootRetryEnabled);
    visit("back:bootRetryDelay", &Group::bootRetryDelay);
    visit("back:networkBootProtocol", &Group::networkBootProtocol);
}

// Of the machine itself.
void eachSetting(const host::VirtualMachineConfigSpec&, auto&& visit) {
    using Order = host::VirtualMachineConfigSpec;
    // These members stand directly in the machine's own object. The groups above have their own
    // overloads and are not reached from here, so a visitor has to be run on each of them as well.
    visit("krv:NpivWorldWideNameType", &Order::npivWorldWideNameType);
    visit("krv:NpivDesiredNodeWwns", &Order::npivDesiredNodeWwns);
    visit("krv:NpivDesiredPortWwns", &Order::npivDesiredPortWwns);
    visit("krv:NpivTemporaryDisabled", &Order::npivTemporaryDisabled);
    visit("krv:NpivOnNonRdmDisks", &Order::npivOnNonRdmDisks);
    visit("krv:AlternateGuestName", &Order::alternateGuestName);
    visit("krv:NumCoresPerSocket", &Order::numCoresPerSocket);
    visit("krv:MemoryHotAddEnabled", &Order::memoryHotAddEnabled);
    visit("krv:CpuHotAddEnabled", &Order::cpuHotAddEnabled);
    visit("krv:CpuHotRemoveEnabled", &Order::cpuHotRemoveEnabled);
    visit("krv:VirtualCH7MPresent", &Order::virtualCH7MPresent);
    visit("krv:VirtualSMCPresent", &Order::virtualSMCPresent);
    visit("krv:SwapPlacement", &Order::swapPlacement);
    visit("krv:MaxMksConnections", &Order::maxMksConnections);
    visit("krv:GuestAutoLockEnabled", &Order::guestAutoLockEnabled);
    visit("krv:MemoryReservationLockedToMax", &Order::memoryReservationLockedToMax);
    visit("krv:NestedHVEnabled", &Order::nestedHVEnabled);
    visit("krv:vPMCEnabled", &Order::vPMCEnabled);
    visit("krv:Firmware", &Order::firmware);
    visit("krv:NpivNodeWorldWideName", &Order::npivNodeWorldWideName);
    visit("krv:NpivPortWorldWideName", &Order::npivPortWorldWideName);
    visit("krv:MessageBusTunnelEnabled", &Order::messageBusTunnelEnabled);
}

// The object that a setting stands in; null when there is none. With a store it is made.
template <class Part, class Value>
auto* holderOf(auto& group, Value Part::*, host::ObjectStore* store = nullptr) {
    // Part is the class of the member pointer: SharesInfo for &SharesInfo::level, the group for
    // &Group::limit. It has to be if constexpr, because then only the chosen branch is compiled: a
    // group without shares would not compile in the first one, and the two branches return
    // different pointer types, which one auto can't cover.
    if constexpr (std::is_same_v<Part, host::SharesInfo>) {
        // With a store, the first of the two shares entries makes the object and the second finds
        // it there, so both values land in the same one.
        if (!group.shares && store) group.shares = store->make<Part>();
        return group.shares;
    } else {
        // Never null, and store is not used: the group is there already.
        return &group;
    }
}

}  // namespace zar
