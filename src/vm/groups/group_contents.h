// What the server has of machines that were backed up as one.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "vm/groups/machine_group.h"
#include "vm/mover/data_mover.h"
#include "vm/mover/vapp_info.h"
#include "vm/restore/backup_contents.h"

namespace zar {

struct GroupVersion {
    std::u16string fileSpace, name;
    dsDate date;
    std::uint64_t leader = 0;
    bool isLast = false;
    CVAppObjInfo info;
};
// Of one group, or of all without a name; the older ones first.
Rc vmQueryGroups(vmAPISendData& api, std::u16string_view name, std::vector<GroupVersion>& versions);

struct vmVAppVmRecord {
    std::u16string name, fileSpace;
    std::optional<dsDate> date;  // of its backup; none: it was not backed up then, or that is gone
};
struct vmVAppDescription {
    std::unique_ptr<MachineGroup> group;  // as it was
    std::vector<vmVAppVmRecord> machines;
};
// rc::groupIncomplete when the backup does not tell what the group was.
Rc vmVddkVerifyRestoreVApp(vmAPISendData& api, const GroupVersion& version, vmVAppDescription& description);

}  // namespace zar
