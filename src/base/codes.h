// The return codes that several rooms compare with. A code of one room stands in its own codes.h.
#pragma once

#include "base/rc.h"

// clang-format off
namespace zar::rc {
inline constexpr Rc spelledOtherwise{-250};     // a name that the file system knows in another form
inline constexpr Rc refused{-1};                // a name or list that cannot be taken; a platform call that failed
inline constexpr Rc success{0};
inline constexpr Rc objectHeld{49};             // an archive: nobody may delete it
inline constexpr Rc abortedByUser{101};         // a callback asked to stop
inline constexpr Rc noMemory{102};
inline constexpr Rc notFound{104};
inline constexpr Rc accessDenied{106};
inline constexpr Rc alreadyExists{108};
inline constexpr Rc invalidParameter{109};
inline constexpr Rc diskFull{111};
inline constexpr Rc unmappedError{114};         // a Win32 error beyond the map
inline constexpr Rc nameTooLong{119};
inline constexpr Rc finished{121};              // no more entries, end of data
inline constexpr Rc runEnded{125};              // before the transaction's turn came
inline constexpr Rc systemError{131};
inline constexpr Rc readFailed{152};
inline constexpr Rc ioFailure{164};
inline constexpr Rc writeFailed{165};
inline constexpr Rc unmatchedQuote{177};        // a quote without its partner, or in the middle of a word
inline constexpr Rc excludedFromBackup{185};    // by a statement
inline constexpr Rc privilegeNotHeld{268};
inline constexpr Rc traceNotOpened{426};
inline constexpr Rc repositoryMissing{610};
inline constexpr Rc repositoryUnreadable{611};
inline constexpr Rc repositoryInvalid{612};
inline constexpr Rc logWriteFailed{621};
inline constexpr Rc snapshotFailed{653};
inline constexpr Rc limitReached{931};
inline constexpr Rc busy{932};
inline constexpr Rc fileInUse{933};
inline constexpr Rc tokenTooLong{937};
inline constexpr Rc dbCannotOpen{942};
inline constexpr Rc timedOut{964};
inline constexpr Rc guidMissing{231628950};     // the machine has none yet
inline constexpr Rc guidNotWritten{231628951};
inline constexpr Rc guidUnreadable{231628952};
}  // namespace zar::rc
// clang-format on
