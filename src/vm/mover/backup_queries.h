// Which backups of a machine the server has.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "vm/mover/data_mover.h"

namespace zar {

class SessionObject;

struct VmBackupQuery {
    const VmObjectName& name;  // may hold wildcards
    std::uint8_t objState = 1;
    dsDate dateLimit = {};          // only the newest that is not later
    std::uint64_t groupLeader = 0;  // its members, of whatever date
};
// Appends what matches; nothing after a failure. Without `api` the session opens one for this question.
Rc vmVddkQueryVM(const std::shared_ptr<SessionObject>& session, const VmBackupQuery& query,
                 std::vector<vmQueryEntry>& found, vmAPISendData* api);

// The leaders of one machine's backups, full and periodic incremental, in the order of time: what an
// incremental one has replaced is marked as inactive.
struct VmBackupsOf {
    std::u16string_view fs, vmName;
    std::uint8_t objState = 1;  // 1 the last backup, 2 all but that, 255 all
    dsDate dateLimit = {};
    bool skipIncr = false;
};
Rc vmVddkQueryBackups(vmAPISendData& api, const VmBackupsOf& query, std::vector<vmQueryEntry>& found);
// The file spaces of all machines that have some.
Rc vmVddkQueryMachines(vmAPISendData& api, std::vector<vmQueryEntry>& found);

// A session for many questions. With `reuse` one that is there stays.
struct VmQueryAs {
    std::u16string_view asNode = {}, fromNode = {}, fromOwner = {};
};
Rc vmVddkQueryVMInit(const std::shared_ptr<SessionObject>& session, std::unique_ptr<vmAPISendData>& api,
                     bool reuse = false, const VmQueryAs& as = {});
Rc vmVddkQueryVMTerm(std::unique_ptr<vmAPISendData> api);

// "20261224183000"; zero for another text.
dsDate vmReadTimeStamp(std::u16string_view text);
// The time in the information of a machine's backup.
dsDate vmBackupTime(const vmQueryEntry& entry);
// For sorting: whether the first is the earlier one. Their numbers tell it: clocks go back.
bool vmCompareBackupsByTime(const vmQueryEntry& a, const vmQueryEntry& b);

}  // namespace zar
