// Which files programs have open now.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/snapshots/programs_now.h"
#include "platform/snapshots/snapshot_maker.h"

namespace zar {

// Ordinary files below what is wanted, each once, by their live paths. Those of this process are left
// out: closing one of them here would take the locks of who works with it. Without the right to look
// at other people's programs, one's own.
std::vector<std::string> openFiles(const Wanted& wanted, ProgramsNow& programs);

// Whether another program of this user has something open, by the path that the kernel has for it.
bool isOpenInOwnPrograms(std::string_view path);

}  // namespace zar
