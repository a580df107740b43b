// What machines have of processors and memory, and what their host could give them.
#include <algorithm>
#include <utility>

#include "base/codes.h"
#include "base/text/format.h"
#include "system/codes.h"
#include "vm/described/codes.h"
#include "vm/described/hyperv_api.h"

namespace zar {
namespace {

// In megabytes, both ends included: 1 << 20 is 1048576. The two values also serve as replacements
// in ModifyMemoryIfNeeded, and since both are even, SetMemorySettingsOfGuest doesn't skip them.
constexpr std::uint64_t leastMemory = 32, mostMemory = 1 << 20;  // that hosts know as bounds

// 0 is no bound, which lets callers pass 0 for "leave it as it is".
bool isBound(std::uint64_t megabytes) {
    return megabytes >= leastMemory && megabytes <= mostMemory;
}
bool isWithin(const HyperVApi::Range& range, std::uint64_t amount) {
    return amount >= range.minimum && amount <= range.maximum;
}

}  // namespace

// Follows the association from the snapshot's settings, or without a snapshot from the machine's
// current ones, to the objects of the class and takes the first. Without a snapshot the record
// must have been read before, because WMISettingsPath comes from there.
Rc HyperVApi::settingsOfGuest(std::u16string_view className, const WMIVM& machine, ManagementRef& settings,
                              std::u16string_view snapshotPath) {
    std::vector<ManagementRef> found;
    const Rc rc =
        AssociationQuery(snapshotPath.empty() ? machine.WMISettingsPath : snapshotPath, {}, className, found);
    if (rc.failed()) return rc;
    // A query that succeeds may still find nothing. That has to be a failure here, since callers
    // dereference the settings as soon as they get success.
    if (found.empty()) return rc::notUsable;
    settings = found.front();
    return {};
}

Rc HyperVApi::GetCPUSettingsOfGuest(const WMIVM& machine, ManagementRef& settings,
                                    std::u16string_view snapshotPath) {
    return settingsOfGuest(u"Msvm_ProcessorSettingData", machine, settings, snapshotPath);
}

Rc HyperVApi::GetMemorySettingsOfGuest(const WMIVM& machine, ManagementRef& settings,
                                       std::u16string_view snapshotPath) {
    return settingsOfGuest(u"Msvm_MemorySettingData", machine, settings, snapshotPath);
}

// When the settings can't be had, count keeps the value that the caller gave it.
Rc HyperVApi::GetAmountOfvCPUOfGuest(const WMIVM& machine, std::uint64_t& count,
                                     std::u16string_view snapshotPath) {
    ManagementRef settings;
    const Rc rc = GetCPUSettingsOfGuest(machine, settings, snapshotPath);
    return rc.ok() ? WMIProperty::GetProperty(*settings, u"VirtualQuantity", count) : rc;
}

// All four properties are asked for even when one fails, so the record holds what could be read
// beside the failure. It is emptied first, so nothing from an earlier call remains.
Rc HyperVApi::GetAmountOfMemmoryOfGuest(const WMIVM& machine, Memory& memory,
                                        std::u16string_view snapshotPath) {
    memory = {};
    ManagementRef settings;
    if (const Rc rc = GetMemorySettingsOfGuest(machine, settings, snapshotPath); rc.failed()) return rc;
    std::uint16_t dynamic = 0;
    FirstFailure failure;
    failure.note(WMIProperty::GetProperty(*settings, u"DynamicMemoryEnabled", dynamic));
    failure.note(WMIProperty::GetProperty(*settings, u"Reservation", memory.minimum));
    failure.note(WMIProperty::GetProperty(*settings, u"Limit", memory.maximum));
    failure.note(WMIProperty::GetProperty(*settings, u"VirtualQuantity", memory.startup));
    memory.dynamic = dynamic;
    return failure.result();
}

// The way to the numbers is long: from the pool to its capabilities, from there to the references
// that define them, and from each reference to a setting whose VirtualQuantity is one end of the
// range or the step.
Rc HyperVApi::GetResourceMinMaxIncrement(Resource resource, Range& range) {
    range = {};
    std::vector<ManagementRef> pools, capabilities, limits;
    Rc rc =
        resource == Resource::processor
            ? EnumerateObjectsOfClass(u"Msvm_ProcessorPool", pools)
            : PerformQuery(
                  u"select * from Msvm_ResourcePool where ResourceSubType='Microsoft:Hyper-V:Memory'", pools);
    if (rc.failed() || pools.empty()) return rc;
    rc = AssociationQuery(pools.front()->path, u"Msvm_ElementCapabilities", u"Msvm_AllocationCapabilities",
                          capabilities);
    if (rc.failed()) return rc;
    if (capabilities.empty()) return rc::notUsable;
    // The result isn't looked at here: if the query fails and yields no limits, the loop is
    // skipped and this rc is returned.
    rc = ReferenceQuery(capabilities.front()->path, u"Msvm_SettingsDefineCapabilities", limits);
    for (const ManagementRef& limit : limits) {
        std::uint64_t* const values[] = {&range.minimum, &range.maximum, &range.increment};
        std::uint16_t which = 0;
        std::u16string path;
        ManagementRef setting;
        // ValueRange tells which number the setting holds: 1 the minimum, 2 the maximum, 3 the
        // increment, so 2 writes to values[1]. A reference with another value, or without one, is
        // passed over and leaves rc alone.
        if (WMIProperty::GetProperty(*limit, u"ValueRange", which).failed() || which < 1 || which > 3)
            continue;
        rc = WMIProperty::GetProperty(*limit, u"PartComponent", path);
        if (rc.ok()) rc = GetObject(path, setting);
        if (rc.ok()) rc = WMIProperty::GetProperty(*setting, u"VirtualQuantity", *values[which - 1]);
        // Going on would let the next limit overwrite rc and hide the failure.
        if (rc.failed()) break;
    }
    return rc;
}

// The selection is the index into names, so their order is part of the interface and must stay as
// the header numbers it.
Rc HyperVApi::GetDefaultValue(int selection, std::u16string& value) {
    constexpr std::u16string_view names[] = {u"DefaultExternalDataRoot", u"DefaultVirtualHardDiskPath",
                                             u"MinimumMacAddress",       u"MaximumMacAddress",
                                             u"MinimumWWPNAddress",      u"MaximumWWPNAddress",
                                             u"CurrentWWNNAddress",      u"PrimaryOwnerName",
                                             u"PrimaryOwnerContact",     u"BiosLockString"};
    // Ten names, so 0 to 9 are valid; a negative selection is caught before it is used as an
    // index.
    if (selection < 0 || selection >= static_cast<int>(std::size(names))) return rc::invalidParameter;
    std::vector<ManagementRef> settings;
    if (const Rc rc = EnumerateObjectsOfClass(u"Msvm_VirtualSystemManagementServiceSettingData", settings);
        rc.failed())
        return rc;
    if (settings.empty()) return rc::managedObjectMissing;
    return WMIProperty::GetProperty(*settings.front(), names[selection], value);
}

// The host takes a whole settings object, so the present one is fetched, changed in one property
// and handed back.
Rc HyperVApi::SetCPUSettingsOfGuest(const WMIVM& machine, std::uint64_t count) {
    ManagementRef settings;
    if (const Rc rc = GetCPUSettingsOfGuest(machine, settings); rc.failed()) return rc;
    if (const Rc rc = WMIProperty::PutProperty(*settings, u"VirtualQuantity", count); rc.failed()) return rc;
    // Both names are needed: the defaults of changeSettings are for the settings of the machine
    // itself, not for those of its resources.
    return changeSettings(settings, u"ModifyResourceSettings", u"ResourceSettings");
}

Rc HyperVApi::SetMemorySettingsOfGuest(const WMIVM& machine, std::uint64_t startup, std::uint64_t minimum,
                                       std::uint64_t maximum) {
    ManagementRef settings;
    if (const Rc rc = GetMemorySettingsOfGuest(machine, settings); rc.failed()) return rc;
    FirstFailure failure;
    failure.note(WMIProperty::PutProperty(*settings, u"VirtualQuantity", startup));
    // 1024 is written; 0, 513 and 16 are skipped, and the property keeps what was fetched. The
    // pairs turn both names into pointers, so that they have one type in spite of their different
    // lengths.
    for (const auto& [name, bound] : {std::pair(u"Reservation", minimum), std::pair(u"Limit", maximum)})
        if (bound % 2 == 0 && isBound(bound)) failure.note(WMIProperty::PutProperty(*settings, name, bound));
    // If one property could not be set, the host isn't asked at all, so it never gets half of the
    // change.
    return failure.result().ok() ? changeSettings(settings, u"ModifyResourceSettings", u"ResourceSettings")
                                 : failure.result();
}

Rc HyperVApi::ModifyCPUsIfNeeded(const WMIVM& machine, Fitted& processors) {
    Range range;
    if (GetAmountOfvCPUOfGuest(machine, processors.before).failed() ||
        GetResourceMinMaxIncrement(Resource::processor, range).failed())
        return rc::readFailed;
    processors.now = processors.before;
    if (isWithin(range, processors.before)) return {};
    // The minimum is taken whichever end was missed: where 1 to 8 are possible, 16 becomes 1. It
    // is noted before the host is asked, so after a failure it tells what was tried.
    processors.now = range.minimum;
    return SetCPUSettingsOfGuest(machine, processors.now);
}

Rc HyperVApi::ModifyMemoryIfNeeded(const WMIVM& machine, Fitted& memory) {
    Memory has;
    Range range;
    if (GetAmountOfMemmoryOfGuest(machine, has).failed() ||
        GetResourceMinMaxIncrement(Resource::memory, range).failed())
        return rc::readFailed;
    memory = {has.startup, has.startup};
    if (!isWithin(range, has.startup)) memory.now = range.minimum;
    // 0 means that the machine's own bound is usable and stays. A reservation of 0 is none, so 32
    // is written in its place.
    const std::uint64_t minimum = isBound(has.minimum) ? 0 : leastMemory,
                        maximum = isBound(has.maximum) ? 0 : mostMemory;
    // With dynamic memory the startup amount must not lie below the minimum that will hold after
    // the change, be it the new or the old one. With a startup of 512 and a minimum of 1024, 1024
    // is set.
    if (has.dynamic) memory.now = std::max(memory.now, minimum ? minimum : has.minimum);
    // The host is only asked to change something when the startup amount or one of the bounds
    // differs.
    if (memory.now == memory.before && !minimum && !maximum) return {};
    return SetMemorySettingsOfGuest(machine, memory.now, minimum, maximum);
}

}  // namespace zar
