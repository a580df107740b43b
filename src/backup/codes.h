// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc nothingMatches{-254};
inline constexpr Rc restorePending{38};           // a restore of the file space can still be continued
inline constexpr Rc noMountPoint{41};             // the server has no drive left for another session
inline constexpr Rc noBackupGroup{184};           // the object's management class has none
inline constexpr Rc noArchiveGroup{186};
inline constexpr Rc migrationExcluded{191};       // by the management class
inline constexpr Rc migratedAlready{192};
inline constexpr Rc corruptedObject{199};
inline constexpr Rc dedupRefused{254};            // and the two after next: by the server
inline constexpr Rc dedupInconsistent{255};
inline constexpr Rc dedupOff{257};
inline constexpr Rc excludedBySpaceManagement{821};
inline constexpr Rc triesSpent{863};              // an object that the server never took
inline constexpr Rc newSessionWanted{972};        // and the next: for the transaction to be sent again
inline constexpr Rc newSessionWithoutDedup{973};
inline constexpr Rc sendUncompressed{976};
inline constexpr Rc noGroupBase{983};             // a differential group without a full one
inline constexpr Rc groupRefused{987};            // in this file space
inline constexpr Rc groupInconsistent{990};       // its leader or its files changed meanwhile
inline constexpr Rc serverKeysMissing{996};       // the server can't keep encryption keys
inline constexpr Rc comesLater{4012};             // the data of a migrated file, by a later run
inline constexpr Rc savedKeyNeedsGenerate{4585};  // ENCRYPTKEY SAVE goes with PASSWORDACCESS GENERATE
inline constexpr Rc snapshotLater{6584};
inline constexpr Rc linkedAway{7321};             // a folder is a link to what is not backed up
inline constexpr Rc movesOn{7343};                // a file got another name each time when its turn came
inline constexpr Rc nameNotFound{7870};           // a file that its folder lists
}  // namespace zar::rc
// clang-format on
