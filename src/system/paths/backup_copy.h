// Copies an object with all that belongs to it: data, named streams, protection.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

#include "base/codes.h"

namespace zar {

enum class CopyTimes : bool { no, yes };

// An existing destination becomes the same as the source. After a failure it holds what
// was copied till then. Times that can't be kept are reported (message 1800), and the
// copy is good.
Rc psFileBackupCopy(std::u16string_view source, std::u16string_view destination, CopyTimes times);

// Copies the attributes as well and tells of each block that is written. When the callback
// answers rc::abortedByUser the destination goes, and that is the result.
using CopyProgress =
    std::function<Rc(std::u16string_view source, std::u16string_view destination, std::uint32_t bytes)>;
Rc psFileBackupCopy(std::u16string_view source, std::u16string_view destination, CopyTimes times,
                    const CopyProgress& progress);

}  // namespace zar
