// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc attributesUnreadable{122};   // a damaged attribute block, or one of an unknown version
inline constexpr Rc notDirectory{126};           // another object has its name
inline constexpr Rc streamUnknown{150};          // a backup data stream with a version or block that nobody knows
inline constexpr Rc fileChanging{153};           // by somebody else, while it was read
inline constexpr Rc directoryNotMade{167};       // nobody may make one there
inline constexpr Rc streamDamaged{197};          // named streams whose lengths do not fit
inline constexpr Rc encryptionMissing{204};      // the system can't read files that it enciphers
inline constexpr Rc folderLocked{208};           // an enciphered one: nobody has unlocked it
inline constexpr Rc securityUnreadable{267};
inline constexpr Rc notDiskFile{280};            // a device, pipe or socket
inline constexpr Rc notMounted{283};             // the file system that belongs there is not here now
inline constexpr Rc directoryExpected{286};      // another kind of object stands on the way
inline constexpr Rc attributesUndecodable{287};  // of an unknown version, or cut short
inline constexpr Rc streamNotCreated{288};       // a named stream
inline constexpr Rc snapshotGone{447};
inline constexpr Rc otherPlatform{922};         // what an operating system left that is none of ours
inline constexpr Rc nameInvalid{935};
inline constexpr Rc replacedAtRestart{956};      // a file in use is replaced when the engine starts next
inline constexpr Rc caseConflict{993};           // an object has the name in another spelling
inline constexpr Rc volumeWithoutLetter{4368};
inline constexpr Rc folderExchanged{7163};       // while a restore puts files into it
inline constexpr Rc folderInTheWay{7335};        // of a file, and it holds something
inline constexpr Rc folderReplaced{7342};        // before a backup came to it
inline constexpr Rc keepsNoLinks{7349};          // the disk that a link goes to
}  // namespace zar::rc
// clang-format on
