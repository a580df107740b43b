// The return codes that arise in this room, for all who compare with them.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc notCompressed{129};            // data that does not begin as a compressed stream
inline constexpr Rc compressedTooWide{130};        // its codes are wider than the expander takes
inline constexpr Rc noPassword{168};
inline constexpr Rc compressedDamaged{176};
inline constexpr Rc deltaNotWorthIt{4501};         // and all to 4551: subfile backup. The last one was too large
inline constexpr Rc subfileCacheOther{4502};       // of another version
inline constexpr Rc deltaExists{4504};             // a file of its name
inline constexpr Rc baseUncommitted{4505};
inline constexpr Rc deltaHeaderBad{4508};
inline constexpr Rc subfileCacheInUse{4509};       // by another process
inline constexpr Rc subfileCacheUnreadable{4511};
inline constexpr Rc deltaCutShort{4517};
inline constexpr Rc cacheFileStays{4518};
inline constexpr Rc cacheSlotsTaken{4521};
inline constexpr Rc baseNotEvicted{4528};          // all that might go is in use
inline constexpr Rc deltaCopyBad{4531};            // beyond its base
inline constexpr Rc subfileCacheMissing{4535};
inline constexpr Rc subfileTooSmall{4538};
inline constexpr Rc subfileTooLarge{4539};
inline constexpr Rc baseInconsistent{4542};        // with what is known of it
inline constexpr Rc baseFromThisRun{4549};
inline constexpr Rc cacheDirectoryNotMade{4551};
inline constexpr Rc encryptionKeyMissing{4581};
inline constexpr Rc sealBroken{4586};              // what is enciphered was changed, or its end is missing
inline constexpr Rc sealedElsewhere{4587};         // ... and it belongs to another object, or to another version
inline constexpr Rc keyElsewhere{4588};            // another computer has it, whose files are backed up here
inline constexpr Rc cryptoFailed{5801};            // the cryptographic library, outside the next four
inline constexpr Rc cryptoMissing{5802};
inline constexpr Rc encryptFailed{5803};
inline constexpr Rc decryptFailed{5804};           // mostly a wrong key
inline constexpr Rc digestFailed{5805};
}  // namespace zar::rc
// clang-format on
