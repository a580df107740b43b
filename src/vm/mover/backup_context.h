// What one backup of one machine works with, from its beginning to its end. The runs (vm/backup) make it
// and give it back; more that they alone need is among the extras.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/extras.h"
#include "base/rc.h"
#include "base/trace/trace_flags.h"
#include "object/file_spec.h"
#include "vm/mover/data_mover.h"
#include "vm/mover/object_info.h"
#include "vm/mover/server_groups.h"
#include "vm/mover/session_start.h"

namespace zar {

class SessionObject;

struct vmBackupData_t;

enum class VmOperation : std::uint8_t {
    full = 45,
    incr = 46,
    ifFull = 47,
    ifIncr = 48,
    hyperVIfFull = 53,
    hyperVIfIncr = 54,
};
constexpr bool isIncremental(VmOperation operation) {
    return operation == VmOperation::incr || operation == VmOperation::ifIncr;
}
constexpr bool isPeriodic(VmOperation operation) {
    return operation == VmOperation::full || operation == VmOperation::incr;
}
constexpr VmInfoBackupType infoTypeOf(VmOperation operation) {
    switch (operation) {
        case VmOperation::incr:
            return VmInfoBackupType::incr;
        case VmOperation::ifFull:
        case VmOperation::hyperVIfFull:
            return VmInfoBackupType::ifFull;
        case VmOperation::ifIncr:
        case VmOperation::hyperVIfIncr:
            return VmInfoBackupType::ifIncr;
        default:
            return VmInfoBackupType::full;
    }
}

// Counts of all objects that were sent.
struct VmFinalStats {
    std::uint64_t processed = 0, transferred = 0, lanFree = 0;
    bool dedupUsed = false;
    std::uint64_t dedupExamined = 0, afterDedup = 0, afterCompression = 0;
};

enum class VmMessageKind : std::uint8_t { information = 1, warning = 2, error = 3 };

// Who tells people of the backup, and knows the machine itself. These answers are those of a backup that
// nobody watches.
class VmBackupHost {
public:
    virtual ~VmBackupHost() = default;

    // A failure ends the backup.
    virtual Rc vmBackupPostMessage(VmMessageKind, const std::u16string&) { return {}; }
    virtual Rc objectBegins(const fileSpec_t&, std::uint64_t /*size*/) { return {}; }
    virtual Rc objectGoesOn(std::uint64_t /*bytes*/, double /*seconds*/) { return {}; }
    virtual Rc objectIsDone(const fileSpec_t&) { return {}; }

    // The descriptor from which the machine can be made anew.
    virtual Rc ovfPutConfiguration(std::vector<std::uint8_t>& document) = 0;
    // The variables of its firmware, as an object of their own; `size` 0: it has none.
    virtual Rc VmSendNvram(vmBackupData_t&, std::uint64_t& size) {
        size = 0;
        return {};
    }
};

struct vmBackupData_t {
    vmBackupData_t(std::shared_ptr<SessionObject> runs, VmBackupHost& host)
        : session(std::move(runs)), host(host) {
        api.reopensBy([this] { return reopen(api); });
    }
    // After its line was lost: `api`, or another one of this backup.
    Rc reopen(vmAPISendData& lost) {
        return VmRestartAPISession(lost, session, vmName,
                                   {.application = application(), .options = sessionOptions});
    }

    const std::shared_ptr<SessionObject> session;  // of the run, beside ours
    VmBackupHost& host;
    vmAPISendData api;
    std::u16string sessionOptions;  // of `api`, also when it is opened again
    VmBackupTurn turn;

    VmOperation operation = VmOperation::ifFull;
    std::u16string vmName, fsName;
    bool isHyperV = false;  // a machine in a folder
    bool takesOverName =
        false;  // -vmbackupupdateguid=yes: goes on with the backups of another one of this name
    std::u16string_view application() const { return isHyperV ? hyperVApplication : vmwareApplication; }

    // What is known of the machine, for the records that go with its objects.
    VmFsInfo machine;
    std::uint64_t machineSize = 0;  // bytes
    std::u16string displayName, ipAddress;
    bool toolsRunning = false, poweredOn = false;
    std::uint8_t snapshotType = 0;
    // Who has taken the snapshot and its copy: 0 for ourselves.
    std::uint8_t backupOrigin = 0, snapshotOrigin = 0;

    std::u16string dataMgmtClass, ctlMgmtClass;
    std::u16string groupMgmtClass;  // of the machines that it is backed up with
    VmLastBackup previous;
    VmSnapshotName snapshot;  // of this backup
    VmGroupIds full, incr;    // the second of a periodic incremental one
    std::uint64_t acmLeader = 0, jobLeader = 0;
    std::uint16_t nextHardDisk = 0;
    // Of a chain that is new; others go on as they began.
    std::uint32_t mblkNameLength = testFlag(TEST_VMBACKUP_LONG_MBLKNAME) ? 12 : 8;

    std::uint64_t snapshotLeader() const {
        return operation == VmOperation::incr ? incr.snapshot : full.snapshot;
    }
    std::uint64_t backupLeader() const { return operation == VmOperation::incr ? incr.leader : full.leader; }

    std::mutex statsMutex;
    VmFinalStats stats;
    bool losesChunkForTest = false;  // the next disk

    Extras extras;
};

}  // namespace zar
