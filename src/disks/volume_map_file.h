// The volume map of a snapshot backup on storage systems: which snapshot stood for which volume, and
// which of its disks for which disk. A text file beside the backup.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"

namespace zar {

struct volMapEntry {
    std::u16string sourceVolume, targetVolume;
    struct Luns {
        std::u16string source, target;  // serial numbers
        friend bool operator==(const Luns&, const Luns&) = default;
    };
    std::vector<Luns> luns;
};

class WinMDCtlFile {
public:
    std::vector<volMapEntry> map;

    // Replaces the map. rc::notFound without the file, rc::notUsable for a damaged one: then there is no map.
    Rc ctlReadConfigFromFile(std::u16string_view file);
    // Adds the map to what the file has. rc::invalidParameter for a name that would not come back as it is.
    Rc ctlWriteConfigToFile(std::u16string_view file) const;

    const volMapEntry* find(std::u16string_view source, std::u16string_view target) const;
};

}  // namespace zar
