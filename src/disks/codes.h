// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc volumeSelectedAlready{6054};
inline constexpr Rc mapperCallFailed{6201};  // the system refused a call about a disk
inline constexpr Rc mapperNoMemory{6202};
inline constexpr Rc entityMissing{6203};
inline constexpr Rc mapMissing{6204};
inline constexpr Rc diskNotLocal{6205};
inline constexpr Rc diskMissing{6208};
inline constexpr Rc mappingNotSupported{6210};
inline constexpr Rc diskRangeInvalid{6211};
inline constexpr Rc volumeNotMappable{6212};
inline constexpr Rc volumeUnknown{6213};     // to the virtual disk service
inline constexpr Rc mirrorNotMappable{6214};
inline constexpr Rc fileSystemNotMappable{6215};
inline constexpr Rc duplicateDisk{6805};
inline constexpr Rc raidVolume{6808};
}  // namespace zar::rc
// clang-format on
