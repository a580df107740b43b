// Shows kept snapshots on the machine: to root, and to whom a folder of root's lets in.
#pragma once

#include <string>
#include <string_view>

#include "platform/snapshots/set_record.h"

namespace zar {

// A folder of the set, at a directory that is new or empty, until it is unexposed or the machine
// starts again. Answers 0 or a Win32 code: ERROR_DIR_NOT_EMPTY when something is in the directory. All of it
// is seen or nothing: `missing` is the live directory of the part that can't be.
DWORD exposeSnapshots(const SetRecord& record, std::u16string_view folder, std::u16string_view at,
                      std::u16string* missing = nullptr);
// Each snapshot of a set by itself: "JQT-vol-1", "JQT-vol-2" and so on in the directory.
DWORD exposeSet(const SetRecord& record, std::u16string_view at, std::u16string* missing = nullptr);
// The directory goes, too, when it was made for that.
DWORD unexposeSnapshots(std::u16string_view at);
// The same where somebody has unmounted it already.
DWORD forgetExposurePlace(std::u16string_view at);

// Whether anything is seen there.
bool isExposed(std::u16string_view at);

}  // namespace zar
