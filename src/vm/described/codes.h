// What machines in a folder, and the management service that tells of them, can fail with. Those from 7119 on
// are also what keeps a machine from being backed up, or from an incremental backup.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc managementRefused{260};     // access denied
inline constexpr Rc cannotTrackChanges{7100};   // the host is too old
inline constexpr Rc invalidQuery{7101};
inline constexpr Rc methodMissing{7102};
inline constexpr Rc valueMissing{7103};
inline constexpr Rc namespaceMissing{7104};
inline constexpr Rc managedObjectMissing{7105};
inline constexpr Rc managementEnds{7106};
inline constexpr Rc machineNotListed{7107};
inline constexpr Rc wrongValueType{7108};
inline constexpr Rc managementLost{7109};       // the way to it
inline constexpr Rc managementBroken{7110};     // an earlier failure was of the kind after which nothing works
inline constexpr Rc notOurMachine{7111};        // the host itself, or another name
inline constexpr Rc queryTooLong{7112};
inline constexpr Rc valueTooWide{7113};
inline constexpr Rc managementBusy{7114};       // the system is in use
inline constexpr Rc wrongMachineState{7115};    // for what was asked
inline constexpr Rc wrongDataType{7116};
inline constexpr Rc managementAway{7117};       // the system is not available
inline constexpr Rc jobRunsOn{7118};            // longer than we wait

inline constexpr Rc partlyOnCluster{7120};
inline constexpr Rc noSnapshotNow{7121};        // the machine's state does not allow one
inline constexpr Rc isReplica{7125};
inline constexpr Rc takenBack{7126};            // to a state before the last backup
inline constexpr Rc hasPhysicalDisk{7135};
inline constexpr Rc diskFileMissing{7136};
inline constexpr Rc notVhdx{7137};
inline constexpr Rc diskAbove2TB{7138};
inline constexpr Rc nameNotAllowed{7139};
inline constexpr Rc neverBackedUp{7141};
inline constexpr Rc hostNotReached{7143};
inline constexpr Rc behindLink{7145};           // its folder, or the one with its disks
}  // namespace zar::rc
// clang-format on
