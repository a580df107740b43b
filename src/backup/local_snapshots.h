// Snapshots that stay on this machine as backups of their own, for who keeps them: src/versions/. With
// nobody in place no request can ask for one.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/rc.h"
#include "base/text/ds_date.h"
#include "disks/snapshot_volumes.h"
#include "object/file_spec.h"

namespace zar {

class SessionObject;

enum class BackupDest : std::uint8_t {
    none = 0,
    local = 1,
    server = 2,
    both = 3,
    virtualMachine = 4,  // in the backup of the machine that has it
};
constexpr bool isLocal(BackupDest destination) {
    return static_cast<std::uint8_t>(destination) & 1;
}

// Versions of a writer's component are its own, whatever else is kept of its folders.
struct ComponentVersion {
    std::u16string fsName;        // the file space of its groups
    std::uint64_t group = 0;      // that stands for them at the server
    std::uint16_t versions = 0;   // of its class; 0: it names no number
    std::uint16_t days = 0xFFFF;  // how long all but the newest stay; this one: no limit
    std::u16string className;
    dsDate taken;
};

class LocalSnapshots {
public:
    virtual ~LocalSnapshots() = default;
    // Room for one more; older ones go by their policy. Without a component it is of the files alone.
    virtual Rc lpmFindSpace(SessionObject& session, BackupDest destination, const fileSpec_t& fileSpec,
                            const ComponentVersion* component = nullptr) = 0;
    virtual Rc lpmRegisterBackup(SessionObject& session, const fileSpec_t& fileSpec, BackupDest destination,
                                 const SnapVolumeList& volumes,
                                 const ComponentVersion* component = nullptr) = 0;
    // What became of a backup that was registered, by its set of snapshots: the server has its part, too;
    // or it failed, and its versions go.
    virtual Rc lpmCommitBackupRegistration(std::u16string_view snapshotSet) = 0;
    virtual Rc lpmBackupRollback(std::u16string_view snapshotSet) = 0;
    // Of one component of the backup, by its group.
    virtual Rc lpmBackupRollback(std::u16string_view snapshotSet, std::uint64_t group) = 0;
    // A volume has gone back to an older state: versions go whose snapshots were lost by that.
    virtual Rc lpmPostRestore() = 0;
    virtual Rc lpmPerformReconcile(SessionObject& session) = 0;
};

}  // namespace zar
