// The one way from a Win32 error code to one of the engine's return codes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/rc.h"

namespace zar {

// Whether the failing operation read from a snapshot: an error that the engine
// has no code for is then the snapshot's failure.
enum class SnapshotErrors { no, yes };

// The caller is the operation that failed, as in u"psFileBackupCopy(): CreateFile";
// it goes into the trace. An error without a code of its own is told to the user.
Rc TransWin32RC(std::uint32_t error, std::u16string_view caller,
                SnapshotErrors snapshot = SnapshotErrors::no);

// The translation alone: no trace, no message.
Rc TransWin32Err(std::uint32_t error);

// The system's text for an error code, without a line end; empty when there is none.
std::u16string psGetErrorText(std::uint32_t error);

}  // namespace zar
