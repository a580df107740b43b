// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc versionGone{4};               // the server does not have it any more
inline constexpr Rc dataMissing{5};               // the server has the object without its data
inline constexpr Rc mountNeeded{9};               // the volume with the data must be mounted first
inline constexpr Rc tooLargeForServer{10};
inline constexpr Rc dataUnavailable{14};          // at present
inline constexpr Rc serverWasBusy{15};            // it takes the same again later
inline constexpr Rc restartNotPossible{37};       // of an interrupted restore
inline constexpr Rc machineDataSkipped{40};       // of a virtual machine
inline constexpr Rc tooManyOpen{107};             // files or searches, in this process
inline constexpr Rc busyTooLong{120};
inline constexpr Rc fileTooLarge{166};
inline constexpr Rc nullSymlink{180};             // a link that leads nowhere
inline constexpr Rc quotaExceeded{431};
inline constexpr Rc deltaNotRebuilt{645};
inline constexpr Rc baseMissing{646};             // a delta is no file by itself
inline constexpr Rc systemStatePathMissing{435};  // of what a set has of it
inline constexpr Rc systemObjectsInSet{4221};     // they come back by themselves
inline constexpr Rc systemStateOfOthers{5751};    // for who acts for another node
inline constexpr Rc nothingTried{980};            // not one object of a restore
inline constexpr Rc encryptionKeyUnproven{4583};  // the data is nonsense, and too short to prove its key
inline constexpr Rc cipherUnknown{4584};          // the object is enciphered in a way that this client lacks
inline constexpr Rc directoryObjectMissing{5822};
inline constexpr Rc folderUnknown{7151};          // the server has no version of it any more
inline constexpr Rc deletionUnknown{7152};        // an object may only have been left out of backups
inline constexpr Rc onOtherDisk{7160};            // than when the restore began
inline constexpr Rc notAskedFor{7161};            // and sent all the same
inline constexpr Rc moreThanAnnounced{7162};      // came as an object's data
inline constexpr Rc savedMeanwhile{7164};         // a file here: it is newer than the backup now
inline constexpr Rc placeTaken{7328};             // by another object of the same restore
inline constexpr Rc digestMismatch{6300};         // the data is not what was sent
}  // namespace zar::rc
// clang-format on
