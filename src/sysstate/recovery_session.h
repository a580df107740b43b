// What the system's own recovery of a machine reads while its volumes are made anew: which of them are
// restored from a backup, and whether the others are only formatted quickly.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

// A line of "krvvolmap.txt": a volume as the backup knew it, and what it is on the new machine.
//     C:|\\?\Volume{...}\|1
struct VolumeMapping {
    std::u16string original, now;
    bool isRestored = false;

    friend bool operator==(const VolumeMapping&, const VolumeMapping&) = default;
};

// rc::dbCannotOpen, or rc::invalidParameter at a line that is no such mapping: the list is empty then.
Rc LoadVolumeMapping(std::u16string_view file, std::vector<VolumeMapping>& list);

// A registry that can't be written has been told, and stops nobody.
void SetQuickFormatValue(bool isQuick);
void psSetRegRestoredVolumesValue(const std::vector<VolumeMapping>& list);

}  // namespace zar
