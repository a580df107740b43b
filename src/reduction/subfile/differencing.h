// What has changed in a file since its base was made, as a delta (delta_file.h). With a copy of
// the base this tells single bytes, with its checksums whole blocks (base_content.h).
//
// Files that users may write to or cut short meanwhile are read into buffers, never mapped.
//
// The delta is a new file of `deltaSize` bytes; after a failure there is none. rc::deltaExists when there
// already is a file of its name, which stays. rc::subfileTooLarge for files that are too large.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/rc.h"

namespace zar {

// A file that is compared with a copy may have grown to this size.
inline constexpr std::uint64_t largestByteDifferenced = 6 << 20;
Rc dcHPCPDiff(std::u16string_view base, std::u16string_view file, std::u16string_view delta,
              std::uint64_t& deltaSize);

// Each block is compared with the one at its own place. rc::deltaCutShort for damaged checksums.
Rc dcBlock2Delta(std::u16string_view base, std::u16string_view file, std::u16string_view delta,
                 std::uint64_t& deltaSize);

}  // namespace zar
