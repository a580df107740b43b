// What the host notes among a machine's extra settings, beside what the machine itself has there.
#pragma once

#include <algorithm>
#include <vector>

#include "vm/model/host_objects.h"

namespace zar::host {

inline constexpr const char* startsWithComputer = "libvirt.autostart";
// What another machine said of a disk, which this one gets as it is.
inline constexpr const char* keptDisk = "libvirt.disk";
// Somebody else may have made its backup: what that says of this computer counts for nothing.
inline constexpr const char* isOfStranger = "libvirt.stranger";

inline bool isNoted(const std::vector<OptionValue*>& settings, const char* note) {
    return std::ranges::any_of(settings, [&](const OptionValue* setting) { return setting->key == note; });
}

}  // namespace zar::host
