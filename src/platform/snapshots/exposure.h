// Shows kept snapshots to everybody on the machine.
#pragma once

#include <string>
#include <string_view>

#include "platform/snapshots/set_record.h"

namespace zar {

// A folder of the set, at a directory that is new or empty, until it is unexposed or the machine
// starts again. Answers 0 or a Win32 code: 145 when something is in the directory.
DWORD exposeSnapshots(const SetRecord& record, std::u16string_view folder, std::u16string_view at);
// The directory goes, too.
DWORD unexposeSnapshots(std::u16string_view at);

// Differs each time when the machine has been started.
std::u16string runOfMachine();

}  // namespace zar
