// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc snapshotLost{650};
inline constexpr Rc commandBeforeFailed{651};  // PRESNAPSHOTCMD
inline constexpr Rc commandAfterFailed{652};   // POSTSNAPSHOTCMD
inline constexpr Rc providerNotReady{671};
inline constexpr Rc nothingToKeep{673};        // a snapshot would be no different from the drive
inline constexpr Rc filerLoginRefused{679};
inline constexpr Rc filerLoginWithoutRights{680};
inline constexpr Rc filerTooOld{681};          // to compare snapshots; what it answered besides counts
inline constexpr Rc filerIsVirtual{683};
inline constexpr Rc filerInterfaceMissing{685};  // for comparing snapshots
inline constexpr Rc changeLogUnusable{698};
inline constexpr Rc filerUnknown{699};
inline constexpr Rc writersBusy{4352};         // it may work later
inline constexpr Rc writersFailed{4353};
inline constexpr Rc offloadFailed{5750};       // people know why
inline constexpr Rc copyProviderFailed{6052};  // a storage system, which says why
inline constexpr Rc notOnFiler{6124};          // the volume
inline constexpr Rc filerNameUnsendable{6129};
inline constexpr Rc filerVolumeNotSet{6130};
}  // namespace zar::rc
// clang-format on
