// Marks the directory of a restored domain controller as a copy, in the registry on its disk. NTFS's own
// tools read and write that one file, so nothing is mounted.
#pragma once

#include "vm/restore/directory_repair.h"

namespace zar {

class RepairOnDisks final : public DirectoryRepair {
public:
    Rc PerformRegistryModification(const std::string& machine, const std::vector<std::string>& disks,
                                   std::u16string_view guest, std::u16string_view folder) override;
};

}  // namespace zar
