// What people, or a program in their place, answer to the questions of a run. An answer goes up the way of
// return codes without being one: 0 lets the work go on, a return code ends it.
#pragma once

#include "base/rc.h"

namespace zar {

class Answer : public Rc {
public:
    explicit constexpr Answer(std::int32_t word) : Rc(word) {}
};

// clang-format off
namespace answer {
inline constexpr Answer replace{141};
inline constexpr Answer skipThis{142};
inline constexpr Answer retry{143};
inline constexpr Answer skip{144};
inline constexpr Answer skipped{159};            // it has been told
inline constexpr Answer yesToAll{904};           // replace all; for files in use: retry by force
inline constexpr Answer noToAll{905};

// When the data lies on a volume that the server has to mount first.
inline constexpr Answer askForVolume{908};       // at each of them
inline constexpr Answer waitForVolume{909};      // without another question
inline constexpr Answer skipObject{910};
inline constexpr Answer waitAlways{911};         // of a restored stream: skip all on this volume
inline constexpr Answer skipAll{912};

// When a file space gets another name.
inline constexpr Answer renameThis{952};
inline constexpr Answer renameAll{953};
inline constexpr Answer keepThis{954};
inline constexpr Answer keepAll{955};

inline constexpr Answer noMoreKeys{962};         // nobody has one: don't ask again
}  // namespace answer
// clang-format on

}  // namespace zar
