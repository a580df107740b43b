// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc vssRegistryFailed{263};
inline constexpr Rc volumeGoes{682};        // an instant restore would take files with it that are no part of it
inline constexpr Rc copyPluginMissing{4011};
inline constexpr Rc vssRefuses{4341};
inline constexpr Rc writersFailedForGood{4343};
inline constexpr Rc writersNotAsked{4344};
inline constexpr Rc documentsNotSaved{4345};
inline constexpr Rc writersNotPrepared{4346};
inline constexpr Rc writersNotEnded{4347};
inline constexpr Rc componentMissing{4349};
inline constexpr Rc vssNotSupported{4354};  // on this system, or for this volume
inline constexpr Rc placesUnusable{4355};   // the list that says where a component's files go
inline constexpr Rc placeNotListed{4356};   // that list does not name one of its files
inline constexpr Rc placesOfOtherVersion{4357};
inline constexpr Rc writerDocumentMissing{4359};
inline constexpr Rc snapshotNotMoved{4360};
inline constexpr Rc snapshotNotImported{4361};
inline constexpr Rc snapshotUnknown{4362};  // the service tells nothing of it
inline constexpr Rc snapshotNotExposed{4363};
inline constexpr Rc snapshotStillExposed{4364};
inline constexpr Rc systemVolume{4365};     // it can't be replaced as a whole
inline constexpr Rc volumeMapMissing{4660};
inline constexpr Rc mixedVolumes{6055};
inline constexpr Rc copyingAlready{6111};
inline constexpr Rc copiesInTheWay{6128};
}  // namespace zar::rc
// clang-format on
