// The return codes about virtual machines, for all rooms that compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc hostRefused{-310};        // what the host said is in visdkGetLastSOAPError
inline constexpr Rc noMachineHost{-311};      // it can't be reached
inline constexpr Rc hostIncomplete{-312};     // its library does not fit this program
inline constexpr Rc machineBusy{-313};        // somebody else works with it: visdkGetLastSOAPError tells who
inline constexpr Rc changesUnknown{-314};     // since that backup: the whole disk counts
inline constexpr Rc datastoreFull{-316};      // the machine stood still, so its backup gave way
inline constexpr Rc needsSecret{-317};        // its disks are enciphered, and can't be made so here
inline constexpr Rc guestProgramsMissing{-319};  // those for Windows, on this computer
inline constexpr Rc guestLoginRefused{3015};  // it is wrong, or the guest can't check it
inline constexpr Rc vmBackupFailed{4379};     // what was wrong has been said
inline constexpr Rc hostMissing{4391};        // the computer that a machine is to run on
inline constexpr Rc datacenterMissing{4395};
inline constexpr Rc datastoreUnusable{4396};  // it is missing, or the computer can't reach it
inline constexpr Rc machineMissing{6500};
inline constexpr Rc guestProcessMissing{6504};
inline constexpr Rc guestProcessRuns{6505};   // it has not ended
inline constexpr Rc transportMissing{6522};   // to the disks: VMVSTORTRANSPORT wants another
inline constexpr Rc cancelledAtHost{6577};    // by somebody who used the host's own tools
}  // namespace zar::rc
// clang-format on
