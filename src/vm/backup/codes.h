// Return codes of backups of virtual machines.
#pragma once

#include "base/codes.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc nothingAtOnce{4370};       // the server gives a machine no mount point, however few run
inline constexpr Rc chainGoesOnForever{4376};  // a periodic backup can't follow it
inline constexpr Rc diskIsIndependent{4381};   // and the options don't leave it out, as the next two
inline constexpr Rc diskIsMapped{4382};
inline constexpr Rc mountFailed{4394};         // by the tool that mounts volumes of machines
inline constexpr Rc guestUnprotected{6503};    // nothing is to be done for its applications
inline constexpr Rc freezeFailed{6511};
inline constexpr Rc thawFailed{6512};
inline constexpr Rc machineNotRunning{6542};   // so nothing is done for its applications
inline constexpr Rc toolsNotRunning{6543};
inline constexpr Rc toolsTooOld{6544};
inline constexpr Rc nameMissing{6576};
inline constexpr Rc snapshotImpossible{6585};  // however often it was tried
inline constexpr Rc diskTooLarge{6707};
inline constexpr Rc partsMissing{6715};        // of a backup: it can't be brought back whole
}  // namespace zar::rc
// clang-format on
